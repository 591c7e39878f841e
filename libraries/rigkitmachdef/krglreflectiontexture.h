// The cube of images around a body, as an OpenGL texture.
#pragma once

#include <array>
#include <memory>

#include "rigkitmachdef/krappearance.h"

namespace mmedia {

class krGLReflectionTexture {
 public:
  // Without one of the six images, or when one can't be read, the texture is empty.
  explicit krGLReflectionTexture(const krTextureMap& map);

  // The weight of reflections is how much of them shows; other textures multiply the body's colour.
  void Bind(float weight, bool reflect);

 private:
  struct Image {
    int size = 0;  // width and height
    std::string pixels{};
  };

  void Upload();

  std::array<Image, 6> faces_;
  int channels_ = 0;  // 3 or 4; 0 for an empty texture
  unsigned int name_ = 0;
};

}  // namespace mmedia
