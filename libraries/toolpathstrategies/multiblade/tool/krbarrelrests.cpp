/*
 * Compares the places that the ball touches on the blades with the way that the barrel mill takes,
 * and finds where too much is left. Planned cuts become short contacts, each of which stands for a
 * length of cut, and followed stops become short steps of the mill. Find measures the least gap
 * between each contact and the steps near it. From the contacts with too large a gap it tells how
 * deep the rest typically is and, if enough of them are narrow, which width would fit there.
 */
#include "toolpathstrategies/multiblade/tool/krbarrelrests.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/krnearesttree.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"
#include "toolpathstrategies/multiblade/tool/krbarrelcontacts.h"
#include "toolpathstrategies/multiblade/tool/krbarrelroom.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

}  // namespace

std::vector<krBarrelContact> GetBarrelContacts(const krBlades& blades, double spacing) {
  std::vector<krBarrelContact> contacts;
  const auto add = [&](const krToolPosition& from, const krToolPosition& to) {
    // Only between two positions on the flank do the reference points span a line along it.
    if (from.IsExtended() || to.IsExtended() || !IsOnFlank(from) || !IsOnFlank(to)) return;
    const Point start = *from.referencePoint, way = *to.referencePoint - start,
                normal = (from.GetSphereCenter() - start).Normalized();
    // In narrow places the ball goes over to the next blade.
    if (normal.Dot(to.GetSphereCenter() - *to.referencePoint) < 0) return;
    // Rounded up, so that no contact stands for more than the spacing: a way of 2.5 with a spacing
    // of 1 gives three, each 0.83 long. Two positions that touch the same point give none.
    const int count = static_cast<int>(std::ceil(way.Length() / spacing));
    for (int i = 0; i < count; ++i)
      contacts.push_back({start + way * ((i + 0.5) / count), way.Length() / count, normal, from.GetHubDir()});
  };
  for (const auto& blade : blades) {
    for (const auto& slice : *blade) {
      if (slice->IsNonCutting()) continue;
      for (const auto& cut : *slice) {
        // The end is checked before the second iterator moves on, so that empty cuts do no harm.
        for (auto from = cut->begin(), to = from; from != cut->end() && ++to != cut->end(); from = to)
          add(**from, **to);
      }
    }
  }
  return contacts;
}

// So much stays a layer above the uppermost cut.
krBarrelRests::krBarrelRests(const krImpellerLayer& first, double tolerance)
    : tool_(*first.GetPointCreator()),
      blades_(*first.contactAndNormalFinder),
      flank_(*tool_.barrel),
      allowed_(2 * tolerance + first.layerHeight * first.layerHeight / (2 * flank_.profileRadius)) {}

// Steps pile up over several calls, but the last stops of one call aren't joined to the first of
// the next.
void krBarrelRests::AddStops(const std::vector<krToolStop>& stops) {
  const double longest = flank_.ballRadius / 2;
  for (size_t i = 1; i < stops.size(); ++i) {
    const krToolStop &from = stops[i - 1], &to = stops[i];
    const auto start = from.position->GetSphereCenter(), way = to.position->GetSphereCenter() - start;
    // No step is longer than half the ball's radius: with a radius of 4, a way of 5 is split into
    // three.
    const int steps = 1 + static_cast<int>(way.Length() / longest);
    const Point move = (to.tool.point - from.tool.point) / steps,
                turn = (to.tool.axis - from.tool.axis) / steps;
    for (int k = 0; k < steps; ++k) {
      // The centre is that of the step's middle, by which FindPlaces looks it up, while tip and
      // axis are those of its start.
      steps_.push_back({start + way * ((k + 0.5) / steps), from.tool.point + move * k,
                        from.tool.axis + turn * k, move, turn});
    }
  }
}

// On a step the mill comes nearer to a point and leaves it again, as a parabola does.
double krBarrelRests::GetLeastGap(const Step& step, const Point& point, double limit) const {
  const auto getGap = [&](double share) {
    return flank_.GetGap(step.tip + step.move * share, (step.axis + step.turn * share).Normalized(), point);
  };
  const double middle = getGap(0.5);
  // Too far off to matter: the result is above the limit, so the caller's minimum stays as it is.
  if (middle > limit + flank_.ballRadius / 2) return middle;
  const double start = getGap(0), end = getGap(1), bend = start + end - 2 * middle;
  // The lowest point of the parabola through the three gaps. For 3, 1 and 1 the bend is 2 and the
  // share 0.5 + 2 / 8 = 0.75. Without an upward bend one of the ends is lowest, and the share of 0
  // just repeats the start.
  const double share = bend > 0 ? std::clamp(0.5 + (start - end) / (4 * bend), 0.0, 1.0) : 0;
  // The gap is measured at that share rather than taken from the parabola, which is only an
  // estimate.
  return std::min({start, middle, end, getGap(share)});
}

double krBarrelRests::GetLength(const std::vector<Place>& places) {
  double length = 0;
  for (const Place& place : places) length += place.contact->length;
  return length;
}

std::vector<krBarrelRests::Place> krBarrelRests::FindPlaces() const {
  std::vector<cadcam::krNearestTree::Box> boxes;
  for (const Step& step : steps_) boxes.emplace_back(step.center, step.center);
  const cadcam::krNearestTree tree(boxes);
  // Farther up or down the flank than this, others leave as much.
  const double reach = 3 * flank_.ballRadius + std::sqrt(2 * flank_.profileRadius * flank_.ballRadius);
  std::vector<Place> places;
  // The depth starts at the ball's radius, which is also what places keep that no step comes near.
  // The pointers lead into the planned contacts, which mustn't change while the places are in use.
  for (const krBarrelContact& contact : planned_) places.push_back({flank_.ballRadius, &contact});
  misc::krParallelForEach({}, places, [&](Place& place, size_t) {
    const Point& point = place.contact->point;
    tree.Visit(point, reach * reach, [&](uint32_t number) {
      const Step& step = steps_[tree.GetOrder()[number]];
      place.depth = std::min(place.depth, GetLeastGap(step, point, place.depth));
      // Once a place is within what is allowed, its exact depth no longer matters, since it is
      // erased below.
      return place.depth <= allowed_ ? -1 : reach * reach;
    });
  });
  std::erase_if(places, [&](const Place& place) { return place.depth <= allowed_; });
  return places;
}

krBarrelRests::Rest krBarrelRests::Find() const {
  constexpr size_t kSamples = 150;
  constexpr double kThinner = 0.99;  // where nearly this one fits, something else is in its way
  const double width = 2 * flank_.ballRadius;
  std::vector<Place> places = FindPlaces();
  // Rests that are no longer in all than the mill is wide aren't reported.
  if (GetLength(places) <= width) return {};
  std::vector<Place> narrow;
  // Finding the width is done for a sample of at most 150 places: of 450, every fourth is taken.
  const size_t step = 1 + places.size() / kSamples;
  for (size_t i = 0; i < places.size(); i += step) narrow.push_back(places[i]);
  const krBarrelRoom room(tool_, blades_, allowed_);
  misc::krParallelForEach({}, narrow,
                          [&](Place& place, size_t) { place.fittingWidth = room.FindWidth(*place.contact); });
  std::erase_if(narrow, [&](const Place& place) {
    return place.fittingWidth <= 0 || place.fittingWidth > kThinner * width;
  });
  Rest rest;
  // Each sampled place stands for as many as the step, so their length is scaled up before it is
  // compared.
  if (GetLength(narrow) * static_cast<double>(step) > width) {
    places = narrow;
    // At nearly all of them.
    const auto place = places.begin() + std::ssize(places) / 50;
    // The fiftieth part with the smallest widths is passed over: of 100 places, the third smallest
    // width is taken. With fewer than 50 it is the smallest.
    std::ranges::nth_element(places, place, {}, &Place::fittingWidth);
    rest.fittingWidth = place->fittingWidth;
  }
  // The median, so that a few deep places don't decide. If narrow places were chosen above, depth
  // and place are theirs.
  const auto middle = places.begin() + std::ssize(places) / 2;
  std::ranges::nth_element(places, middle, {}, &Place::depth);
  rest.depth = middle->depth;
  rest.place = middle->contact->point;
  return rest;
}

}  // namespace RotConfSpace
