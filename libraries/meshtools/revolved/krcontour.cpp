/*
 * Turns a row of points into a curve by arc length with smoothed tangents, evaluates it at a
 * length, and finds the length that belongs to a point. Insertions only collect elements; Update
 * then calculates lengths, tangents and reach in this order, as each step reads what the ones
 * before it left. FindT and GetDataAtT lead from a length to the curve. FindFoot leads back, and
 * FindNearest and GetSignedDistance build on it. Queries change nothing, but read stale values if
 * an insertion wasn't followed by Update.
 */
#include "meshtools/revolved/krcontour.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krquadraticequation.h"
#include "misc/krexception.h"

namespace RotConfSpace {

namespace {

void RequireElements(const krContour& contour) {
  if (contour.GetElements().empty()) {
    throw misc::krException(0, L"RotConfSpace::krContour::FindT: Contour is empty");
  }
}

double Distance(const krContourElement& a, const krContourElement& b) {
  return (b.GetPoint() - a.GetPoint()).Length();
}

// Whether the curve has yet to come up to the point.
bool IsBefore(const krContourElement& element, const krContour::Point& point) {
  // Both are projected on the element's tangent, so its normal is the border.
  return element.GetTangent().Dot(point) > element.GetTangent().Dot(element.GetPoint());
}

}  // namespace

misc::krAutoPointer<krContour> krContour::FromPolyLine(const cadcam::kr2dPolyLine<double>& polyline) {
  return FromPoints(polyline.GetPoints());
}

misc::krAutoPointer<krContour> krContour::FromPoints(const std::vector<Point>& points) {
  misc::krAutoPointer<krContour> contour(new krContour);
  for (const Point& point : points) contour->AddElement({.x = point.x, .y = point.y});
  contour->Update();
  return contour;
}

cadcam::kr2dPolyLine<double> krContour::ToPolyLine() const {
  cadcam::kr2dPolyLine<double> polyline;
  for (const krContourElement& element : elements_) polyline.AddPoint(element.GetPoint());
  return polyline;
}

void krContour::AddElement(const krContourElement& element) {
  elements_.push_back(element);
  changed_ = true;
}

void krContour::PrependElement(const krContourElement& element) {
  elements_.insert(elements_.begin(), element);
  changed_ = true;
}

void krContour::Update(bool keepDuplicates) {
  if (!changed_) return;
  // With duplicates kept, changed_ stays set: a later plain Update still drops them, and until
  // then indices into the row hold.
  if (!keepDuplicates) {
    changed_ = false;
    const auto isRepeated = [](const krContourElement& a, const krContourElement& b) {
      return Distance(a, b) <= 1e-12;
    };
    elements_.erase(std::unique(elements_.begin(), elements_.end(), isRepeated), elements_.end());
  }
  if (elements_.empty()) return;

  elements_[0].t = 0;
  for (size_t i = 1; i < elements_.size(); i++) {
    const double distance = Distance(elements_[i - 1], elements_[i]);
    elements_[i].t = elements_[i - 1].t + distance;
    // 0 for points that coincide: GetDataAtT then stays at the first one instead of dividing by
    // zero.
    elements_[i - 1].inverseLength = distance > 0 ? 1 / distance : 0;
  }
  elements_.back().inverseLength = 0;

  // Tangents are chords of a window that is wide enough to even out the steps of a mesh.
  const double length = GetLength();
  // Length 100 with 200 points gives max(2.5, 5) = 5, with 20 points max(25, 5) = 25.
  const double window = std::max(5 * length / static_cast<double>(elements_.size()), 0.05 * length);
  // FindT needs the lengths from above. Only the points of its results are used here, so tangents
  // that are still old do no harm.
  for (krContourElement& element : elements_) {
    const Point chord =
        window > 0 ? FindT(element.t + window / 2).GetPoint() - FindT(element.t - window / 2).GetPoint()
                   : Point();
    // Divided by the window and not by the chord's own length: the tangent is 1 long on a straight
    // piece and shorter in a bend.
    element.tangentX = window > 0 ? chord.x / window : 0;
    element.tangentY = window > 0 ? chord.y / window : 0;
  }
  UpdateReach();
}

// Unit tangents that turn by 0.1 over a step of 1 give a reach of about 10, the radius of the
// bend. The smallest one on each side counts.
void krContour::UpdateReach() {
  reach_[0] = reach_[1] = HUGE_VAL;
  for (size_t i = 1; i < elements_.size(); ++i) {
    const Point a = elements_[i - 1].GetTangent(), b = elements_[i].GetTangent();
    const Point way = elements_[i].GetPoint() - elements_[i - 1].GetPoint();
    const double turn = a.Cross(b) / std::min(a.Length(), b.Length());  // to the left
    // Parallel normals don't cross. A side to which the curve never turns keeps an infinite reach.
    if (turn == 0) continue;
    double& reach = reach_[turn < 0];
    // A tangent against the step makes the reach 0, and FindFoot then searches the whole curve on
    // that side.
    reach = std::min(reach, std::max(0.0, std::min(a.Dot(way), b.Dot(way))) / std::abs(turn));
  }
}

krContour::Iterator krContour::FindSegmentIndex(double t) const {
  return std::lower_bound(elements_.begin(), elements_.end(), t,
                          [](const krContourElement& element, double value) { return element.t < value; });
}

krContourElement krContour::FindT(double t) const {
  RequireElements(*this);
  const Iterator found = FindSegmentIndex(t);
  if (found != elements_.end() && std::abs(found->t - t) <= 1e-12) return *found;
  if (elements_.size() == 1) return GetDataAtT(elements_[0], elements_[0], t);
  // Before the start this is the first pair and after the end the last one, whose line GetDataAtT
  // carries on.
  const Iterator second = std::clamp(found, elements_.begin() + 1, elements_.end() - 1);
  krContourElement element = GetDataAtT(second[-1], *second, t);
  if (t < 0 || t > GetLength()) {  // the straight ends don't turn any more
    const krContourElement& end = t < 0 ? elements_.front() : elements_.back();
    element.tangentX = end.tangentX;
    element.tangentY = end.tangentY;
  }
  return element;
}

krContourElement krContour::GetDataAtT(const krContourElement& a, const krContourElement& b, double t) {
  // May be below 0 or above 1, which extends the line through both points.
  const double s = (t - a.t) * a.inverseLength;
  return {.x = a.x + s * (b.x - a.x),
          .y = a.y + s * (b.y - a.y),
          .t = t,
          .tangentX = a.tangentX + s * (b.tangentX - a.tangentX),
          .tangentY = a.tangentY + s * (b.tangentY - a.tangentY)};
}

krContour::Foot krContour::FindFoot(const Point& point) const {
  // Beyond both ends the curve goes on straight, and so do its normals.
  const auto getFootBeyond = [&](const krContourElement& end, Iterator second) {
    const Point along = (*second).GetPoint() - second[-1].GetPoint(), tangent = end.GetTangent();
    // How much the projection on the tangent grows per length of the straight way. A point 3 ahead
    // along the tangent at speed 0.5 has its foot 6 beyond the end.
    const double speed = tangent.Dot(along) * second[-1].inverseLength;
    const double ahead = speed > 0 ? tangent.Dot(point - end.GetPoint()) / speed : 0;
    return Foot{second, end.t + ahead, (end.GetPoint() + along * (ahead * second[-1].inverseLength) - point)};
  };
  const auto getFoot = [&](Iterator second) {
    // Outside the row the pair is moved inwards, so that second always has an element before it,
    // as FindNearest needs.
    if (second == elements_.begin()) return getFootBeyond(elements_.front(), second + 1);
    if (second == elements_.end()) return getFootBeyond(elements_.back(), second - 1);
    const double t = GetTOnElementPair(second[-1], *second, point.x, point.y);
    return Foot{second, t, GetDataAtT(second[-1], *second, t).GetPoint() - point};
  };
  // The binary search relies on a single change from before to behind. Of several it finds just
  // one, hence the check against the reach.
  const Iterator found =
      std::partition_point(elements_.begin(), elements_.end(),
                           [&](const krContourElement& element) { return IsBefore(element, point); });
  Foot best = getFoot(found);
  // The way leads from the point to the curve: if it goes to the left, the point lies on the
  // right, where reach_[1] counts.
  const double reach = reach_[best.second->GetTangent().Cross(best.way) > 0];
  if (best.way.SquaredLength() < reach * reach) return best;

  // The curve may bend round the point, and pass it several times.
  bool wasBefore = true;
  for (Iterator second = elements_.begin(); second <= elements_.end(); ++second) {
    const bool isBefore = second != elements_.end() && IsBefore(*second, point);
    // Such a change marks a place where the distance is smallest nearby; at the opposite change it
    // is largest. The ways beyond both ends take part, as the walk starts with true and ends with
    // false.
    if (wasBefore && !isBefore) {
      const Foot foot = getFoot(second);
      if (foot.way.SquaredLength() < best.way.SquaredLength()) best = foot;
    }
    wasBefore = isBefore;
  }
  return best;
}

double krContour::GetTAtPoint(double x, double y) const {
  RequireElements(*this);
  return elements_.size() == 1 ? 0 : FindFoot({x, y}).t;
}

// The tangent turns evenly from a to b: where its normal points at the point, a quadratic equation is 0.
double krContour::GetTOnElementPair(const krContourElement& a, const krContourElement& b, double x,
                                    double y) {
  // Normal and offset both change linearly with s, and their cross product gives the three
  // coefficients. From (0, 0) to (2, 0) with tangents (1, 0), the point (0.5, 1) gives a = 0, b =
  // 2, c = -0.5, and so s = 0.25.
  const Point normalA(a.tangentY, -a.tangentX);
  const Point normalStep = Point(b.tangentY, -b.tangentX) - normalA;
  const Point step = b.GetPoint() - a.GetPoint();
  const Point offset = a.GetPoint() - Point(x, y);
  mathdef::krQuadraticEquation equation = {.a = normalStep.Cross(step),
                                           .b = normalStep.Cross(offset) + normalA.Cross(step),
                                           .c = normalA.Cross(offset)};

  double s = 0.5;
  if (std::abs(equation.a) > 1e-12) {
    double s1, s2;
    if (krSolveQuadraticEquation(equation, s1, s2) == mathdef::krQuadraticSolution::NoRoot) {
      // The vertex, where the equation comes closest to 0.
      s1 = s2 = -equation.b / equation.a / 2;
    }
    // The root nearer to the middle of the pair. It isn't clamped, so the length may lie beyond
    // the pair.
    s = std::abs(s1 - 0.5) <= std::abs(s2 - 0.5) ? s1 : s2;
  } else if (std::abs(equation.b) > 1e-12) {
    s = -equation.c / equation.b;
  }
  return a.t + s * (b.t - a.t);
}

std::pair<double, double> krContour::FindEndsAtAxis() const {
  RequireElements(*this);
  const auto widest = std::ranges::max_element(elements_, {}, &krContourElement::x);
  const auto find = [](auto from, auto end, double beyond) {
    auto last = from;
    for (auto next = from; next != end; last = next, ++next) {
      // From x = 3 at t = 10 to x = -1 at t = 14 the axis is met at 14 - 1 = 13.
      if (next->x <= 0) return next->t + (last->t - next->t) * next->x / (next->x - last->x);
    }
    return beyond;
  };
  const auto goOn = [&](double t, double further) {  // straight beyond an end
    const double x = FindT(t).x, step = FindT(t + further).x - x;
    // At x = 2 and t = 10 with a step of -0.5 the axis is met at 10 + 4 = 14.
    return step < 0 ? t - further * x / step : further * HUGE_VAL;
  };
  // A reverse iterator reads the element before its base: with widest + 1 both walks start at the
  // widest element.
  return {find(std::reverse_iterator(widest + 1), elements_.rend(), goOn(0, -1)),
          find(widest, elements_.end(), goOn(GetLength(), 1))};
}

krContourElement krContour::FindNearest(const Point& point) const {
  if (elements_.size() < 2) return FindT(GetTAtPoint(point.x, point.y));
  const Foot foot = FindFoot(point);
  const krContourElement &a = foot.second[-1], &b = *foot.second;
  // Beside a bend it may lie on another pair.
  const bool isBetween = a.t < foot.t && foot.t < b.t - 1e-12;
  return isBetween ? GetDataAtT(a, b, foot.t) : FindT(foot.t);
}

double krContour::GetSignedDistance(const cadcam::krTCylCoordSpace<double>& space,
                                    const cadcam::krTPoint3d<double>& point) const {
  const cadcam::krTPoint3d<double> offset = point - space.GetOrigin();
  // The cross product is the radius only if the rotation axis is a unit vector.
  const Point profilePoint(offset.Cross(space.GetRotationAxis()).Length(),
                           offset.Dot(space.GetRotationAxis()));
  const krContourElement nearest = FindNearest(profilePoint);
  // A profile that runs up at radius 3 has the normal (1, 0), so a point at radius 5 gets 2. A
  // contour of one point has no tangent and raises.
  return nearest.GetUnitNormal().Dot(profilePoint - nearest.GetPoint());
}

void krContour::SetBoundaryPoints(double t1, double t2) {
  // Kept as points, since lengths shift when an element is prepended.
  boundaryPoints_[0] = FindT(t1).GetPoint();
  boundaryPoints_[1] = FindT(t2).GetPoint();
  hasBoundaryPoints_ = true;
}

// The angle is in radians. x goes along the radius at this angle, y along the axis.
cadcam::krTPoint3d<double> TurnAboutAxis(const cadcam::krTCylCoordSpace<double>& space,
                                         const cadcam::krTPoint2d<double>& direction, double angle) {
  return (space.GetZeroDegreeVector() * std::cos(angle) + space.Get90DegreeVector() * std::sin(angle)) *
             direction.x +
         space.GetRotationAxis() * direction.y;
}

}  // namespace RotConfSpace
