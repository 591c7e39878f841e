#include "meshtools/revolved/krcontourutilities.h"

#include <algorithm>
#include <cmath>

#include "cadcam/offset/offsetopenprofile.h"
#include "misc/krexception.h"

namespace RotConfSpace {

namespace {

using Contour = krContourUtilities::Contour;
using PlanePoint = krContour::Point;
using PolyLine = krContourUtilities::PolyLine;

// Empty where nothing longer than the tolerance is left.
PolyLine OffsetToTheRight(const PolyLine& profile, double distance, double tolerance) {
  const auto offset = cadcam::OffsetOpenProfile(profile, -distance, tolerance);
  if (offset.size() > 1)
    throw misc::krException(0, L"RotConfSpace::krContourUtilities::OffsetContour: Invalid offset result.");
  if (offset.empty() || offset[0].GetBoundingBox().GetDiagonalLength() < tolerance) return {};
  return offset[0];
}

// Between bent ends nothing may be left of a short profile. What lies beside it is found with long straight
// ends.
PolyLine AddLongEnds(const krContour& contour) {
  const double length = 100 * contour.GetLength();
  const krContourElement &first = contour.GetElements().front(), &last = contour.GetElements().back();
  PolyLine extended;
  extended.AddPoint(first.GetPoint() - first.GetTangent() * length);
  for (const krContourElement& element : contour.GetElements()) extended.AddPoint(element.GetPoint());
  extended.AddPoint(last.GetPoint() + last.GetTangent() * length);
  return extended;
}

// Where two contours change sides.
struct Crossing {
  double onFirst, onSecond;
  krContourElement element;
};

class SideWalk {
 public:
  SideWalk(const krContour& first, const krContour& second) : first_(first), second_(second) {}

  // Looks along the second contour, and so far beyond its ends that it passes all of the first one.
  void FindCrossings() {
    const double length = second_.GetLength(), beyond = std::max(length, first_.GetLength());
    // A second contour without length is looked at as well: one point has a side, and none raises.
    const int count = static_cast<int>(std::min(3000.0, 100 * (1 + 2 * beyond / length)));
    double previousT = 0;
    bool wasFirst = false;
    for (int i = 0; i <= count; ++i) {
      const double t = -beyond + (length + 2 * beyond) * i / count;
      const bool isFirst = IsFirstOutside(t);
      if (i == 0) startsWithFirst = isFirst;
      if (i > 0 && isFirst != wasFirst) Refine(previousT, t, wasFirst);
      previousT = t;
      wasFirst = isFirst;
    }
  }

  bool startsWithFirst = false;
  std::vector<Crossing> crossings;

 private:
  bool IsFirstOutside(double t) {
    double onFirst;
    if (krContourUtilities::IsOnRightSide(second_, t, first_, onFirst)) return false;
    onFirst_ = onFirst;
    return true;
  }

  void Refine(double from, double to, bool wasFirst) {
    double middle = from;
    for (int step = 0; step < 16; ++step) {
      middle = (from + to) / 2;
      (IsFirstOutside(middle) == wasFirst ? from : to) = middle;
    }
    crossings.push_back({onFirst_, from, second_.FindT(middle)});
  }

  const krContour& first_;
  const krContour& second_;
  double onFirst_ = 0;  // the last place on the first contour where that was outside
};

// Adds a point where the contour's end would lie beside the other's.
void ExtendEnd(krContour& contour, double distance, bool atStart) {
  if (atStart) {
    contour.PrependElement(contour.FindT(-distance));
  } else {
    contour.AddElement(contour.FindT(contour.GetLength() + distance));
  }
}

void ExtendToCommonEnd(krContour& first, krContour& second, bool atStart) {
  const auto getEnd = [atStart](const krContour& contour) {
    const auto& elements = contour.GetElements();
    return atStart ? std::pair(elements[0].GetPoint(), elements[1].GetPoint())
                   : std::pair(elements.back().GetPoint(), elements[elements.size() - 2].GetPoint());
  };
  const auto [a, beforeA] = getEnd(first);
  const auto [b, beforeB] = getEnd(second);
  const PlanePoint outwards = (a - beforeA).Normalized(), otherOutwards = (b - beforeB).Normalized();
  const PlanePoint mean = outwards + otherOutwards;
  if (mean.SquaredLength() < 1e-12) return;  // the contours run against each other
  const double lead = mean.Dot(a - b) / mean.Dot(otherOutwards);
  ExtendEnd(lead < 0 ? first : second, std::abs(lead), atStart);
}

}  // namespace

Contour krContourUtilities::OffsetContour(const Contour& contour, double distance, double tolerance) {
  if (!contour || contour->GetElements().empty()) return {};
  PolyLine offset = OffsetToTheRight(contour->ToPolyLine(), distance, tolerance);
  if (offset.GetPoints().empty()) offset = OffsetToTheRight(AddLongEnds(*contour), distance, tolerance);
  if (offset.GetPoints().empty()) return {};
  std::vector<PlanePoint> points;
  for (const PlanePoint& point : offset.GetPoints()) {
    if (points.empty() || cadcam::Distance(points.back(), point) > 0.1 * tolerance) points.push_back(point);
  }
  return krContour::FromPoints(points);
}

Contour krContourUtilities::TopContour(const Contour& first, const Contour& second) {
  SideWalk walk(*first.GetChecked(), *second.GetChecked());
  walk.FindCrossings();
  const double stub = 0.01 * second->GetLength();  // where the way goes on beyond all points

  std::vector<krContourElement> elements;
  size_t fromFirst = 0, fromSecond = 0;  // where the result leaves the one for the other
  bool isOnFirst = walk.startsWithFirst;
  krContour::Iterator positions[2] = {second->GetElements().begin(), first->GetElements().begin()};
  for (const Crossing& crossing : walk.crossings) {
    const krContour& current = isOnFirst ? *first : *second;
    const krContour::Iterator next[2] = {second->FindSegmentIndex(crossing.onSecond),
                                         first->FindSegmentIndex(crossing.onFirst)};
    // A crossing behind the position has nothing in front of it.
    if (next[isOnFirst] > positions[isOnFirst]) {
      elements.insert(elements.end(), positions[isOnFirst], next[isOnFirst]);
    } else if (elements.empty()) {
      elements.push_back(current.FindT((isOnFirst ? crossing.onFirst : crossing.onSecond) - stub));
    }
    (isOnFirst ? fromFirst : fromSecond) = elements.size();
    elements.push_back(crossing.element);
    for (const int i : {0, 1}) positions[i] = std::max(positions[i], next[i]);
    isOnFirst = !isOnFirst;
  }
  const krContour& current = isOnFirst ? *first : *second;
  if (positions[isOnFirst] != current.GetElements().end()) {
    elements.insert(elements.end(), positions[isOnFirst], current.GetElements().end());
  } else if (!walk.crossings.empty()) {
    const Crossing& last = walk.crossings.back();
    elements.push_back(current.FindT((isOnFirst ? last.onFirst : last.onSecond) + stub));
  }

  Contour result(new krContour);
  for (const krContourElement& element : elements) result->AddElement(element);
  result->Update(true);
  const double length = result->GetLength();
  const double begin = fromSecond == 0 ? length : result->GetElements()[fromSecond].t;
  const double end = fromSecond < fromFirst ? result->GetElements()[fromFirst].t : 2 * length;
  result->Update();
  if (!walk.crossings.empty() || walk.startsWithFirst) result->SetBoundaryPoints(begin, end);
  return result;
}

void krContourUtilities::ExtendToCommonEnds(krContour& first, krContour& second) {
  if (first.GetElements().size() < 2 || second.GetElements().size() < 2) return;
  first.Update();
  second.Update();
  // The end first: its lengths count from the old start.
  ExtendToCommonEnd(first, second, false);
  ExtendToCommonEnd(first, second, true);
  first.Update();
  second.Update();
}

Contour krContourUtilities::ReverseContour(const Contour& contour) {
  Contour reversed(new krContour);
  const auto& elements = contour.GetChecked()->GetElements();
  for (auto element = elements.rbegin(); element != elements.rend(); ++element)
    reversed->AddElement(*element);
  reversed->Update();
  return reversed;
}

Contour krContourUtilities::AddPoints(const Contour& contour, double longestStep) {
  std::vector<PlanePoint> points;
  for (const krContourElement& element : contour.GetChecked()->GetElements()) {
    if (!points.empty()) {
      const PlanePoint from = points.back(), way = element.GetPoint() - from;
      const int count = static_cast<int>(std::ceil(way.Length() / longestStep));
      for (int i = 1; i < count; ++i) points.push_back(from + way * (static_cast<double>(i) / count));
    }
    points.push_back(element.GetPoint());
  }
  return krContour::FromPoints(points);
}

// By the chords and not by the smoothed tangents: those of a corner, such as the hub's rim, fan out, and take
// points beside one of its sides for points beside the other.
bool krContourUtilities::IsOnRightSide(const krContour& a, double t, const krContour& b, double& tOnB) {
  const PlanePoint p = a.FindT(t).GetPoint();
  const auto& elements = b.GetElements();
  const size_t count = elements.size();
  double nearest = HUGE_VAL;
  PlanePoint along, way;
  tOnB = 0;
  for (size_t i = 1; i < count; ++i) {
    const PlanePoint start = elements[i - 1].GetPoint(), chord = elements[i].GetPoint() - start;
    // The first and the last one go on beyond the ends.
    const double share = std::clamp((p - start).Dot(chord) / chord.SquaredLength(), i == 1 ? -HUGE_VAL : 0.0,
                                    i + 1 == count ? HUGE_VAL : 1.0);
    const PlanePoint off = p - (start + chord * share);
    if (off.SquaredLength() >= nearest) continue;
    nearest = off.SquaredLength();
    tOnB = std::lerp(elements[i - 1].t, elements[i].t, share);
    way = off;
    along = chord.Normalized();
    // At a corner both of its sides count.
    if (share == 0 && i > 1) along += (start - elements[i - 2].GetPoint()).Normalized();
    if (share == 1 && i + 1 < count)
      along += (elements[i + 1].GetPoint() - elements[i].GetPoint()).Normalized();
  }
  return along.Cross(way) < 0;
}

}  // namespace RotConfSpace
