#include "toolpathstrategies/multiblade/finishing/alikeblades.h"

#include <algorithm>
#include <optional>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

// A cut with all positions that were taken out of it: which ones stay is another choice round each blade.
struct Way {
  explicit Way(const krCut& cut) {
    for (const auto& position : cut) {
      places.push_back(position.get());
      if (!position->GetReservoir() || position == cut.back()) continue;
      for (const auto& taken : *position->GetReservoir()) places.push_back(taken.get());
    }
    cadcam::kr3dPolyLine<double> line;
    for (const krToolPosition* place : places) line.AddPoint(place->GetSphereCenter());
    distance = cadcam::kr3dDistCalcPolyLineOpt(line);
  }

  // The mean angle about the part.
  double GetAngle() const {
    double angle = places.front()->GetAngleAroundPart(), sum = 0, length = 0;
    for (size_t i = 1; i < places.size(); ++i) {
      const double step = cadcam::Distance(places[i - 1]->GetSphereCenter(), places[i]->GetSphereCenter());
      const double next = mathdef::WrapToNearest(angle, places[i]->GetAngleAroundPart(), 2 * mathdef::kPi);
      sum += step * (angle + next) / 2;
      length += step;
      angle = next;
    }
    return length > 0 ? sum / length : angle;
  }

  // Whether all places of this way lie on the other one.
  bool LiesOn(const Way& other, const krBladeLikeness& likeness) const {
    return std::ranges::all_of(places, [&](const krToolPosition* place) {
      const auto nearest = other.distance.Calculate(place->GetSphereCenter());
      return nearest.distance <= likeness.tolerance &&
             (!likeness.comparesDirections || LeansAsBetween(*place, *other.places[nearest.segment],
                                                             *other.places[nearest.segment + 1], nearest.t));
    });
  }

  std::vector<const krToolPosition*> places;
  cadcam::kr3dDistCalcPolyLineOpt distance;
};

bool AreAlike(const krCut& cut, const krCut& other, const krBladeLikeness& likeness) {
  if (cut.size() < 2 || other.size() < 2 || cut.IsClosed() != other.IsClosed()) return false;
  if (cadcam::Distance(cut.front()->GetSphereCenter(), other.front()->GetSphereCenter()) >
      likeness.startTolerance)
    return false;
  const Way way(cut), otherWay(other);
  return way.LiesOn(otherWay, likeness) && otherWay.LiesOn(way, likeness);
}

bool AreAlike(const krBlade& blade, const krBlade& other, const krBladeLikeness& likeness) {
  return std::ranges::equal(blade, other, [&](const auto& slice, const auto& otherSlice) {
    return slice->GetType() == otherSlice->GetType() &&
           std::ranges::equal(*slice, *otherSlice, [&](const auto& cut, const auto& otherCut) {
             return AreAlike(*cut, *otherCut, likeness);
           });
  });
}

// Nothing where there is no cut that runs round the blade alone.
std::optional<double> FindAngle(const krBlade& blade) {
  if (blade.empty() || blade.front()->empty()) return {};
  const krCut& cut = *blade.front()->front();
  if (cut.empty() || cut.RunsRoundPart()) return {};
  return Way(cut).GetAngle();
}

}  // namespace

bool LiesOn(const krCut& piece, const krCut& cut, double tolerance) {
  return Way(piece).LiesOn(Way(cut), {.tolerance = tolerance});
}

std::vector<krBladeKind> FindAlikeBlades(const krBlades& blades, const krToolPositionCreator& creator,
                                         const krBladeLikeness& likeness) {
  std::vector<krBladeKind> kinds;
  std::vector<std::optional<double>> angles;  // of the first blade of each kind
  for (const auto& blade : blades) {
    const std::optional<double> angle = FindAngle(*blade);
    bool isKnown = false;
    for (size_t i = 0; i < kinds.size() && angle && !isKnown; ++i) {
      if (!angles[i]) continue;
      const double turn = *angle - *angles[i];
      const auto turned = kinds[i].front().blade->Clone();
      for (const auto& slice : *turned) creator.TurnAboutPart(*slice, turn);
      isKnown = AreAlike(*blade, *turned, likeness);
      if (isKnown) kinds[i].push_back({blade, turn});
    }
    if (isKnown) continue;
    kinds.push_back({{blade}});
    angles.push_back(angle);
  }
  return kinds;
}

}  // namespace RotConfSpace
