/*
 * Groups blades whose cuts coincide once one of them is turned about the part. The mean angle of a
 * blade's first cut, less that of a kind's first blade, gives the turn; a copy of that first blade
 * is turned by it and compared slice by slice and cut by cut. Cuts are compared point by point
 * first, and by their distance from each other's polyline where that fails. A blade that matches
 * no kind, or has no angle, begins a new one.
 */
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"

#include <algorithm>
#include <optional>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

// The positions of a cut with all that were taken out of it: which ones stay is another choice round each
// blade.
using Places = std::vector<const krToolPosition*>;
Places GetPlaces(const krCut& cut) {
  Places places;
  for (const auto& position : cut) {
    places.push_back(position.get());
    // What a position holds follows it directly; what the last one holds is left out.
    if (!position->GetReservoir() || position == cut.back()) continue;
    for (const auto& taken : *position->GetReservoir()) places.push_back(taken.get());
  }
  return places;
}

// The mean angle about the part.
double GetAngle(const Places& places) {
  // Weighted by length, so that places lying close together don't pull the mean towards them. Each
  // angle is taken within half a turn of the one before: equal steps between 350 and 10 degrees
  // count as 350 and 370, which gives 360 and not 180. Places must not be empty.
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

// The line gets one point for each place, in the same order. So the number of a segment found by
// distance also picks the two places at its ends, on which LeansAs relies.
struct Way {
  explicit Way(Places allPlaces) : places(std::move(allPlaces)) {
    cadcam::kr3dPolyLine<double> line;
    for (const krToolPosition* place : places) line.AddPoint(place->GetSphereCenter());
    distance = cadcam::kr3dDistCalcPolyLineOpt(line);
  }

  // One-sided: a short piece passes along a long way, but the long way doesn't pass along the
  // piece. LiesOn needs just this, while AreAlike has to ask in both directions.
  bool Passes(const Places& others, double tolerance) const {
    return std::ranges::all_of(others, [&](const krToolPosition* place) {
      return distance.Calculate(place->GetSphereCenter()).distance <= tolerance;
    });
  }
  // Ways without length lean like none.
  bool LeansAs(const Way& other, double farthest) const {
    return std::ranges::all_of(places, [&](const krToolPosition* place) {
      const auto nearest = other.distance.Calculate(place->GetSphereCenter());
      return nearest.segment != cadcam::kr3dDistCalcPolyLineOpt::kNoSegment &&
             LeansAsBetween(*place, *other.places[nearest.segment], *other.places[nearest.segment + 1],
                            nearest.t, farthest);
    });
  }

  Places places;
  cadcam::kr3dDistCalcPolyLineOpt distance;
};

// Positions that were taken out of a cut don't lean as it does.
Way GetLeaningWay(const krCut& cut) {
  Places places;
  for (const auto& position : cut) places.push_back(position.get());
  return Way(std::move(places));
}

// Cheap tests come first. The beginnings are compared on their own because closeness of two ways
// says nothing about where they start: the same closed loop may begin anywhere.
bool AreAlike(const krCut& cut, const krCut& other, const krBladeLikeness& likeness) {
  if (cut.size() < 2 || other.size() < 2 || cut.IsClosed() != other.IsClosed()) return false;
  if (cadcam::Distance(cut.front()->GetSphereCenter(), other.front()->GetSphereCenter()) >
      likeness.startTolerance)
    return false;
  const Places places = GetPlaces(cut), otherPlaces = GetPlaces(other);
  // Most blades that repeat each other do so position by position, which is quick to see.
  const bool areEqual =
      std::ranges::equal(places, otherPlaces, [&](const auto* place, const auto* otherPlace) {
        return cadcam::Distance(place->GetSphereCenter(), otherPlace->GetSphereCenter()) <=
                   likeness.tolerance &&
               (!likeness.comparesDirections ||
                LeansAsBetween(*place, *otherPlace, *otherPlace, 0, likeness.sameDirection));
      });
  if (areEqual) return true;
  // Cuts with another number of places, or with places shifted along the same way, are still alike
  // if neither strays from the other.
  if (!Way(otherPlaces).Passes(places, likeness.tolerance) ||
      !Way(places).Passes(otherPlaces, likeness.tolerance))
    return false;
  if (!likeness.comparesDirections) return true;
  const Way leaning = GetLeaningWay(cut), otherLeaning = GetLeaningWay(other);
  return leaning.LeansAs(otherLeaning, likeness.sameDirection) &&
         otherLeaning.LeansAs(leaning, likeness.sameDirection);
}

// Slices and cuts are paired by their order, so a different number of either makes the blades
// unlike.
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
  return GetAngle(GetPlaces(cut));
}

}  // namespace

std::shared_ptr<krBlade> TurnBlade(const krBlade& blade, double turn, const krToolPositionCreator& creator) {
  const auto turned = blade.Clone();
  for (const auto& slice : *turned) creator.TurnAboutPart(*slice, turn);
  return turned;
}

bool LiesOn(const krCut& piece, const krCut& cut, double tolerance) {
  return Way(GetPlaces(cut)).Passes(GetPlaces(piece), tolerance);
}

std::vector<krBladeKind> FindAlikeBlades(const krBlades& blades, const krToolPositionCreator& creator,
                                         const krBladeLikeness& likeness) {
  std::vector<krBladeKind> kinds;
  std::vector<std::optional<double>> angles;  // of the first blade of each kind
  for (const auto& blade : blades) {
    // With one sector, blades could only be a full turn apart. Leaving out the angle skips the
    // comparison and gives each blade a kind of its own.
    const std::optional<double> angle = likeness.sectorCount == 1 ? std::nullopt : FindAngle(*blade);
    bool isKnown = false;
    for (size_t i = 0; i < kinds.size() && angle && !isKnown; ++i) {
      if (!angles[i]) continue;
      double turn = *angle - *angles[i];
      // The comparison uses the rounded turn, so a blade slightly off its sector has to match
      // within the tolerances. With 8 sectors, 91 degrees become 90.
      if (likeness.sectorCount > 0) turn = RoundToSectors(turn, likeness.sectorCount);
      isKnown = AreAlike(*blade, *TurnBlade(*kinds[i].front().blade, turn, creator), likeness);
      if (isKnown) kinds[i].push_back({blade, turn});
    }
    if (isKnown) continue;
    // The first blade keeps a turn of 0, from which the others' turns are measured. Kinds and
    // angles grow together: one index serves both.
    kinds.push_back({{blade}});
    angles.push_back(angle);
  }
  return kinds;
}

}  // namespace RotConfSpace
