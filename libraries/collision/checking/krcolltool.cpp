#include "collision/checking/krcolltool.h"

#include <iterator>

namespace cc {

krCollElement::krCollElement(krElement body)
    : body_(std::move(body)), bottom_(-body_->Reichweite({-1, 0})), top_(body_->Reichweite({1, 0})) {}

krCollElement::krCollElement(krElement body, krElement bore) : krCollElement(std::move(body)) {
  bore_ = std::move(bore);
  hollow_ = misc::krAutoPointer<const prof::HohlWerkzeug>(new prof::HohlWerkzeug(*body_, *bore_));
}

krCollTool::krCollTool(std::array<std::vector<krCollElement>, PartCount> parts, double extenderValue,
                       double radius)
    : extenderValue_(extenderValue), radius_(radius) {
  for (size_t part = 0; part < PartCount; ++part) {
    std::move(parts[part].begin(), parts[part].end(), std::back_inserter(elements_));
    first_[part + 1] = elements_.size();
  }
}

}  // namespace cc
