/*
 * Builds a tree of contour recipes and works it out only when GetContour is called. The call runs
 * down to the real contours with the same tolerance, and each node combines what its sources
 * return. Offsets go the other way: a morph or top hands the distance to both sources, and an
 * offset adds it to its own. Offsetting by 2 a morph of A, already offset by 1, and B thus gives a
 * morph of A offset by 3 and B offset by 2.
 */
#include "meshtools/revolved/krvirtualcontour.h"

#include <algorithm>
#include <cmath>

#include "meshtools/revolved/krcontourutilities.h"

namespace RotConfSpace {

namespace {

using Contour = krVirtualContour::Contour;
using VirtualContour = krVirtualContour::VirtualContour;

// Distances, and weights next to 0 or 1, within this count as equal, which spares a node.
constexpr double kSame = 1e-12;

// Its source is a real contour in each case, because only krRealVirtualContour and this class's
// own Offset create one. The depth is therefore 1.
class krOffsetVirtualContour : public krVirtualContour {
 public:
  krOffsetVirtualContour(const VirtualContour& source, double distance)
      : source_(source), distance_(distance) {}

  Contour GetContour(double tolerance) const override {
    return krContourUtilities::OffsetContour(source_->GetContour(tolerance), distance_, tolerance);
  }
  int GetOffsetDepth() const override { return source_->GetOffsetDepth() + 1; }
  VirtualContour Offset(double distance) const override {
    const double sum = distance_ + distance;
    // Stays on the same source instead of wrapping this node, so 2 and then 3 become a single
    // offset by 5, with the tolerance used once. 2 and then -2 give back the source.
    return std::abs(sum) <= kSame ? source_ : misc::MakeAutoPointer<krOffsetVirtualContour>(source_, sum);
  }

 private:
  VirtualContour source_;
  double distance_;
};

class krRealVirtualContour : public krVirtualContour {
 public:
  explicit krRealVirtualContour(const Contour& contour) : contour_(contour) {}

  // A copy: who morphs contours makes them longer.
  Contour GetContour(double) const override { return misc::MakeAutoPointer<krContour>(*contour_); }
  int GetOffsetDepth() const override { return 0; }
  VirtualContour Offset(double distance) const override {
    // The method knows itself only as a plain this, so a new node around the same contour serves
    // as the source.
    const VirtualContour copy = misc::MakeAutoPointer<krRealVirtualContour>(contour_);
    return std::abs(distance) <= kSame ? copy : misc::MakeAutoPointer<krOffsetVirtualContour>(copy, distance);
  }

 private:
  Contour contour_;
};

class krMorphVirtualContour : public krVirtualContour {
 public:
  krMorphVirtualContour(const VirtualContour& first, const VirtualContour& second, double weight)
      : first_(first), second_(second), weight_(weight) {}

  Contour GetContour(double tolerance) const override {
    const Contour first = first_->GetContour(tolerance), second = second_->GetContour(tolerance);
    // Changes both contours in place, which is why the sources must hand out contours of their
    // own. It has to come before the morph, which pairs places along both lengths.
    krContourUtilities::ExtendToCommonEnds(*first, *second);
    return krContourUtilities::MorphContours(first, second, weight_);
  }
  int GetOffsetDepth() const override {
    // The sources stand side by side, not one after the other, so the deeper one counts and the
    // depths aren't added.
    return std::max(first_->GetOffsetDepth(), second_->GetOffsetDepth());
  }
  VirtualContour Offset(double distance) const override {
    return misc::MakeAutoPointer<krMorphVirtualContour>(first_->Offset(distance), second_->Offset(distance),
                                                        weight_);
  }

 private:
  VirtualContour first_, second_;
  double weight_;
};

class krTopVirtualContour : public krVirtualContour {
 public:
  krTopVirtualContour(const VirtualContour& first, const VirtualContour& second)
      : first_(first), second_(second) {}

  Contour GetContour(double tolerance) const override {
    const Contour first = first_->GetContour(tolerance), second = second_->GetContour(tolerance);
    // The order matters: the first contour sets the direction in which right is judged, so
    // swapping the sources can change the result.
    return krContourUtilities::TopContour(first, second);
  }
  int GetOffsetDepth() const override {
    return std::max(first_->GetOffsetDepth(), second_->GetOffsetDepth());
  }
  VirtualContour Offset(double distance) const override {
    return misc::MakeAutoPointer<krTopVirtualContour>(first_->Offset(distance), second_->Offset(distance));
  }

 private:
  VirtualContour first_, second_;
};

}  // namespace

VirtualContour krVirtualContour::CreateReal(const Contour& contour) {
  return misc::MakeAutoPointer<krRealVirtualContour>(contour);
}
VirtualContour krVirtualContour::CreateOffset(const VirtualContour& source, double distance) {
  // Each kind of contour decides in its own Offset how to take up the distance, so no offset is
  // wrapped around a morph or a top.
  return std::abs(distance) <= kSame ? source : source->Offset(distance);
}
VirtualContour krVirtualContour::CreateMorph(const VirtualContour& first, const VirtualContour& second,
                                             double weight) {
  // At either end the source itself is returned, so its contour isn't lengthened to match the
  // other. Weights outside 0 to 1 are passed on unchanged.
  if (std::abs(weight) <= kSame) return first;
  if (std::abs(weight - 1) <= kSame) return second;
  return misc::MakeAutoPointer<krMorphVirtualContour>(first, second, weight);
}
VirtualContour krVirtualContour::CreateTop(const VirtualContour& first, const VirtualContour& second) {
  return misc::MakeAutoPointer<krTopVirtualContour>(first, second);
}

}  // namespace RotConfSpace
