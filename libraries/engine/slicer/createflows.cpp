#include "engine/slicer/createflows.h"

#include <algorithm>
#include <unordered_map>

#include "engine/slicer/findareas.h"
#include "engine/slicer/routechannels.h"

namespace RotConfSpace {

namespace {

using Passages = std::vector<krAreaPassage>;

// The areas stay as they are when they were found before.
Passages FindAreasOf(krRotaryConfigurationSpace& space) {
  Passages passages;
  misc::krAutoPointer<std::list<krArea>> areas(new std::list<krArea>);
  FindAreas(*space.rays, *areas, passages);
  if (!space.areas) space.areas = areas;
  if (!space.flows) space.flows = misc::krAutoPointer<std::list<krFlow>>(new std::list<krFlow>);
  return passages;
}

// The narrowest place of a flow; free rays are as wide as can be.
double GetBottleneck(const krFlow& flow) {
  double narrowest = 1e308;
  for (const auto& [t, selected] : flow.GetSelectedAreas()) {
    for (const krFreeInterval& interval : GetFreeIntervals(selected.GetArea())) {
      const double v = interval.GetV();
      const double share = selected.GetSplitValueRight(v) - selected.GetSplitValueLeft(v);
      narrowest = std::min(narrowest, share * interval.GetWidth());
    }
  }
  return narrowest;
}

// Where a blade is missing the channel is about twice as wide as the others. A full wheel keeps all of them.
void LeaveOutWidest(std::list<krFlow>& flows) {
  std::list<krFlow>::iterator widest = flows.end();
  double width = 0, nextWidth = 0;
  for (auto flow = flows.begin(); flow != flows.end(); ++flow) {
    if (!flow->IsRoughing()) continue;
    const double w = GetBottleneck(*flow);
    if (w > width) {
      nextWidth = width, width = w;
      widest = flow;
    } else {
      nextWidth = std::max(nextWidth, w);
    }
  }
  if (nextWidth > 0 && width > 1.5 * nextWidth) flows.erase(widest);
}

// Up to the first long area, and from the last one on.
void RemoveShortEnds(double shortest, std::map<double, krSelectedArea>& areas) {
  const auto isShort = [=](const auto& entry) { return entry.second.GetArea().IsShort(shortest); };
  const auto isLong = [&](const auto& entry) {
    return !entry.second.GetArea().IsCompleteRay() && !isShort(entry);
  };
  const auto first = std::find_if(areas.begin(), areas.end(), isLong);
  if (first == areas.end()) return;
  const double start = first->first, end = std::find_if(areas.rbegin(), areas.rend(), isLong)->first;
  std::erase_if(
      areas, [&](const auto& entry) { return isShort(entry) && (entry.first < start || entry.first > end); });
}

}  // namespace

void CreateInterpolationFlows(krRotaryConfigurationSpace& space, bool splitsAtFraction, bool leavesOutWidest,
                              double toolRadius) {
  const double shortest = 0.1 * toolRadius;
  const Passages passages = FindAreasOf(space);
  std::vector<const krArea*> areas;
  for (const krArea& area : *space.areas) areas.push_back(&area);

  std::list<krFlow> flows;
  const auto routes = RouteChannels(areas, passages, toolRadius);
  const auto borders = SplitSharedAreas(areas, routes, splitsAtFraction);
  std::vector<char> isPassed(areas.size());
  for (size_t r = 0; r < routes.size(); ++r) {
    krFlow& flow = flows.emplace_back(krFlow::Kind::Roughing);
    for (const krRouteStop& stop : routes[r]) {
      isPassed[stop.area] = true;
      krSelectedArea selected(*areas[stop.area]);
      const auto& areaBorders = borders[stop.area];
      const int count = static_cast<int>(areaBorders.size()) + 1;
      selected.SetSplit(stop.index, count,
                        stop.index > 0 ? areaBorders[stop.index - 1] : krSelectedArea::Border(),
                        stop.index + 1 < count ? areaBorders[stop.index] : krSelectedArea::Border());
      flow.GetSelectedAreas().emplace(selected.GetArea().GetStartT(), selected);
    }
    RemoveShortEnds(shortest, flow.GetSelectedAreas());
  }
  if (leavesOutWidest) LeaveOutWidest(flows);
  for (size_t a = 0; a < areas.size(); ++a) {
    if (isPassed[a] || areas[a]->IsShort(shortest)) continue;
    krFlow& flow = flows.emplace_back(krFlow::Kind::Roughing);
    flow.GetSelectedAreas().emplace(areas[a]->GetStartT(), krSelectedArea(*areas[a]));
  }
  space.flows->splice(space.flows->end(), flows);
}

void CreateSliceFlows(krRotaryConfigurationSpace& space) {
  FindAreasOf(space);
  // Areas by the ends of the wall's pieces that they bound.
  std::unordered_map<const krPosition*, const krArea*> areaAt;
  for (const krArea& area : *space.areas) {
    if (area.IsCompleteRay()) continue;
    areaAt[area.left] = areaAt[area.right] = &area;
  }

  std::unordered_map<const krPosition*, krFlow*> flowAt;  // by both ends of the wall
  std::vector<std::pair<krFlow*, const krPosition*>> links;
  for (const krRay& ray : *space.rays) {
    for (const krPosition& lowest : ray.GetPositions()) {
      if (lowest.below) continue;
      const bool isLeft = !lowest.opens;
      krFlow& flow =
          space.flows->emplace_back(isLeft ? krFlow::Kind::FinishingLeft : krFlow::Kind::FinishingRight);
      const krPosition* highest = &lowest;
      for (const krPosition* p = &lowest; p; p = p->above) {
        if (const auto area = areaAt.find(p); area != areaAt.end())
          flow.GetSelectedAreas().emplace(p->GetV(), krSelectedArea(*area->second));
        highest = p;
      }
      flowAt[&lowest] = flowAt[highest] = &flow;
      links.emplace_back(&flow, isLeft ? highest : &lowest);
    }
  }
  for (const auto& [flow, end] : links) {
    const krRay& outermost = flow->IsFinishingLeft() ? space.rays->back() : space.rays->front();
    if (end->ray == &outermost) continue;
    const krFlow* next = flowAt[&end->GetPrevious()];
    flow->IsFinishingLeft() ? flow->SetFinishingLinkUp(next) : flow->SetFinishingLinkDown(next);
  }
}

}  // namespace RotConfSpace
