/*
 * Provides the fit that takes appended moves, and copies sections without losing their class.
 */
#include "cadcam/toolpath/krtpsection.h"

namespace cadcam {

void krTPSection::EnsureChild() {
  Children& fits = GetChildren();
  if (fits.empty() || fits.back()->GetKind() != krTPFitKind::PolyLine) {
    // A position at the end stays the end after push_back, so InsertMove then steps back onto this
    // new fit.
    fits.push_back(misc::MakeAutoPointer<krTPPolyLineFit>());
  }
}

misc::krAutoPointer<krTPSection> krTPContour::Clone() const {
  return misc::MakeAutoPointer<krTPContour>(*this);
}

misc::krAutoPointer<krTPSection> krTPLink::Clone() const {
  return misc::MakeAutoPointer<krTPLink>(*this);
}

}  // namespace cadcam
