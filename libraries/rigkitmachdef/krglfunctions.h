// The functions of OpenGL that draw machines. The library loads without OpenGL.
#pragma once

#include <GL/gl.h>

namespace mmedia {

// Return type, name without "gl", and arguments.
#define KR_GL_FUNCTIONS(X)                                                                          \
  X(void, BindTexture, (GLenum, GLuint))                                                            \
  X(void, BlendColor, (GLfloat, GLfloat, GLfloat, GLfloat))                                         \
  X(void, BlendFunc, (GLenum, GLenum))                                                              \
  X(void, Color4f, (GLfloat, GLfloat, GLfloat, GLfloat))                                            \
  X(void, ColorMaterial, (GLenum, GLenum))                                                          \
  X(void, DeleteTextures, (GLsizei, const GLuint*))                                                 \
  X(void, Disable, (GLenum))                                                                        \
  X(void, Enable, (GLenum))                                                                         \
  X(void, GenTextures, (GLsizei, GLuint*))                                                          \
  X(void, GetIntegerv, (GLenum, GLint*))                                                            \
  X(const GLubyte*, GetString, (GLenum))                                                            \
  X(GLboolean, IsTexture, (GLuint))                                                                 \
  X(void, LightModeli, (GLenum, GLint))                                                             \
  X(void, LineStipple, (GLint, GLushort))                                                           \
  X(void, LineWidth, (GLfloat))                                                                     \
  X(void, LoadIdentity, ())                                                                         \
  X(void, Materialf, (GLenum, GLenum, GLfloat))                                                     \
  X(void, Materialfv, (GLenum, GLenum, const GLfloat*))                                             \
  X(void, MatrixMode, (GLenum))                                                                     \
  X(void, PixelStorei, (GLenum, GLint))                                                             \
  X(void, PointSize, (GLfloat))                                                                     \
  X(void, PopAttrib, ())                                                                            \
  X(void, PopMatrix, ())                                                                            \
  X(void, PushAttrib, (GLbitfield))                                                                 \
  X(void, PushMatrix, ())                                                                           \
  X(void, Rotatef, (GLfloat, GLfloat, GLfloat, GLfloat))                                            \
  X(void, Scalef, (GLfloat, GLfloat, GLfloat))                                                      \
  X(void, TexEnvfv, (GLenum, GLenum, const GLfloat*))                                               \
  X(void, TexEnvi, (GLenum, GLenum, GLint))                                                         \
  X(void, TexGeni, (GLenum, GLenum, GLint))                                                         \
  X(void, TexImage2D, (GLenum, GLint, GLint, GLsizei, GLsizei, GLint, GLenum, GLenum, const void*)) \
  X(void, TexParameteri, (GLenum, GLenum, GLint))                                                   \
  X(void, Translatef, (GLfloat, GLfloat, GLfloat))

// A table with one pointer for each entry of KR_GL_FUNCTIONS, so that gl.Enable(GL_BLEND) stands
// for glEnable(GL_BLEND). To add a function, extend that list: it makes both the member here and
// the lookup in LoadFunctions. There "gl" is put before the name, so an entry must otherwise be
// spelled exactly as in OpenGL. A new entry is also a new requirement, as LoadFunctions raises
// when the library lacks one of them. A table that is made directly holds null pointers;
// GetGlFunctions returns the filled one.
struct krGlFunctions {
// Turns an entry into a member: X(void, Enable, (GLenum)) becomes void (*Enable)(GLenum) =
// nullptr. The arguments stand in parentheses of their own, which keep their commas from splitting
// them into more macro arguments and then serve as the parameter list.
#define KR_GL_POINTER(Result, Name, Arguments) Result(*Name) Arguments = nullptr;
  // Members follow the order of the list. The helper macro is undefined right after, so that it
  // doesn't reach the files that include this header, while KR_GL_FUNCTIONS stays defined because
  // LoadFunctions expands it once more.
  KR_GL_FUNCTIONS(KR_GL_POINTER)
#undef KR_GL_POINTER
  // The calling thread's context, or null.
  void* (*GetCurrentContext)() = nullptr;
};

// The system's functions. Raises without OpenGL.
const krGlFunctions& GetGlFunctions();

}  // namespace mmedia
