/*
 * Turns the cuts of a slicing into one surface spline with normals for each blade. PrepareBlades
 * cleans, links and aligns the cuts, and makes each a ParametricCut that can be evaluated at any
 * part of its length. ChooseUs then looks for one list of u that keeps the tolerance on all cuts
 * of a blade, since the grid needs the same u on each layer. BuildSpline samples positions and
 * normals on that grid. Blades share nothing once prepared, so their splines are built in
 * parallel.
 */
#include "meshtools/blades/convertcutstosplines.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/requiremeasurable.h"
#include "mathdef/krlinearspline.h"
#include "mathdef/krpointdistributor.h"
#include "meshtools/blades/cleancutresult.h"
#include "meshtools/blades/curvechords.h"
#include "meshtools/blades/fixcutnormals.h"
#include "meshtools/blades/removezigzags.h"
#include "misc/threads/krparallelfor.h"

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Spline = mathdef::krTBCSpline<Point>;
using CutType = krRotarySliceNoToolResult::CutType;

// A cut by the part of its length, from 0 to 1.
class ParametricCut {
 public:
  // Closed cuts don't repeat their first point, so lengths gets one entry more than points. A
  // square with sides of 1 gives 0, 1, 2, 3, 4, thus u of 0, 0.25, 0.5, 0.75, 1.
  ParametricCut(std::vector<CutPoint> points, bool isClosed) {
    std::vector<double> lengths{0};
    for (size_t i = 1; i < points.size(); ++i)
      lengths.push_back(lengths.back() + Distance(points[i - 1].position, points[i].position));
    if (isClosed)
      lengths.push_back(lengths.back() + Distance(points.back().position, points.front().position));
    length_ = lengths.back();
    // A cut whose points all coincide has no length to divide by.
    KR_ASSERT(length_ > 0);
    for (double& u : lengths) u /= length_;
    FixCutNormals(points, lengths);
    for (size_t i = 0; i < lengths.size(); ++i) {
      // The modulo brings the first point back at u = 1 of a closed cut.
      const CutPoint& point = points[i % points.size()];
      positions_.Insert(lengths[i], point.position);
      normals_.Insert(lengths[i], point.normal);
    }
  }

  double GetLength() const { return length_; }
  Point GetPosition(double u) const { return positions_.Evaluate(u); }
  // Between two unit normals the linear mean is shorter than 1: about 0.71 halfway between two at
  // right angles.
  Point GetNormal(double u) const { return normals_.Evaluate(u).Normalized(); }

 private:
  mathdef::krLinearSpline<double, Point> positions_, normals_;
  double length_;
};

// All cuts of a blade, from the first layer to the last.
struct Blade {
  std::vector<ParametricCut> cuts;
  std::vector<double> vs;
  bool isClosed;
};

// Takes a copy, as the layers are thinned out and their points moved away. The order matters:
// LinkCuts needs equally many cuts in each layer, and HomogenizeCuts needs its links.
std::vector<Blade> PrepareBlades(krCutLayers layers, double tolerance) {
  misc::krParallelForEach({}, layers, [&](auto& layer) {
    for (auto& cut : layer.Cuts) RemoveZigzags(cut.Points, cut.Type != CutType::Open);
  });
  RemoveCoveredCuts(layers, tolerance);
  KeepMedianLayers(layers);
  KeepWholeLayers(layers);
  SortCutsByAngle(layers);
  const std::vector<std::vector<size_t>> links = LinkCuts(layers);
  HomogenizeCuts(layers, links);
  std::vector<Blade> blades;
  for (const std::vector<size_t>& link : links) {
    Blade& blade = blades.emplace_back();
    // The first layer speaks for all, as HomogenizeCuts has made the cuts all open or all closed.
    blade.isClosed = layers.front().Cuts[link.front()].Type != CutType::Open;
    for (size_t i = 0; i < layers.size(); ++i) {
      blade.cuts.emplace_back(std::move(layers[i].Cuts[link[i]].Points), blade.isClosed);
      blade.vs.push_back(layers[i].OffsetBlendValue);
    }
  }
  return blades;
}

// The longest step at a value that keeps the tolerance on all cuts, but no longer than the usual one.
double GetStep(const Blade& blade, double previous, double u, double next, double longest, double tolerance) {
  for (const ParametricCut& cut : blade.cuts) {
    const double chord =
        GetLongestChord(cut.GetPosition(previous), cut.GetPosition(u), cut.GetPosition(next), tolerance);
    // From a length to a part of the cut: a chord of 2 on a cut of length 100 allows a step of
    // 0.02. The cut that bends most for its length decides.
    longest = std::min(longest, chord / cut.GetLength());
  }
  return longest;
}

struct Refinement {
  std::vector<double> us;
  double excess = 0;  // by how much some step was longer than its ends allow
};

Refinement RefineUs(const Blade& blade, const std::vector<double>& us, double longest, double tolerance) {
  const size_t last = us.size() - 1;
  std::vector<cadcam::krPointDistributor::Spacing> spacing(us.size());
  // Leaves out both ends, which lack a neighbour on one side. Each index writes its own entry
  // only, so the threads don't meet.
  misc::krParallelFor({}, 1, static_cast<int32_t>(last), [&](int32_t index) {
    const auto i = static_cast<size_t>(index);
    spacing[i] = {us[i], GetStep(blade, us[i - 1], us[i], us[i + 1], longest, tolerance)};
  });
  // On a closed cut 0 and 1 are the same place, so its neighbours are the last value but one and
  // the second. Open cuts take over the step of the nearest inner value.
  const double seam = blade.isClosed ? GetStep(blade, us[last - 1], 0, us[1], longest, tolerance) : 0;
  spacing[0] = {0, blade.isClosed ? seam : spacing[1].distance};
  spacing[last] = {1, blade.isClosed ? seam : spacing[last - 1].distance};
  double excess = 0;
  for (size_t i = 0; i < last; ++i)
    excess = std::max(excess, (us[i + 1] - us[i]) / std::min(spacing[i].distance, spacing[i + 1].distance));
  // The excess belongs to the values passed in, not to the new ones returned beside it.
  return {cadcam::krPointDistributor::DistributePointsScaled(0, 1, spacing), excess};
}

// As few values of u as serve all cuts.
std::vector<double> ChooseUs(const Blade& blade, const krSplineConversionOptions& options) {
  std::vector<double> us;
  for (size_t i = 0; i <= options.intervals; ++i)
    us.push_back(static_cast<double>(i) / static_cast<double>(options.intervals));
  constexpr int kMostRounds = 50;
  // The even step, 0.02 for 50 intervals, which stays the upper limit in all rounds.
  const double longest = us[1];
  for (int i = 0; i < kMostRounds; ++i) {
    Refinement refined = RefineUs(blade, us, longest, options.tolerance);
    // Settled once refining asks for no more values, the present ones are fewer than 1.5 times
    // what it asks for, and no step is 1.2 times too long or worse. With 60 present, 45 refined
    // ends the search and 30 goes on. The present values are kept then, as the excess was measured
    // on them.
    if (refined.us.size() <= us.size() && 2 * us.size() < 3 * refined.us.size() && refined.excess < 1.2)
      break;
    us = std::move(refined.us);
  }
  return us;
}

// All together: where the cuts of two layers lie askew, the grid's own derivatives tell a wrong side.
void TurnOutwards(const Spline& positions, Spline::Grid& normals) {
  // Runs through the normals by layers and then by u, in the order in which BuildSpline has filled
  // them.
  size_t turned = 0, i = 0;
  for (const double v : normals.vParams) {
    for (const double u : normals.uParams) {
      // The way along the cut crossed with the way to the next layer looks outwards, as the cuts
      // run counter-clockwise.
      const Point out = positions.Evaluate(u, v, 1, 0).Cross(positions.Evaluate(u, v, 0, 1));
      turned += out.Dot(normals.values[i++]) < 0;
    }
  }
  // The majority decides: 300 of 1000 against the grid change nothing, 600 turn all of them.
  if (2 * turned <= i) return;
  for (Point& normal : normals.values) normal = normal * -1;
}

misc::krAutoPointer<const krPlainSpline> BuildSpline(const Blade& blade,
                                                     const krSplineConversionOptions& options) {
  // The normals copy the grid while it has no values yet, so both share u, v and whether they
  // close.
  Spline::Grid positions{ChooseUs(blade, options), blade.vs, {}, blade.isClosed}, normals = positions;
  for (const ParametricCut& cut : blade.cuts) {
    for (const double u : positions.uParams) {
      positions.values.push_back(cut.GetPosition(u));
      normals.values.push_back(cut.GetNormal(u));
    }
  }
  // The surface has to exist before TurnOutwards, which needs its derivatives, and the normals
  // have to be turned before they become a spline.
  auto surface = misc::MakeAutoPointer<const Spline>(std::move(positions));
  if (blade.isClosed) TurnOutwards(*surface, normals);
  return misc::MakeAutoPointer<krPlainSpline>(surface, misc::MakeAutoPointer<Spline>(std::move(normals)));
}

}  // namespace

std::vector<misc::krAutoPointer<const krPlainSpline>> ConvertCutsToSplines(
    const krRotarySliceNoToolResult& cuts, const krSplineConversionOptions& options) {
  // With at least two intervals RefineUs has an inner value from which open ends can take their
  // step.
  KR_ASSERT(!cuts.Layers.empty() && !cuts.Layers.front().Cuts.empty() && options.intervals > 1);
  for (const auto& layer : cuts.Layers) {
    for (const auto& cut : layer.Cuts) {
      // The steps below read first and lowest points without asking whether there is one.
      if (cut.Points.empty()) throw misc::krException(3514, L"A cut has no points");
      for (const CutPoint& point : cut.Points) {
        cadcam::RequireMeasurable(point.position);
        // Not a place in space: the point only carries the three numbers through the same check.
        cadcam::RequireMeasurable(Point(point.u, point.v, layer.OffsetBlendValue));
      }
    }
  }
  const std::vector<Blade> blades = PrepareBlades(cuts.Layers, options.tolerance);
  // Sized beforehand, so that each thread fills its own entry and the order of the blades is kept.
  std::vector<misc::krAutoPointer<const krPlainSpline>> splines(blades.size());
  misc::krParallelForEach({}, blades,
                          [&](const auto& blade, size_t i) { splines[i] = BuildSpline(blade, options); });
  return splines;
}

}  // namespace meshtools
