#include "collision/checking/krcolltool.h"

#include <iterator>

namespace cc {

krCollTool::krCollTool(std::array<std::vector<krCollPrimitive>, PartCount> parts, double extenderValue,
                       double radius)
    : extenderValue_(extenderValue), radius_(radius) {
  for (size_t part = 0; part < PartCount; ++part) {
    std::move(parts[part].begin(), parts[part].end(), std::back_inserter(primitives_));
    first_[part + 1] = primitives_.size();
  }
}

}  // namespace cc
