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

// The second of the two elements between which the curve passes the point sideways, or of the nearest two.
krContour::Iterator FindSecondAtPoint(const krContour::Elements& elements, const krContour::Point& point) {
  const auto found =
      std::partition_point(elements.begin(), elements.end(), [&](const krContourElement& element) {
        return element.GetTangent().Dot(point) > element.GetTangent().Dot(element.GetPoint());
      });
  return std::clamp(found, elements.begin() + 1, elements.end() - 1);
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
    elements_[i - 1].inverseLength = distance > 0 ? 1 / distance : 0;
  }
  elements_.back().inverseLength = 0;

  // Tangents are chords of a window that is wide enough to even out the steps of a mesh.
  const double length = GetLength();
  const double window = std::max(5 * length / static_cast<double>(elements_.size()), 0.05 * length);
  for (krContourElement& element : elements_) {
    const Point chord =
        window > 0 ? FindT(element.t + window / 2).GetPoint() - FindT(element.t - window / 2).GetPoint()
                   : Point();
    element.tangentX = window > 0 ? chord.x / window : 0;
    element.tangentY = window > 0 ? chord.y / window : 0;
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
  const Iterator second = std::clamp(found, elements_.begin() + 1, elements_.end() - 1);
  return GetDataAtT(second[-1], *second, t);
}

krContourElement krContour::GetDataAtT(const krContourElement& a, const krContourElement& b, double t) {
  const double s = (t - a.t) * a.inverseLength;
  return {.x = a.x + s * (b.x - a.x),
          .y = a.y + s * (b.y - a.y),
          .t = t,
          .tangentX = a.tangentX + s * (b.tangentX - a.tangentX),
          .tangentY = a.tangentY + s * (b.tangentY - a.tangentY)};
}

double krContour::GetTAtPoint(double x, double y) const {
  RequireElements(*this);
  if (elements_.size() == 1) return 0;
  const Iterator second = FindSecondAtPoint(elements_, {x, y});
  return GetTOnElementPair(second[-1], *second, x, y);
}

// The tangent turns evenly from a to b: where its normal points at the point, a quadratic equation is 0.
double krContour::GetTOnElementPair(const krContourElement& a, const krContourElement& b, double x,
                                    double y) {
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
      s1 = s2 = -equation.b / equation.a / 2;
    }
    s = std::abs(s1 - 0.5) <= std::abs(s2 - 0.5) ? s1 : s2;
  } else if (std::abs(equation.b) > 1e-12) {
    s = -equation.c / equation.b;
  }
  return a.t + s * (b.t - a.t);
}

double krContour::GetSignedDistance(const cadcam::krTCylCoordSpace<double>& space,
                                    const cadcam::krTPoint3d<double>& point) const {
  const cadcam::krTPoint3d<double> offset = point - space.GetOrigin();
  const Point profilePoint(offset.Cross(space.GetRotationAxis()).Length(),
                           offset.Dot(space.GetRotationAxis()));
  const auto getDistance = [&](const krContourElement& element) {
    return element.GetUnitNormal().Dot(profilePoint - element.GetPoint());
  };
  if (elements_.size() < 2) return getDistance(FindT(GetTAtPoint(profilePoint.x, profilePoint.y)));
  const Iterator second = FindSecondAtPoint(elements_, profilePoint), first = second - 1;
  const double t = GetTOnElementPair(*first, *second, profilePoint.x, profilePoint.y);
  // Beside a bend it may lie on another pair.
  const bool isBetween = first->t < t && t < second->t - 1e-12;
  return getDistance(isBetween ? GetDataAtT(*first, *second, t) : FindT(t));
}

void krContour::SetBoundaryPoints(double t1, double t2) {
  boundaryPoints_[0] = FindT(t1).GetPoint();
  boundaryPoints_[1] = FindT(t2).GetPoint();
  hasBoundaryPoints_ = true;
}

cadcam::krTPoint3d<double> TurnAboutAxis(const cadcam::krTCylCoordSpace<double>& space,
                                         const cadcam::krTPoint2d<double>& direction, double angle) {
  return (space.GetZeroDegreeVector() * std::cos(angle) + space.Get90DegreeVector() * std::sin(angle)) *
             direction.x +
         space.GetRotationAxis() * direction.y;
}

}  // namespace RotConfSpace
