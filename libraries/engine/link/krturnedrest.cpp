#include "engine/link/krturnedrest.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;
using PlanePoint = cadcam::krTPoint2d<double>;  // radius and height

// By so much places of a round may differ, with what chords lie inside of arcs. In radii of the tool.
constexpr double kSlack = 0.03;
// Places follow each other at no more than twice that distance.
constexpr double kHalfStep = 0.17;

// In the half plane of the blank's axis.
struct Section {
  PlanePoint tip, axis;
};

struct Round : Section {
  size_t time;  // as many places are done then
};

// Where the tool stands alike on a whole turn. From one cut to the next it leaps, over what may still stand.
std::vector<Round> FindRounds(const cadcam::krTCylCoordSpace<double>& space, const krToolOutline& tool,
                              std::span<const krSweptVolume::Place> places) {
  const double slack = kSlack * tool.GetToolRadius(), length = tool.GetFluteLength();
  std::vector<Round> rounds;
  Section first;
  Point lastOut;
  double turned = 0;
  for (size_t i = 0; i < places.size(); ++i) {
    const auto& [tip, axis, time] = places[i];
    const Point way = tip - space.GetOrigin(), up = space.GetRotationAxis();
    const double height = way.Dot(up), radius = (way - up * height).Length();
    if (radius <= tool.GetToolRadius()) {
      turned = 0;
      first = {};
      continue;
    }
    const Point out = (way - up * height) / radius;
    const Section section{{radius, height}, {axis.Dot(out), axis.Dot(up)}};
    const double apart = (section.tip - first.tip).Length() + (section.axis - first.axis).Length() * length;
    const bool hasLeapt =
        i == 0 || Distance(places[i - 1].tip, tip) + Distance(places[i - 1].axis, axis) * length >
                      2 * kHalfStep * tool.GetToolRadius();
    const bool leansAhead = std::abs(axis.Dot(out.Cross(up))) * length > slack;
    if (leansAhead || hasLeapt || apart > slack) {
      turned = 0;
      first = leansAhead ? Section() : section;
    } else {
      turned += std::atan2(lastOut.Cross(out).Dot(up), lastOut.Dot(out));
    }
    lastOut = out;
    if (std::abs(turned) < 2 * mathdef::kPi - 1e-9) continue;
    rounds.push_back({first, i + 1});
    turned = 0;
  }
  return rounds;
}

// Of the blank's section, in small squares. A square is gone where a round has taken all of it.
class GoneSquares {
 public:
  GoneSquares(const cadcam::kr2dBoundingBox<double>& box, const krToolOutline& tool)
      : box_(box), tool_(tool) {
    constexpr double kSize = 0.1, kMost = 2000;  // of the tool's radius; side by side
    size_ = std::max(kSize * tool.GetToolRadius(), std::max(box.GetSizeX(), box.GetSizeY()) / kMost);
    columns_ = 1 + static_cast<int>(box.GetSizeX() / size_);
    rows_ = 1 + static_cast<int>(box.GetSizeY() / size_);
    isGone_.resize(static_cast<size_t>(columns_) * rows_);
  }

  void Take(const Section& round) {
    const double radius = tool_.GetToolRadius(), flutes = tool_.GetFluteLength();
    const double widest = tool_.GetWidestRadius(flutes);
    // Between two places a point lies beside the tool's middle, and a little farther in.
    const double aside = kHalfStep * radius;
    const double reach = size_ * std::sqrt(0.5) + (kSlack + kHalfStep * kHalfStep / 2) * radius;
    const PlanePoint end = round.tip + round.axis * flutes, side(round.axis.y, -round.axis.x);
    const auto getRange = [&](double a, double b, double low, int count) {
      return std::pair(std::max(0, static_cast<int>((std::min(a, b) - widest - low) / size_)),
                       std::min(count, 1 + static_cast<int>((std::max(a, b) + widest - low) / size_)));
    };
    const auto [left, right] = getRange(round.tip.x, end.x, box_.min.x, columns_);
    const auto [low, high] = getRange(round.tip.y, end.y, box_.min.y, rows_);
    for (int i = left; i < right; ++i) {
      for (int j = low; j < high; ++j) {
        const PlanePoint middle = box_.min + PlanePoint(i + 0.5, j + 0.5) * size_, way = middle - round.tip;
        const double height = way.Dot(round.axis);
        if (middle.x < radius || height < reach || height + reach > flutes) continue;
        const double narrowest = std::min(tool_.GetRadius(height - reach), tool_.GetRadius(height + reach));
        if (std::hypot(std::abs(way.Dot(side)) + reach, aside) <= narrowest) isGone_[GetIndex(i, j)] = true;
      }
    }
  }

  // Whether all is gone so near to a place, in both directions.
  bool IsGone(const PlanePoint& middle, double reach) const {
    const PlanePoint low = (middle - PlanePoint(reach, reach) - box_.min) / size_;
    const PlanePoint high = (middle + PlanePoint(reach, reach) - box_.min) / size_;
    for (int i = std::max(0, static_cast<int>(low.x)); i <= std::min<double>(columns_ - 1, high.x); ++i) {
      for (int j = std::max(0, static_cast<int>(low.y)); j <= std::min<double>(rows_ - 1, high.y); ++j) {
        if (!isGone_[GetIndex(i, j)]) return false;
      }
    }
    return true;
  }

 private:
  size_t GetIndex(int column, int row) const { return static_cast<size_t>(column) * rows_ + row; }

  const cadcam::kr2dBoundingBox<double> box_;
  const krToolOutline& tool_;
  double size_ = 0;
  int columns_ = 0, rows_ = 0;
  std::vector<char> isGone_;
};

}  // namespace

krTurnedRest::krTurnedRest(const krBlankMap& blank, const krToolOutline& tool,
                           std::span<const krSweptVolume::Place> places)
    : blank_(&blank) {
  constexpr size_t kMostRests = 12;
  const std::vector<Round> rounds = FindRounds(blank.GetBlank().space, tool, places);
  if (rounds.empty()) return;
  GoneSquares squares(blank.GetBox(), tool);
  const size_t count = std::min(rounds.size(), kMostRests);
  size_t next = 0;
  for (size_t i = 1; i <= count; ++i) {
    for (; next < i * rounds.size() / count; ++next) squares.Take(rounds[next]);
    rests_.push_back({rounds[next - 1].time, rests_.empty() ? blank : rests_.back().map});
    rests_.back().map.LeaveOut(
        [&](const PlanePoint& middle, double reach) { return squares.IsGone(middle, reach); });
  }
}
