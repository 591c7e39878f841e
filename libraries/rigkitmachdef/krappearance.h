// How a machine's body looks.
#pragma once

#include <array>

#include "misc/krautopointer.h"
#include "misc/krstring.h"

namespace mmedia {

class krAppearanceApplierIntf;

struct krColor {
  float red = 0, green = 0, blue = 0;  // 0 to 1
  friend bool operator==(const krColor&, const krColor&) = default;
};

// An image on the body, or in its reflections. Six images that lie beside the image file make a cube around
// the body: posx.bmp, negx.bmp, posy.bmp, negy.bmp, posz.bmp and negz.bmp.
class KR_EXPORT krTextureMap {
 public:
  static constexpr const wchar_t* kFaceNames[] = {L"posx.bmp", L"negx.bmp", L"posy.bmp",
                                                  L"negy.bmp", L"posz.bmp", L"negz.bmp"};

  float scaleU = 1, scaleV = 1, offsetU = 0, offsetV = 0;
  float rotation = 0;        // degrees
  misc::krstring imageFile;  // full path
  // The files of the cube's images, in the order of their names. Without them they are read when they are
  // needed.
  std::array<misc::krAutoPointer<const std::string>, 6> faces;

  // From 0, which switches the map off, to 1; others raise krRangeException<float>.
  float GetWeight() const { return weight_; }
  void SetWeight(float weight);

 private:
  float weight_ = 0;
};

class KR_EXPORT krAppearance {
 public:
  const krColor& GetColor() const { return color_; }
  void SetColor(const krColor& color) { color_ = color; }
  // For hosts that draw two colours; drawing here uses the first one.
  const krColor& GetSecondColor() const { return secondColor_; }
  void SetSecondColor(const krColor& color) { secondColor_ = color; }
  // From 0 to 1, which is invisible; others raise krRangeException<float>.
  float GetTransparency() const { return transparency_; }
  void SetTransparency(float transparency);

  bool IsTwoSidedLighting() const { return isTwoSidedLighting_; }
  void SetTwoSidedLighting(bool isTwoSided) { isTwoSidedLighting_ = isTwoSided; }

  const krTextureMap& GetTextureMap() const { return textureMap_; }
  krTextureMap& GetTextureMap() { return textureMap_; }
  const krTextureMap& GetReflectionMap() const { return reflectionMap_; }
  krTextureMap& GetReflectionMap() { return reflectionMap_; }
  // The weight and the image of the reflection map.
  float GetReflectivity() const { return reflectionMap_.GetWeight(); }
  void SetReflectivity(float reflectivity) { reflectionMap_.SetWeight(reflectivity); }
  const misc::krstring& GetReflectionImageFile() const { return reflectionMap_.imageFile; }
  void SetReflectionImageFile(const misc::krstring& path) { reflectionMap_.imageFile = path; }

  // What draws a body of this appearance; copies share it.
  krAppearanceApplierIntf& GetApplier() const;
  void SetApplier(const misc::krAutoPointer<krAppearanceApplierIntf>& applier) { applier_ = applier; }
  // Brings krAppearanceDefaultApplier back.
  void ResetApplier() { applier_ = {}; }

 private:
  krColor color_{0.8f, 0.8f, 0.8f}, secondColor_{1, 1, 1};
  float transparency_ = 0;
  bool isTwoSidedLighting_ = false;
  krTextureMap textureMap_, reflectionMap_;
  misc::krAutoPointer<krAppearanceApplierIntf> applier_;
};

}  // namespace mmedia
