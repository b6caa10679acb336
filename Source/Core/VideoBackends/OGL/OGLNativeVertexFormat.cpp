/*
 * Records a vertex layout in a vertex array object. The constructor ties the vertex manager's
 * index and vertex buffers to it and describes the attributes, so the manager has to exist first.
 * ProgramShaderCache keeps track of the bound array and is told when this class changes the
 * binding or deletes an array.
 */
#include "VideoBackends/OGL/OGLNativeVertexFormat.h"

#include <algorithm>
#include <cstdint>

#include "Common/Alert.h"
#include "VideoBackends/OGL/OGLVertexManager.h"
#include "VideoBackends/OGL/Shaders/ProgramShaderCache.h"
#include "VideoBackends/Shared/VertexAttributes.h"
#include "VideoCommon/Registers/VertexComponents.h"

namespace OGL
{
namespace
{
// Indexed by ComponentFormat, so the order has to follow that enumeration up to Float.
constexpr GLenum COMPONENT_TYPES[] = {GL_UNSIGNED_BYTE, GL_BYTE, GL_UNSIGNED_SHORT, GL_SHORT,
                                      GL_FLOAT};
}

OGLNativeVertexFormat::OGLNativeVertexFormat(const VertexDeclaration& declaration)
    : NativeVertexFormat(declaration)
{
  // Just a warning: a stride of 14 is reported and then used all the same.
  if (declaration.stride % 4 != 0)
    Common::ShowWarning(LogType::Alert, "Uneven vertex stride: {}", declaration.stride);

  const auto& manager = static_cast<const OGLVertexManager&>(*g_vertex_manager);
  // The array is bound first because the index buffer binding is part of its state. The vertex
  // buffer is picked up later, by each attribute pointer call.
  glBindVertexArray(m_vao);
  glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, manager.GetIndexBufferName());
  glBindBuffer(GL_ARRAY_BUFFER, manager.GetVertexBufferName());

  for (const VertexAttribute& attribute : ListVertexAttributes(declaration))
    SetAttribute(attribute.location, attribute.layout);

  ProgramShaderCache::RestoreVertexArray();
}

OGLNativeVertexFormat::~OGLNativeVertexFormat()
{
  // GL may hand out a deleted name again, and a remembered one would then pass for the new array.
  ProgramShaderCache::ForgetVertexArray(m_vao);
}

void OGLNativeVertexFormat::SetAttribute(GLuint location, const AttributeLayout& layout) const
{
  // The three values past `Float` are floats too.
  const GLenum type = COMPONENT_TYPES[u32(std::min(layout.type, ComponentFormat::Float))];
  // With a vertex buffer bound, GL reads this pointer as a byte offset into the buffer.
  const auto* const offset = reinterpret_cast<const void*>(std::intptr_t(layout.offset));
  glEnableVertexAttribArray(location);
  // Integer attributes reach the shader unconverted. The others arrive as floats, and GL_TRUE
  // normalises the integer types among them, so an unsigned byte of 255 becomes 1.0.
  if (layout.integer)
    glVertexAttribIPointer(location, layout.components, type, m_declaration.stride, offset);
  else
    glVertexAttribPointer(location, layout.components, type, GL_TRUE, m_declaration.stride, offset);
}
}  // namespace OGL
