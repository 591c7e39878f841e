/*
 * Checks the fractions that an appearance is given and picks what draws it.
 */
#include "rigkitmachdef/krappearance.h"

#include "misc/krrangeexception.h"
#include "rigkitmachdef/krappearanceapplier.h"

namespace mmedia {

namespace {

float RequireFraction(float value) {
  // The negated test also refuses NaN, for which both comparisons are false.
  if (!(value >= 0 && value <= 1)) throw misc::krRangeException<float>(0, 1, value);
  return value;
}

}  // namespace

void krTextureMap::SetWeight(float weight) {
  weight_ = RequireFraction(weight);
}
void krAppearance::SetTransparency(float transparency) {
  transparency_ = RequireFraction(transparency);
}

krAppearanceApplierIntf& krAppearance::GetApplier() const {
  // Shared by the appearances that have no applier of their own.
  static krAppearanceDefaultApplier standard;
  return applier_ ? *applier_ : standard;
}

}  // namespace mmedia
