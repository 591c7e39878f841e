/*
 * Draws one square that fills a tiny picture and compares the colour in its middle with what
 * transparency and reflectivity should give. The fixture makes a context without a window and
 * clears the picture to blue before each test, so blue in a result is background that shines
 * through. Draw takes an appearance through its applier's Prepare, Apply and Restore and reads one
 * pixel. It doesn't clear, so a second picture in the same test lies over the first. Where there
 * is no EGL or no OpenGL, the drawing tests are skipped.
 */
#include "rigkitmachdef/krappearanceapplier.h"

#define EGL_NO_X11
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cmath>

#include "misc/krrangeexception.h"
#include "misc/tests/scratchfolder.h"
#include "rigkitmachdef/krglfunctions.h"

namespace {

using mmedia::krAppearance;

// Looks a function up at run time, so that the test links and starts without the graphics
// libraries. What libEGL doesn't offer is sought among all that the process has loaded globally;
// the result is null if it is nowhere.
template <class Function>
Function* Find(const char* name) {
  static void* const egl = dlopen("libEGL.so.1", RTLD_NOW | RTLD_GLOBAL);
  void* function = egl ? dlsym(egl, name) : nullptr;
  return reinterpret_cast<Function*>(function ? function : dlsym(RTLD_DEFAULT, name));
}
// The name stands in decltype and as text, neither of which needs the symbol when linking.
#define KR_CALL(name) Find<decltype(name)>(#name)

// A picture of 16 x 16 pixels that is drawn without a screen.
class Picture : public testing::Test {
 protected:
  void SetUp() override {
    if (!KR_CALL(eglGetPlatformDisplay)) GTEST_SKIP() << "no EGL";
    display_ = KR_CALL(eglGetPlatformDisplay)(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    if (!KR_CALL(eglInitialize)(display_, nullptr, nullptr)) GTEST_SKIP() << "no display";
    const EGLint wanted[] = {
        EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_RED_SIZE, 8, EGL_NONE};
    const EGLint size[] = {EGL_WIDTH, 16, EGL_HEIGHT, 16, EGL_NONE};
    EGLConfig config;
    EGLint count = 0;
    // EGL starts with OpenGL ES as its API, so desktop OpenGL has to be bound before the context
    // is created.
    KR_CALL(eglBindAPI)(EGL_OPENGL_API);
    KR_CALL(eglChooseConfig)(display_, wanted, &config, 1, &count);
    // With no match, config stays unset and must not be used below.
    if (count == 0) GTEST_SKIP() << "no OpenGL";
    const EGLSurface surface = KR_CALL(eglCreatePbufferSurface)(display_, config, size);
    const EGLContext context = KR_CALL(eglCreateContext)(display_, config, EGL_NO_CONTEXT, nullptr);
    ASSERT_TRUE(KR_CALL(eglMakeCurrent)(display_, surface, surface, context));
    mmedia::GetGlFunctions();
    KR_CALL(glClearColor)(0, 0, 1, 1);
    KR_CALL(glClear)(GL_COLOR_BUFFER_BIT);
  }
  void TearDown() override {
    // This also runs after a skipped set-up, when there may be no display.
    if (display_) KR_CALL(eglTerminate)(display_);
  }

  // Fills the picture and returns the colour in its middle.
  static std::array<int, 3> Draw(const krAppearance& appearance) {
    appearance.GetApplier().Prepare(appearance);
    appearance.GetApplier().Apply(appearance);
    KR_CALL(glBegin)(GL_QUADS);
    KR_CALL(glNormal3f)(0, 0, 1);
    // No matrix is set here, so these are the corners of the whole view.
    for (const auto& [x, y] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}}) KR_CALL(glVertex3f)(x, y, -0.5f);
    KR_CALL(glEnd)();
    appearance.GetApplier().Restore(appearance);
    unsigned char pixel[4] = {};
    KR_CALL(glReadPixels)(8, 8, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    // Errors stick until they are asked for, so this also tells of one that the set-up left
    // behind.
    EXPECT_EQ(KR_CALL(glGetError)(), static_cast<GLenum>(GL_NO_ERROR));
    return {pixel[0], pixel[1], pixel[2]};
  }

  // A bitmap of one colour. Rows of files are padded to four bytes, rows in memory aren't.
  static std::string MakeBitmap(int width, int height, const std::string& bgr) {
    const auto number = [](int value) {
      return std::string(reinterpret_cast<const char*>(&value), sizeof value);
    };
    // A row of 5 pixels has 15 bytes and is filled up to 16. With 7 rows the file has 54 + 112 =
    // 166 bytes.
    std::string row;
    for (int x = 0; x < width; ++x) row += bgr;
    row.resize((row.size() + 3) / 4 * 4);
    // The strings with zeros inside need their length, or they would end at the first zero.
    std::string file = "BM" + number(54 + static_cast<int>(row.size()) * height) + number(0) + number(54) +
                       number(40) + number(width) + number(height) + std::string("\x01\0\x18\0", 4) +
                       std::string(24, '\0');
    for (int y = 0; y < height; ++y) file += row;
    return file;
  }

 private:
  EGLDisplay display_ = nullptr;
};

krAppearance MakeRed(float transparency = 0) {
  krAppearance appearance;
  appearance.SetColor({1, 0, 0});
  appearance.SetTransparency(transparency);
  return appearance;
}

TEST_F(Picture, OpaqueBodiesHideWhatIsBehindThem) {
  // A quarter of red is 64 of 255, and three quarters of the blue behind it are 191.
  const auto mixed = Draw(MakeRed(0.75f));
  EXPECT_NEAR(mixed[0], 64, 2);
  EXPECT_NEAR(mixed[2], 191, 2);
  EXPECT_EQ(Draw(MakeRed()), (std::array{255, 0, 0}));
}

TEST_F(Picture, ReflectionsMixWithTheColor) {
  const ScratchFolder folder;
  // This is no bitmap at all: the name leads to the folder, and the faces beside it are what is
  // read.
  folder.Store("sky.bmp", "named, but never read");
  for (const wchar_t* face : mmedia::krTextureMap::kFaceNames)
    folder.Store(misc::ToNarrowString(face), MakeBitmap(5, 7, std::string("\0\xFF\0", 3)));
  krAppearance appearance = MakeRed();
  appearance.SetReflectivity(0.25f);
  appearance.SetReflectionImageFile(folder.Path("sky.bmp"));
  const auto reflecting = Draw(appearance);
  // The red keeps three quarters, 191, and the green faces add one quarter, 64.
  EXPECT_NEAR(reflecting[0], 191, 2);
  EXPECT_NEAR(reflecting[1], 64, 2);
  // Plain red again proves that the reflection was undone after the last picture.
  EXPECT_EQ(Draw(MakeRed()), (std::array{255, 0, 0}));

  // One damaged image, and there are no reflections.
  folder.Store("negz.bmp", MakeBitmap(0, 7, ""));
  // A new name in the same folder leads to the same faces, now with the damaged one among them.
  // Red comes out at 255, not at 191.
  folder.Store("other.bmp", "");
  appearance.SetReflectionImageFile(folder.Path("other.bmp"));
  EXPECT_EQ(Draw(appearance), (std::array{255, 0, 0}));
}

// Images whose named file is gone are read anew for each picture.
TEST_F(Picture, TexturesThatAreReadAnewReplaceTheOldOnes) {
  const ScratchFolder folder;
  for (const wchar_t* face : mmedia::krTextureMap::kFaceNames)
    folder.Store(misc::ToNarrowString(face), MakeBitmap(4, 4, std::string("\0\xFF\0", 3)));
  krAppearance appearance = MakeRed();
  appearance.SetReflectivity(0.25f);
  appearance.SetReflectionImageFile(folder.Path("gone.bmp"));
  // A name counts as a texture once it has been bound. Names from 100 on are not looked at.
  const auto countTextures = [] {
    int count = 0;
    for (GLuint name = 1; name < 100; ++name) count += KR_CALL(glIsTexture)(name);
    return count;
  };
  const int before = countTextures();
  for (int i = 0; i < 5; ++i) EXPECT_NEAR(Draw(appearance)[1], 64, 2);
  EXPECT_EQ(countTextures(), before + 1);
}

TEST(krAppearance, TakesFractionsOnly) {
  krAppearance appearance;
  // NAN fails every comparison, so a range check has to be written such that it is refused too.
  for (const float value : {-0.1f, 1.1f, NAN}) {
    EXPECT_THROW(appearance.SetTransparency(value), misc::krRangeException<float>);
    EXPECT_THROW(appearance.SetReflectivity(value), misc::krRangeException<float>);
  }
  EXPECT_EQ(appearance.GetTransparency(), 0);
}

}  // namespace
