#include "cadcam/tools/krtooloffsetter.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/contours/kr2darcseliminator.h"
#include "cadcam/contours/krparallelsegmentseliminator.h"
#include "cadcam/contours/transformcontour.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/intersect/krintersection.h"
#include "cadcam/measure/getsubgeometry.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/profiles/krprofileoffset.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"

namespace cadcam::krToolOffsetter {
namespace {

using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Element = Profile::Element;
using Dimensions = krTypedRevolvedTool::Dimensions;

constexpr double kTolerance = 1e-12;
constexpr double kRounding = 1e-9;  // by which offsets of equal lengths differ

// The part of the tool below the arbor. Heights count from the tip.
struct Shape {
  double radius, fluteLength;  // where the flutes end
  double shoulderRadius, shoulderBase, shoulderLength;
  double slope = 0;  // by which the flutes become wider with the height
};

void Append(Profile& profile, const Point& end) {
  const Point start = profile.GetEndPoint();
  if (start != end) profile.AddGeometry(misc::MakeAutoPointer<Line>(start, end));
}
void Prepend(Profile& profile, const Point& start) {
  const Point end = profile.GetStartPoint();
  if (start == end) return;
  profile.GetElements().insert(profile.GetElements().begin(), misc::MakeAutoPointer<Line>(start, end));
}

Profile Shift(const Profile& profile, double height) {
  if (profile.GetElements().empty()) return profile;
  krMatrix<double, 3, 3> matrix;
  matrix(1, 2) = height;
  return TransformContour(profile, matrix);
}

bool IsLevel(const Element& element) {
  return std::abs(element->GetEndPoint().y - element->GetStartPoint().y) <= kTolerance;
}

// Moves the cone between flutes and shoulder along its normal, up to where it meets the moved sides.
Shape OffsetShape(const Shape& shape, double offset, double top) {
  double flutes = shape.fluteLength, base = shape.shoulderBase;
  double shoulderRadius = shape.shoulderRadius + offset;
  const double step = shape.radius - shape.shoulderRadius, height = base - flutes;
  if (step != 0 && height == 0) {
    flutes = base = flutes + std::copysign(offset, step * offset);
  } else if (step != 0) {
    const Point normal = Point(height, step).Normalized() * offset;
    const double slope = -height / step;  // of the cone's height over the radius
    const auto heightAt = [&](double radius) {
      return flutes + normal.y + (radius - shape.radius - normal.x) * slope;
    };
    const double moved = heightAt(shape.radius + offset);
    base = std::min(top, heightAt(std::max(0.0, shoulderRadius)));
    shoulderRadius = shape.radius + normal.x + (base - flutes - normal.y) / slope;
    flutes = std::min(moved, base);
    if (shoulderRadius < 0) shoulderRadius = shape.radius + offset;
  }
  return {shape.radius + offset, flutes + offset, shoulderRadius, base + offset, top + offset};
}

// Without the faces that close the body at bottom and top.
Profile GetPartProfile(const krToolPartDefinition& part) {
  Profile profile = CastToRevolvedSolid(part.GetSolidDefinition()).GetProfile();
  auto& elements = profile.GetElements();
  if (!elements.empty() && IsLevel(elements.front()) && elements.front()->GetStartPoint().x <= kTolerance) {
    elements.erase(elements.begin());
  }
  if (!elements.empty() && IsLevel(elements.back()) && elements.back()->GetEndPoint().x <= kTolerance) {
    elements.pop_back();
  }
  return profile;
}

// Shrinking leaves arcs in concave corners. They become corners again: the body is made of few simple pieces
// then. Larger arcs are fillets of the tool itself.
Profile SharpenConcaveArcs(const Profile& profile, double shrink) {
  const kr2dArcsEliminator eliminator(kr2dArcsEliminator::kNoLimit);
  Profile result;
  for (const Element& element : profile.GetElements()) {
    const auto* arc = dynamic_cast<const kr2dArc<double>*>(element.Get());
    if (arc && arc->GetSweepAngle() < 0 && arc->GetEndPoint().y > arc->GetStartPoint().y &&
        arc->GetRadius() <= shrink + kRounding) {
      Profile corner;
      corner.AddGeometry(element);
      result.AppendContour(eliminator.EliminateArcs(corner, true));
    } else {
      result.AddGeometry(element);
    }
  }
  return result;
}

template <class Part>
Part MakePart(Profile profile, double offset, krTool::Units units) {
  if (!profile.GetElements().empty()) {
    profile = SharpenConcaveArcs(Shift(profile, -profile.GetStartPoint().y), -offset);
    krParallelSegmentsEliminator::Eliminate(profile, 1e-5, false);
  }
  return Part(krRevolvedSolidDefinition(profile, units));
}

// The parts before and after the point of the profile that is nearest to p.
std::pair<Profile, Profile> SplitAt(const Profile& profile, const Point& p) {
  const auto& elements = profile.GetElements();
  size_t nearest = 0;
  double least = HUGE_VAL, parameter = 0;
  for (size_t i = 0; i < elements.size(); ++i) {
    double t;
    Point onElement;
    const double distance = krMinSquaredDistance::CalculateToGeometry(p, *elements[i], t, onElement);
    if (distance >= least) continue;
    least = distance;
    nearest = i;
    parameter = t;
  }
  std::pair<Profile, Profile> parts;
  for (size_t i = 0; i < elements.size(); ++i) {
    const double length = elements[i]->GetLength();
    if (i != nearest || parameter * length <= kTolerance || (1 - parameter) * length <= kTolerance) {
      const bool isBefore = i < nearest || (i == nearest && parameter > 0.5);
      (isBefore ? parts.first : parts.second).AddGeometry(elements[i]);
    } else {
      parts.first.AddGeometry(intersect::GetSubGeometry(*elements[i], 0, parameter));
      parts.second.AddGeometry(intersect::GetSubGeometry(*elements[i], parameter, 1));
    }
  }
  return parts;
}

// The highest crossing along the first profile.
std::optional<Point> FindCrossing(const Profile& profile, const Profile& other) {
  const auto crossings = krIntersection::Intersect(profile, other);
  if (crossings.empty()) return {};
  return std::max_element(crossings.begin(), crossings.end(),
                          [](const auto& a, const auto& b) { return a.first < b.first; })
      ->point;
}

// The level line at the top belongs to no part.
void RemoveTop(Profile& profile) {
  if (!profile.GetElements().empty() && IsLevel(profile.GetElements().back()))
    profile.GetElements().pop_back();
}

struct Parts {
  Profile arbor, holder;  // in the frame of the arbor, whose bottom is the top of the shoulder
};

Parts GetParts(const krTool& tool, const Shape& shape) {
  Parts parts{GetPartProfile(tool.GetArbor()), GetPartProfile(tool.GetHolder())};
  const bool hasArbor = !parts.arbor.GetElements().empty(), hasHolder = !parts.holder.GetElements().empty();
  if (hasArbor && hasHolder) parts.holder = Shift(parts.holder, parts.arbor.GetEndPoint().y);
  // What is wider than the part that it stands on begins with a level face.
  double below = shape.shoulderRadius;
  for (Profile* part : {&parts.arbor, &parts.holder}) {
    if (part->GetElements().empty()) continue;
    if (part->GetStartPoint().x > below) Prepend(*part, {below, part->GetStartPoint().y});
    below = part->GetEndPoint().x;
  }
  return parts;
}

// The outline of the grown cutting part and shoulder, from the middle of its top down.
Profile DrawGrownSide(const Shape& old, double offset, const Shape& shape) {
  Profile side(kr2dPolyLine<double>{{0, shape.shoulderLength}, {shape.shoulderRadius, shape.shoulderLength}});
  Append(side, {shape.shoulderRadius, shape.shoulderBase});
  Append(side, {shape.radius, shape.fluteLength});
  if (old.slope == 0) {
    Append(side, {shape.radius, 0});
    return side;
  }
  // A cone that has moved along its normal is as wide as its moved upper edge somewhat lower than that.
  const double further = offset * (std::hypot(1, old.slope) - 1);
  const double height = old.fluteLength + offset - further / old.slope;
  Append(side, {shape.radius, std::min(shape.fluteLength, height)});
  Append(side, {old.radius + offset - height * old.slope, 0});
  return side;
}

// Cuts off what of a grown part lies within the cutting part and the shoulder; these end where it begins.
// False where they don't meet.
bool TrimAgainstShape(Profile& grown, const Shape& old, double offset, Shape& shape) {
  shape = OffsetShape(old, offset, old.shoulderLength + offset);
  const Profile inTipFrame = Shift(grown, old.shoulderLength + offset);
  const std::optional<Point> start = FindCrossing(inTipFrame, DrawGrownSide(old, offset, shape));
  if (!start) return false;
  if (start->y < shape.shoulderLength - kRounding) {
    shape.shoulderLength = start->y;
    shape.shoulderRadius = start->x;
    shape.fluteLength = std::min(shape.fluteLength, start->y);
    shape.shoulderBase = std::min(shape.shoulderBase, start->y);
  }
  grown = SplitAt(inTipFrame, *start).second;
  return true;
}

Shape Grow(const Shape& old, double offset, Parts& parts) {
  const bool hasArbor = !parts.arbor.GetElements().empty(), hasHolder = !parts.holder.GetElements().empty();
  if (!hasArbor && !hasHolder) return OffsetShape(old, offset, old.shoulderLength + offset);
  Shape shape;
  if (hasArbor && hasHolder) {
    const Profile arbor = OffsetBody(parts.arbor, offset), holder = OffsetBody(parts.holder, offset);
    const std::optional<Point> joint = FindCrossing(arbor, holder);
    if (!joint) throw misc::krException(0, L"The holder misses the arbor.");
    parts.arbor = SplitAt(arbor, *joint).first;
    parts.holder = SplitAt(holder, *joint).second;
    RemoveTop(parts.holder);
    if (TrimAgainstShape(parts.arbor, old, offset, shape)) return shape;
    // The holder has grown down over a low arbor.
    parts.arbor = {};
  } else {
    Profile& part = hasArbor ? parts.arbor : parts.holder;
    part = OffsetBody(part, offset);
    RemoveTop(part);
  }
  if (!TrimAgainstShape(hasHolder ? parts.holder : parts.arbor, old, offset, shape))
    throw misc::krException(0, L"A tool part misses the cutting part.");
  return shape;
}

// Shrinks a part as far as it can. Its bottom stays, its top moves down.
void ShrinkPart(Profile& part, double shrink, double tolerance, bool keepsTop) {
  Append(part, {0, part.GetEndPoint().y});
  part = OffsetSide(part, -std::min(shrink, GetMaxShrink(part, tolerance, keepsTop)));
  if (part.GetElements().empty())
    throw misc::krException(0, L"cadcam::krToolOffsetter::OffsetContour: contour is collapsed");
  RemoveTop(part);
}

// Fills the gap that shrinking leaves between a part and the one above with the thinner of the two.
void FillGap(Profile& lower, Profile& upper) {
  const Point top = lower.GetEndPoint(), bottom = upper.GetStartPoint();
  if (top.x > bottom.x) Append(lower, {bottom.x, top.y});
  Append(lower, {lower.GetEndPoint().x, bottom.y});
  if (lower.GetEndPoint().x < bottom.x) Prepend(upper, lower.GetEndPoint());
}

Shape Shrink(const Shape& old, double shrink, double tolerance, Parts& parts) {
  const bool hasArbor = !parts.arbor.GetElements().empty(), hasHolder = !parts.holder.GetElements().empty();
  Shape shape = OffsetShape(old, -shrink, old.shoulderLength - shrink);
  // Flutes that widen up to the top end where their cone has moved, not just narrower by the shrink.
  if (old.slope > 0 && old.fluteLength == old.shoulderLength)
    shape.shoulderRadius = old.radius - shrink * (old.slope + std::hypot(1, old.slope));
  // The top comes down also where the flutes or the shoulder's base reach up to it.
  shape.fluteLength = std::min(shape.fluteLength, shape.shoulderLength);
  shape.shoulderBase = std::min(shape.shoulderBase, shape.shoulderLength);
  if (!hasArbor && !hasHolder) return shape;
  for (Profile* part : {&parts.arbor, &parts.holder}) {
    const bool carriesHolder = part == &parts.arbor && hasHolder;
    if (!part->GetElements().empty()) ShrinkPart(*part, shrink, tolerance, carriesHolder);
  }
  if (hasArbor && hasHolder) FillGap(parts.arbor, parts.holder);

  // The shoulder has moved away from the part above it. A shoulder of its own stays as it is and the part
  // begins lower; otherwise a neck as wide as the part becomes the shoulder.
  Profile& lowest = hasArbor ? parts.arbor : parts.holder;
  const double neck = lowest.GetStartPoint().x;
  const bool hasOwnShoulder = old.shoulderRadius != old.radius && old.shoulderLength > old.fluteLength;
  if (hasOwnShoulder && shape.shoulderRadius > neck + kRounding) {
    Prepend(lowest, {neck, lowest.GetStartPoint().y - shrink});
    return shape;
  }
  Shape filled = shape;
  filled.shoulderLength += shrink;
  if (neck < shape.shoulderRadius - kRounding) {
    filled.shoulderRadius = neck;
    filled.shoulderBase = shape.shoulderLength;
  } else if (neck > shape.shoulderRadius + kRounding) {
    Prepend(lowest, {shape.shoulderRadius, lowest.GetStartPoint().y});
  }
  return filled;
}

double GetLargestShrink(const Shape& shape, double tipRadius, double tolerance) {
  kr2dPolyLine<double> outline{{tipRadius, 0}, {shape.radius, shape.fluteLength}};
  for (const Point p : {Point(shape.shoulderRadius, shape.shoulderBase),
                        Point(shape.shoulderRadius, shape.shoulderLength), Point(0, shape.shoulderLength)}) {
    if (p != outline.GetEndPoint()) outline.AddPoint(p);
  }
  return GetMaxShrink(Profile(outline), tolerance);
}

class OffsetVisitor final : public krToolVisitor {
 public:
  OffsetVisitor(double offset, double tolerance) : offset_(offset), tolerance_(tolerance) {}
  using krToolVisitor::Visit;

  void Visit(const krEndMill& mill) override {
    if (KeepsAsItIs(mill)) return;
    const Dimensions dimensions = Offset(mill, [&] { return std::min(mill.GetToolDiameter() / 2, offset_); });
    offset_ > kTolerance ? Make<krBullMill>(dimensions, offset_) : Make<krEndMill>(dimensions);
  }
  void Visit(const krBullMill& mill) override {
    if (KeepsAsItIs(mill)) return;
    const Dimensions dimensions = Offset(mill, [&] { return mill.GetCornerRadius() + offset_; });
    const double radius = mill.GetCornerRadius() + offset_;
    radius > 0 ? Make<krBullMill>(dimensions, radius) : Make<krEndMill>(dimensions);
  }
  void Visit(const krSpherMill& mill) override {
    if (KeepsAsItIs(mill)) return;
    Make<krSpherMill>(Offset(mill, [&] { return mill.GetToolDiameter() / 2 + offset_; }));
  }
  void Visit(const krTaperMill& mill) override {
    if (KeepsAsItIs(mill)) return;
    const double slope = std::tan(mill.GetTaperAngle() * mathdef::kDegToRad);
    const Dimensions dimensions = Offset(mill, [&] { return mill.GetCornerRadius() + offset_; }, slope);
    const double radius = std::max(0.0, mill.GetCornerRadius() + offset_);
    const auto type = radius <= kTolerance                                     ? krCornerRadiusType::None
                      : mill.GetCornerRadiusType() == krCornerRadiusType::Full ? krCornerRadiusType::Full
                                                                               : krCornerRadiusType::Corner;
    Make<krTaperMill>(dimensions, krTaperedTool::Taper{mill.GetTaperAngle(), radius, type});
  }

  misc::krAutoPointer<krTool> result;

 private:
  bool KeepsAsItIs(const krTool& tool) {
    if (std::abs(offset_) <= kTolerance) result = tool.Clone();
    return static_cast<bool>(result);
  }
  template <class Mill, class... Values>
  void Make(const Dimensions& dimensions, const Values&... values) {
    result = misc::MakeAutoPointer<Mill>(dimensions, values...);
  }

  // The flutes must be as long as the shape of the tip needs.
  template <class GetTipLength>
  Dimensions Offset(const krTypedRevolvedTool& tool, const GetTipLength& getTipLength, double slope = 0) {
    const auto& shank = tool.GetShoulderDefinitionExtender();
    const Shape old{tool.GetUpperDiameter() / 2,   tool.GetFluteLength(),    shank.GetShoulderDiameter() / 2,
                    shank.GetShoulderBaseLength(), tool.GetShoulderLength(), slope};
    Parts parts = GetParts(tool, old);
    if (offset_ < 0)
      offset_ = std::max(offset_, -GetLargestShrink(old, tool.GetToolDiameter() / 2, tolerance_));
    Shape shape = offset_ > 0 ? Grow(old, offset_, parts) : Shrink(old, -offset_, tolerance_, parts);
    if (offset_ < 0 && std::abs(shape.shoulderRadius - shape.radius) <= 0.05 * tolerance_) {
      shape.shoulderRadius = shape.radius;
      shape.shoulderBase = shape.fluteLength;
    }
    const double tipLength = getTipLength();
    if (tipLength > shape.fluteLength) {
      shape.fluteLength = tipLength;
      shape.shoulderLength = std::max(shape.shoulderLength, tipLength);
      shape.shoulderBase = std::max(shape.shoulderBase, tipLength);
    }
    const auto units = tool.GetUnits();
    return {units,
            tool.GetToolDiameter() + 2 * offset_,
            shape.fluteLength,
            shape.shoulderLength,
            MakePart<krHolderDefinition>(parts.holder, offset_, units),
            MakePart<krArborDefinition>(parts.arbor, offset_, units),
            krShoulderDefinitionExtender(2 * shape.shoulderRadius, shape.shoulderBase, units)};
  }

  double offset_;
  const double tolerance_;
};

}  // namespace

misc::krAutoPointer<krTool> OffsetTool(const misc::krAutoPointer<krTool>& tool, double offset,
                                       double tolerance) {
  OffsetVisitor visitor(offset, tolerance);
  tool->Accept(visitor);
  return visitor.result;
}

}  // namespace cadcam::krToolOffsetter
