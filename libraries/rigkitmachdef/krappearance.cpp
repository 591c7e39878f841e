#include "rigkitmachdef/krappearance.h"

#include "misc/krrangeexception.h"

namespace mmedia {

namespace {

float RequireFraction(float value) {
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

}  // namespace mmedia
