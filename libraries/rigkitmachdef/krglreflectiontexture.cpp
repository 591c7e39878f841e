/*
 * Reads the six images of a map into memory and makes them an OpenGL cube texture at the first
 * Bind. Reading needs no context; Bind and Release need the one that the texture belongs to. The
 * channel count is stored after the last image, so a count other than 0 means that all six are
 * there, and Bind does nothing without it.
 */
#include "rigkitmachdef/krglreflectiontexture.h"

#include <algorithm>
#include <climits>

#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "platform/os/files.h"
#include "rigkitmachdef/krglfunctions.h"

#define STBI_ONLY_BMP
#define STBI_NO_STDIO
// Larger images are refused, which bounds the memory that a damaged header can ask for.
#define STBI_MAX_DIMENSIONS 16384
#define STB_IMAGE_STATIC
#define STB_IMAGE_IMPLEMENTATION
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wunused-but-set-variable"
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

namespace mmedia {

namespace {

std::optional<std::string> ReadFace(const krTextureMap& map, size_t face) {
  if (map.faces[face]) return *map.faces[face];
  const misc::krstring path = misc::krFileName(map.imageFile).GetFolder() + krTextureMap::kFaceNames[face];
  return os::ReadFile(misc::krFileUtils::FindIgnoringCase(path).Wide());
}

}  // namespace

// All faces get the channels of the first.
krGLReflectionTexture::krGLReflectionTexture(const krTextureMap& map) {
  // 0 asks for the channels that the first file has. Later faces are converted to that number,
  // since Upload gives all six one format.
  int channels = 0;
  for (size_t i = 0; i < faces_.size(); ++i) {
    const std::optional<std::string> bytes = ReadFace(map, i);
    // The decoder takes the length as an int.
    if (!bytes || bytes->size() > INT_MAX) return;
    int width = 0, height = 0, stored = 0;
    const std::unique_ptr<stbi_uc, decltype(&stbi_image_free)> pixels(
        stbi_load_from_memory(reinterpret_cast<const stbi_uc*>(bytes->data()),
                              static_cast<int>(bytes->size()), &width, &height, &stored, channels),
        stbi_image_free);
    if (!pixels || width <= 0 || height <= 0) return;
    if (i == 0) channels = stored;
    // Faces are square: of longer ones the upper left part is taken.
    Image& face = faces_[i];
    // An image of 640 x 480 with 3 channels gives a face of 480: each row copies 1440 bytes and
    // the next starts 1920 further on.
    face.size = std::min(width, height);
    for (int row = 0; row < face.size; ++row) {
      face.pixels.append(
          reinterpret_cast<const char*>(pixels.get()) + static_cast<size_t>(row) * width * channels,
          static_cast<size_t>(face.size) * channels);
    }
  }
  channels_ = channels;
}

void krGLReflectionTexture::Upload() {
  const krGlFunctions& gl = GetGlFunctions();
  GLint alignment = 4;
  gl.GenTextures(1, &name_);
  gl.BindTexture(GL_TEXTURE_CUBE_MAP, name_);
  gl.GetIntegerv(GL_UNPACK_ALIGNMENT, &alignment);
  // With 3 channels a row of 5 pixels has 15 bytes; at an alignment of 4 OpenGL would step 16 and
  // skew the image. The host's value is put back below.
  gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);  // rows have no padding
  const GLenum format = channels_ == 4 ? GL_RGBA : GL_RGB;
  for (GLenum i = 0; i < faces_.size(); ++i) {
    const Image& face = faces_[i];
    // OpenGL numbers the faces +X, -X, +Y, -Y, +Z, -Z, the order of kFaceNames.
    gl.TexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + i, 0, static_cast<GLint>(format), face.size, face.size, 0,
                  format, GL_UNSIGNED_BYTE, face.pixels.data());
  }
  gl.PixelStorei(GL_UNPACK_ALIGNMENT, alignment);
  // The default filter wants mipmaps, and without them the texture would count as incomplete.
  gl.TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  gl.TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
}

void krGLReflectionTexture::Release() {
  if (name_ != 0) GetGlFunctions().DeleteTextures(1, &name_);
  // The images stay in memory, so a later Bind can upload them again.
  name_ = 0;
}

void krGLReflectionTexture::Bind(float weight, bool reflect) {
  if (channels_ == 0) return;
  const krGlFunctions& gl = GetGlFunctions();
  // Name 0 is no texture, so the first Bind uploads, as does one after the texture was deleted.
  if (!gl.IsTexture(name_)) Upload();
  gl.BindTexture(GL_TEXTURE_CUBE_MAP, name_);
  gl.Enable(GL_TEXTURE_CUBE_MAP);

  const auto combine = [&](GLenum parameter, GLint value) { gl.TexEnvi(GL_TEXTURE_ENV, parameter, value); };
  combine(GL_TEXTURE_ENV_MODE, GL_COMBINE);
  if (!reflect) {
    combine(GL_COMBINE_RGB, GL_MODULATE);
    combine(GL_SOURCE0_RGB, GL_PREVIOUS);
    combine(GL_OPERAND0_RGB, GL_SRC_COLOR);
    combine(GL_SOURCE1_RGB, GL_TEXTURE);
    combine(GL_OPERAND1_RGB, GL_SRC_COLOR);
    return;
  }
  // texture * weight + colour * (1 - weight)
  const GLfloat constant[] = {0, 0, 0, weight};
  gl.TexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, constant);
  // With weight 0.25, texture 0.8 and colour 0.4 the result is 0.2 + 0.3 = 0.5.
  combine(GL_COMBINE_RGB, GL_INTERPOLATE);
  combine(GL_SOURCE0_RGB, GL_TEXTURE);
  combine(GL_OPERAND0_RGB, GL_SRC_COLOR);
  combine(GL_SOURCE1_RGB, GL_PREVIOUS);
  combine(GL_OPERAND1_RGB, GL_SRC_COLOR);
  combine(GL_SOURCE2_RGB, GL_CONSTANT);
  combine(GL_OPERAND2_RGB, GL_SRC_ALPHA);
  for (const GLenum coordinate : {GL_S, GL_T, GL_R}) {
    gl.TexGeni(coordinate, GL_TEXTURE_GEN_MODE, GL_REFLECTION_MAP);
    // The constants for S, T and R are consecutive in both series, so GL_T leads to
    // GL_TEXTURE_GEN_T.
    gl.Enable(GL_TEXTURE_GEN_S + coordinate - GL_S);
  }
}

}  // namespace mmedia
