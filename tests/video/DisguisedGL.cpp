/*
 * Makes the OpenGL backend meet a driver with other abilities than the real one. The disguise is
 * stored for the whole process, and the backend's context consults it whenever a function is
 * looked up: the answer is null, a wrapper or the real address. Wrappers are plain functions
 * without an object, so they find the disguise and the real functions in globals. A lookup fills
 * those pointers, so it has to come before the wrapper's first call.
 */
#include "video/DisguisedGL.h"

#include "Common/GL/GLExtensions/GLFunctions.h"
#include "Common/GL/GLInterface/GLX.h"
#include "VideoBackends/OGL/VideoBackend.h"

namespace
{
GLDisguise s_disguise;
void (*s_real_get_integer)(GLenum, GLint*);
PFNGLGETSTRINGIPROC s_real_get_string;
PFNGLTEXSTORAGE3DPROC s_real_allocate_storage;

void GetInteger(GLenum name, GLint* value)
{
  if (s_disguise.integers.contains(name))
    *value = s_disguise.integers.at(name);
  else
    s_real_get_integer(name, value);
}

void AllocateStorage(GLenum target, GLsizei levels, GLenum format, GLsizei width, GLsizei height,
                     GLsizei layers)
{
  // A taller array is skipped without a GL error; the texture simply has no storage.
  if (s_disguise.tallest_storage == 0 || height <= s_disguise.tallest_storage)
    s_real_allocate_storage(target, levels, format, width, height, layers);
}

const GLubyte* GetString(GLenum name, GLuint index)
{
  // A hidden extension keeps its index under a meaningless name, so the number of extensions still
  // agrees with the list.
  const GLubyte* const text = s_real_get_string(name, index);
  const bool hidden = s_disguise.hidden_extensions.contains(reinterpret_cast<const char*>(text));
  return hidden ? reinterpret_cast<const GLubyte*>("GL_hidden") : text;
}

class DisguisedContext final : public GLXInterfaceContext
{
public:
  void* GetFuncAddress(const std::string& name) override
  {
    if (s_disguise.missing_functions.contains(name))
      return nullptr;
    void* const real = GLXInterfaceContext::GetFuncAddress(name);
    // Both arguments must yield the same pointer type, so a wrapper whose signature differs from
    // the real function's doesn't compile.
    const auto wrap = [real]<typename Pointer>(Pointer* kept, Pointer wrapper)
    {
      *kept = reinterpret_cast<Pointer>(real);
      return reinterpret_cast<void*>(wrapper);
    };
    if (name == "glGetIntegerv")
      return wrap(&s_real_get_integer, GetInteger);
    if (name == "glGetStringi")
      return wrap(&s_real_get_string, GetString);
    if (name == "glTexStorage3D")
      return wrap(&s_real_allocate_storage, AllocateStorage);
    return real;
  }

private:
  Context CreateCoreContext(Config config, Context share) override
  {
    if (!s_disguise.es)
      return GLXInterfaceContext::CreateCoreContext(config, share);

    // The numbers of GLX_EXT_create_context_es2_profile.
    constexpr int PROFILE = 0x9126, ES = 4, MAJOR = 0x2091, MINOR = 0x2092;
    // Pairs of name and value, ended by the 0.
    constexpr int ES_3_2[] = {PROFILE, ES, MAJOR, 3, MINOR, 2, 0};
    m_mode = GLInterfaceMode::OpenGLES;
    return CreateContextWith(config, share, ES_3_2);
  }
};

class DisguisedBackend final : public OGL::VideoBackend
{
  std::unique_ptr<GLInterfaceContext> CreateContext(const WindowSystemInfo& window) override
  {
    auto context = std::make_unique<DisguisedContext>();
    return context->Initialize(window, false, true) ? std::move(context) : nullptr;
  }
};
}  // namespace

std::unique_ptr<VideoBackendBase> MakeDisguisedGLBackend(GLDisguise disguise)
{
  if (disguise.version != 0)
  {
    // A version of 430 gives 430 / 100 = 4 and 43 % 10 = 3. Both replace entries the caller may
    // have set for these names.
    disguise.integers[GL_MAJOR_VERSION] = disguise.version / 100;
    disguise.integers[GL_MINOR_VERSION] = disguise.version / 10 % 10;
  }
  s_disguise = std::move(disguise);
  return std::make_unique<DisguisedBackend>();
}
