#pragma once

#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"

namespace OGL
{
/// A vertex array over the vertex manager's two rings. Video thread only.
class OGLNativeVertexFormat final : public NativeVertexFormat
{
public:
  explicit OGLNativeVertexFormat(const VertexDeclaration& declaration);
  ~OGLNativeVertexFormat() override;

  GLuint GetGLName() const { return m_vao; }

private:
  void SetAttribute(GLuint location, const AttributeLayout& layout) const;

  const GLVertexArray m_vao = GLVertexArray::Generate();
};
}  // namespace OGL
