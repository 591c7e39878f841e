/*
 * Finds OpenGL at run time instead of linking to it. The first call of GetGlFunctions opens the
 * library and fills a table of pointers, which later calls return.
 */
#include "rigkitmachdef/krglfunctions.h"

#include <dlfcn.h>

#include "misc/krexception.h"

namespace mmedia {

namespace {

using ContextGetter = void* (*)();

// A host may have made its context in either of two ways.
void* GetSystemContext() {
  static const auto getGlx = reinterpret_cast<ContextGetter>(dlsym(RTLD_DEFAULT, "glXGetCurrentContext"));
  static const auto getEgl = reinterpret_cast<ContextGetter>(dlsym(RTLD_DEFAULT, "eglGetCurrentContext"));
  // GLX goes first; EGL is asked when GLX is absent or has no current context.
  void* context = getGlx ? getGlx() : nullptr;
  return !context && getEgl ? getEgl() : context;
}

krGlFunctions LoadFunctions() {
  // RTLD_GLOBAL lets GetSystemContext find the library's GLX function through RTLD_DEFAULT.
  void* const library = dlopen("libGL.so.1", RTLD_NOW | RTLD_GLOBAL);
  if (!library) throw misc::krException(0, L"OpenGL is not available on this platform");
  krGlFunctions functions;
  const auto load = [&]<class Function>(Function*& function, const char* name) {
    function = reinterpret_cast<Function*>(dlsym(library, name));
    if (!function)
      throw misc::krException(
          0, L"OpenGL function " + misc::krstring(name) + L" is not available on this platform");
  };
#define KR_GL_LOAD(Result, Name, Arguments) load(functions.Name, "gl" #Name);
  KR_GL_FUNCTIONS(KR_GL_LOAD)
#undef KR_GL_LOAD
  functions.GetCurrentContext = GetSystemContext;
  return functions;
}

}  // namespace

const krGlFunctions& GetGlFunctions() {
  // If loading raises, the table stays unmade and the next call tries again.
  static const krGlFunctions functions = LoadFunctions();
  return functions;
}

}  // namespace mmedia
