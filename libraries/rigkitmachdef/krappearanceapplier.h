// Draws bodies with their appearance, in the fixed-function pipeline of OpenGL.
//
// On the thread whose context is current: Prepare, which loads images and may take a while, then Apply, draw
// the body, and Restore.
#pragma once

#include "rigkitmachdef/krappearance.h"

namespace mmedia {

class KR_EXPORT krAppearanceApplierIntf {
 public:
  virtual ~krAppearanceApplierIntf();
  virtual void Prepare(const krAppearance& appearance) = 0;
  virtual void Apply(const krAppearance& appearance) = 0;
  virtual void Restore(const krAppearance& appearance) = 0;
};

class KR_EXPORT krAppearanceDefaultApplier : public krAppearanceApplierIntf {
 public:
  void Prepare(const krAppearance& appearance) override;
  void Apply(const krAppearance& appearance) override;
  // Blending is as Apply found it, textures are off.
  void Restore(const krAppearance& appearance) override;

  // A map counts when it has a weight and an image. A body with a texture shows no reflections.
  static bool HasTexture(const krAppearance& appearance);
  static bool HasReflection(const krAppearance& appearance);
};

}  // namespace mmedia
