/*
 * Runs the OpenGL function loader without a driver. FakeContext answers the version and extension
 * queries from its constructor arguments, and for other names returns a pointer to the name as
 * text. Init puts these pointers into the global function variables, where NameIn reads which name
 * was chosen; they must never be called. The variables and s_current are shared by all tests, so a
 * new context clears the former and takes over the latter before Init runs.
 */
#include "Common/GL/GLExtensions/GLExtensions.h"

#include <cstring>
#include <set>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "Common/GL/GLExtensions/GLFunctionTable.h"
#include "Common/GL/GLInterfaceContext.h"
#include "Common/Text.h"

namespace
{
/// No driver at all. The address of a function is that of its name, so a variable tells which
/// record filled it.
class FakeContext : public GLInterfaceContext
{
public:
  FakeContext(GLInterfaceMode mode, int version, std::string extensions, std::string missing = "")
      : m_version(version), m_extensions(std::move(extensions)), m_missing(std::move(missing))
  {
    m_mode = mode;
    // The fake GL functions are static, because GL functions are plain pointers, and find their
    // context through this.
    s_current = this;
    // The variables would otherwise keep pointers into the strings of an earlier context that is
    // gone.
    for (const GLExtensions::FunctionRun& run : GLExtensions::GetFunctionTable())
    {
      for (const GLExtensions::FunctionRecord& record : run.records)
        std::memset(record.target, 0, sizeof(void*));
    }
  }

  void* GetFuncAddress(const std::string& name) override
  {
    if (name == m_missing)
      return nullptr;
    // These four get real code, since the loader calls them to learn the version and the
    // extensions.
    if (name == "glGetError")
      return reinterpret_cast<void*>(GetError);
    if (name == "glGetIntegerv")
      return reinterpret_cast<void*>(GetInteger);
    if (name == "glGetString")
      return reinterpret_cast<void*>(GetString);
    if (name == "glGetStringi")
      return reinterpret_cast<void*>(GetIndexedString);
    // Strings in a set do not move when others are added, so the address holds for the life of the
    // context. The cast only fits the return type.
    return const_cast<char*>(m_names.insert(name).first->c_str());
  }

private:
  // OpenGL has the version number queries from 3.0 on; an older context reports an unknown enum.
  static GLenum GetError() { return s_current->m_version < 300 ? GL_INVALID_ENUM : GL_NO_ERROR; }
  static void GetInteger(GLenum name, GLint* value)
  {
    // Version 460 is answered as major 460 / 100 = 4 and minor 460 / 10 % 10 = 6.
    if (name == GL_NUM_EXTENSIONS)
      *value = GLint(s_current->m_list.size());
    else
      *value =
          name == GL_MAJOR_VERSION ? s_current->m_version / 100 : s_current->m_version / 10 % 10;
  }
  static const char* GetString(GLenum) { return s_current->m_extensions.c_str(); }
  static const char* GetIndexedString(GLenum, GLuint i) { return s_current->m_list[i].c_str(); }

  static inline FakeContext* s_current;
  const int m_version;
  const std::string m_extensions;
  // Must stay declared below m_extensions, because members are initialized in the order of their
  // declaration.
  const std::vector<std::string> m_list = Common::SplitString(m_extensions, ' ');
  const std::string m_missing;
  std::set<std::string> m_names;
};

std::string NameIn(const void* variable)
{
  const char* name;
  // Copies the bytes because each variable has its own function type. A variable that is still
  // null gives "".
  std::memcpy(&name, variable, sizeof(name));
  return name ? name : "";
}

using enum GLInterfaceMode;
}  // namespace

TEST(GLExtensions, LoadsTheNameThatTheContextHas)
{
  // glClipControl belongs to OpenGL 4.5, so 460 has it and 440 needs an extension. With
  // GL_NV_copy_image alone the suffixed name is loaded, but the plain one wins once
  // GL_ARB_copy_image is there too. The order in the extension string does not decide: the OES
  // name is taken although EXT is listed first. Doubled and trailing blanks must do no harm.
  struct
  {
    GLInterfaceMode mode;
    int version;
    const char* extensions;
    const void* variable;
    const char* expected;
  } const cases[] = {
      {OpenGL, 460, "", &glClipControl, "glClipControl"},
      {OpenGL, 440, "", &glClipControl, ""},
      {OpenGL, 330, "", &glTexStorage2D, ""},
      {OpenGL, 330, "GL_A GL_ARB_texture_storage", &glTexStorage2D, "glTexStorage2D"},
      {OpenGL, 330, "GL_NV_copy_image", &glCopyImageSubData, "glCopyImageSubDataNV"},
      {OpenGL, 330, "GL_NV_copy_image GL_ARB_copy_image", &glCopyImageSubData,
       "glCopyImageSubData"},
      {OpenGL, 400, "", &glMinSampleShading, "glMinSampleShadingARB"},
      {OpenGL, 300, "GL_APPLE_vertex_array_object", &glBindVertexArray, "glBindVertexArray"},
      {OpenGL, 210, "GL_A  GL_APPLE_vertex_array_object ", &glBindVertexArray,
       "glBindVertexArrayAPPLE"},
      {OpenGLES, 300, "", &glTexStorage2D, "glTexStorage2D"},
      {OpenGLES, 300, "", &glDispatchCompute, ""},
      {OpenGLES, 310, "", &glDispatchCompute, "glDispatchCompute"},
      {OpenGLES, 320, "", &glLogicOp, ""},
      {OpenGLES, 310, "GL_KHR_debug", &glObjectLabel, "glObjectLabelKHR"},
      {OpenGLES, 320, "GL_KHR_debug", &glObjectLabel, "glObjectLabel"},
      {OpenGLES, 310, "GL_EXT_texture_buffer GL_OES_texture_buffer", &glTexBuffer,
       "glTexBufferOES"},
  };
  for (const auto& c : cases)
  {
    FakeContext context(c.mode, c.version, c.extensions);
    // A function that the context does not offer is no failure; its variable just stays null.
    EXPECT_TRUE(GLExtensions::Init(&context));
    EXPECT_EQ(GLExtensions::GetGLVersion(), c.version);
    EXPECT_EQ(NameIn(c.variable), c.expected) << c.version << " " << c.extensions;
  }
}

TEST(GLExtensions, ReadsRequirementsFromLeftToRight)
{
  FakeContext context(OpenGL, 330, "yes");
  ASSERT_TRUE(GLExtensions::Init(&context));
  // Each word is applied to the result so far: a plain word as "and", one with | as "or", and !
  // negates. So "no yes |yes" is (no and yes) or yes, which holds, while "yes |no no" is (yes or
  // no) and no, which does not. GL_ARB_sync holds without being listed, since sync objects are
  // part of OpenGL from 3.2 on.
  const std::pair<const char*, bool> cases[] = {
      {"", true},
      {"yes !no", true},
      {"yes no", false},
      {"!yes", false},
      {"no yes |yes", true},
      {"yes |no no", false},
      {"VERSION_GL VERSION_3_0 VERSION_3_3 GL_ARB_sync", true},
      {"VERSION_4_0 |VERSION_GLES_2 |GL_ARB_gpu_shader5", false},
  };
  for (const auto& [requirement, holds] : cases)
    EXPECT_EQ(GLExtensions::RequirementHolds(requirement), holds) << requirement;
}

TEST(GLExtensions, GoesOnAfterAMissingFunctionUnlessItIsAQuery)
{
  // Init returns false in all three cases. Without glBegin it still loads the later functions, but
  // without one of the query functions it stops, and glClipControl stays null.
  for (const auto& [missing, later] :
       {std::pair{"glBegin", "glClipControl"}, {"glGetError", ""}, {"glGetStringi", ""}})
  {
    FakeContext context(OpenGL, 450, "", missing);
    EXPECT_FALSE(GLExtensions::Init(&context)) << missing;
    EXPECT_EQ(NameIn(&glClipControl), later) << missing;
  }
}
