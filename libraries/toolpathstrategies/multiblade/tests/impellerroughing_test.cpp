// Whole jobs that clear the channels of an impeller.
#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "mathdef/tests/takeplace.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "toolpathstrategies/multiblade/tests/impellerjob.h"

namespace {

using namespace impellerjob;

using Cuts = krImpellerCutParams;

// Tests compare whole sentences, after TakePlaces has removed the coordinates. Whoever rewords a
// warning in the job has to reword it here as well.
const std::wstring kChannelsStayUncut =
    L"Some places of the channels stay uncut: the tool has no room, is too short, or finds no free direction "
    L"within the job's limits.";
// This one tells that the body does run into stock on the path that was made. The next one tells
// that cuts were left out so that it doesn't. Tests that expect one of them may also demand that
// the other is missing.
const std::wstring kBodyRunsIntoStock =
    L"The tool's shank or holder runs into stock that the cuts before have left standing: the tool has to be "
    L"longer, or that stock has to be cut first.";

const std::wstring kStockStopsBody =
    L"Some places stay uncut: the tool's shank or holder would run into stock that the cuts before have left "
    L"standing.";

// Takes the places off all warnings.
std::vector<Point> TakePlaces(std::vector<std::wstring>& texts) {
  // The texts are changed in place, and what remains can be compared with the constants above. So
  // this has to be called before such a comparison, even if nobody needs the places. A warning
  // that names no place fails the test by the count below.
  std::vector<Point> places;
  for (std::wstring& text : texts) {
    if (const auto place = measures::test::TakePlace(text)) places.push_back(*place);
  }
  EXPECT_EQ(places.size(), texts.size());
  return places;
}

// Between hub and tips, where no flutes come.
void ExpectUncut(const Point& place, const cadcam::krToolPath& path, const cutcheck::Mill& mill = kMill) {
  // A place may lie on the hub itself, and rounding may put it a little below.
  EXPECT_GT(Wheel::GetWayFromHub(place).first, -0.01);
  EXPECT_FALSE(Wheel::IsAboveTips(place));
  const double radius = mill.diameter / 2;
  // The flutes are taken as a line along the axis, from the ball's centre to their upper end, with
  // the mill's radius round it. The place stays uncut if that line comes no nearer than the
  // radius, less 2 percent for rounding and for the steps between samples. Without any cut the
  // distance stays huge, and the place counts as uncut.
  double nearest = 1e308;
  const auto positions = cutcheck::GetPositions(path);
  for (size_t i = 1; i < positions.size(); ++i) {
    const auto &from = positions[i - 1], &to = positions[i];
    // A move counts as a cut only if both of its ends do, so the way down to a cut's start is left
    // out.
    if (from.isLink || to.isLink) continue;
    // Samples are at most 0.3 apart: a move of 1 gets 1 + 3 = 4 steps of 0.25.
    const int steps = 1 + static_cast<int>(cadcam::Distance(from.tip, to.tip) / 0.3);
    for (int k = 1; k <= steps; ++k) {
      const Point way = place - from.tip - (to.tip - from.tip) * k / steps;
      // Between two unit vectors the mean is shorter than 1, which would shorten the flutes, too.
      const Point axis = (from.axis + (to.axis - from.axis) * k / steps).Normalized();
      // Clamping keeps to the part of the axis between ball centre and end of the flutes. Below
      // the centre the distance to the centre counts, which gives the round tip.
      nearest =
          std::min(nearest, (way - axis * std::clamp(way.Dot(axis), radius, mill.fluteLength)).Length());
    }
  }
  EXPECT_GT(nearest, 0.98 * radius);
}

// Starts from two layers with a stepover of 3, cut there and back. Tests change what they need
// afterwards, and have to switch the layer limit off before a layer distance alone decides how
// many there are.
struct RoughingJob : Job {
  explicit RoughingJob(const Wheel& generated = {}) : Job(generated) {
    GetMachParam().SetResearchProjectSettings(L"");
    krImpellerParams& impeller = GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpRoughing);
    // The number of layers below is meant together with this flag. Tests that want the whole depth
    // clear it.
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(2);
    Cuts& cuts = impeller.GetCutParams();
    cuts.SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsMaximalStepover);
    cuts.SetStepover(3);
    cuts.SetCutDirection(Cuts::CutDirection::CdZigZagStartFromLeadEdge);
  }

  // One layer and a wider stepover keep jobs short where the depth doesn't matter. It relies on
  // the limit that the constructor has switched on, and it overwrites the stepover, so a test that
  // wants its own has to set it later.
  void ClearOneLayer(krImpellerPatternParams::RoughingType type) {
    krImpellerParams& impeller = GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetRoughingType(type);
    impeller.GetMachLayerDefParams().SetNoLayers(1);
    impeller.GetCutParams().SetStepover(5);
  }
};

// The ways of the ball's centre on cuts.
std::vector<std::pair<Point, Point>> GetBallWays(const cadcam::krToolPath& path,
                                                 double radius = kBallRadius) {
  // Each pair is one straight piece. The centre lies one radius up the axis from the tip, so for a
  // tool that turns the ways differ from those of the tip.
  std::vector<std::pair<Point, Point>> ways;
  const auto positions = cutcheck::GetPositions(path);
  for (size_t i = 1; i < positions.size(); ++i) {
    // Only the end of a move decides. The first piece of a cut thus starts where the link before
    // it has ended.
    if (positions[i].isLink) continue;
    ways.emplace_back(positions[i - 1].tip + positions[i - 1].axis * radius,
                      positions[i].tip + positions[i].axis * radius);
  }
  return ways;
}

// Places between the heights above the hub where the ball fits, but that no way passes as close as its
// radius.
template <class GetDistance>
int CountMissedPlaces(const std::vector<std::pair<Point, Point>>& ways, const GetDistance& distance,
                      double low, double high) {
  // Six rows along the hub, from 4 to 84 degrees, are sampled at heights 1 apart; equal limits
  // give a single height. A path without cuts misses every place where the ball fits, so an empty
  // path can't pass for a complete one.
  int missed = 0;
  for (double degrees = 4; degrees <= 84; degrees += 16) {
    const auto hub = Wheel::GetHub(degrees), before = Wheel::GetHub(degrees - 0.01);
    // The tangent turned by a right angle leads away from the hub, as the height is measured
    // square to it.
    const auto along = (hub - before).Normalized();
    for (double height = low; height <= high; ++height) {
      const double r = hub.x + along.y * height, z = hub.y - along.x * height;
      // An arc of 2 at radius r spans 2 / r radians, so samples lie equally close at rim and
      // inlet.
      for (double angle = 0; angle < 2 * std::numbers::pi; angle += 2 / r) {
        const Point place(r * std::cos(angle), r * std::sin(angle), z);
        // Here the ball's centre would be too near to the part: no path may take it there, so this
        // isn't missed.
        if (distance(place) < kBallRadius) continue;
        missed += std::none_of(ways.begin(), ways.end(), [&](const auto& way) {
          const Point line = way.second - way.first;
          const double t =
              std::clamp((place - way.first).Dot(line) / std::max(line.SquaredLength(), 1e-12), 0.0, 1.0);
          // If the centre passes nearer than the radius, the place has been inside the ball, and
          // its material is gone.
          return (way.first + line * t - place).Length() < kBallRadius;
        });
      }
    }
  }
  return missed;
}

// Points round the wheel's axis, so far from each other.
void AddRing(double radius, double height, double apart, std::vector<Point>& points) {
  // At radius 10 and 2 apart the step is 0.2 radians, which gives 32 points, the last gap being
  // shorter. A radius of 0 gives one point, as the step is infinite. It must not be negative, or
  // the angle would run backwards without end.
  for (double angle = 0; angle < 2 * std::numbers::pi; angle += apart / radius)
    points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), height);
}

// What stands between hub and tips, and so far above these.
std::vector<Point> SampleStock(double above = 0, double apart = 2) {
  // Points stand on lines from hub to tip, at 0.05, 0.15 and so on of their length. If such a line
  // is 20 long, an allowance of 5 above the tips leads on to 1.25. The rings run all round, also
  // through the blades, so some points remain after any good path. That is why callers look at
  // depths rather than at what is left.
  std::vector<Point> stock;
  for (double degrees = 2; degrees < 85.5; degrees += 3) {
    const auto hub = Wheel::GetHub(degrees), way = Wheel::GetTip(degrees) - hub;
    for (double height = 0.05; height < 1 + above / way.Length(); height += 0.1) {
      const auto p = hub + way * height;
      AddRing(p.x, p.y, apart, stock);
    }
  }
  return stock;
}

// Takes out what the cuts take. Returns how deep rapid moves go into what still stands, and how deep shank
// and holder are in it on any move. The flutes take stock up to some height above the tip.
std::pair<double, double> CutStock(const cadcam::krToolPath& path, const cutcheck::Mill& mill,
                                   std::vector<Point>& stock, double* highestTaken = nullptr) {
  // Plays the path in small steps against a cloud of points. Cutting moves take points away, so
  // the order of the moves matters: a holder is only blamed for what no earlier cut has taken. The
  // cloud is the caller's own, and a second path can go on with what the first one has left. Both
  // depths start at 0 and stay there if nothing is met.
  double deepest = 0, deepestBody = 0;
  const auto move = [&](const Point& tip, const Point& axis, bool isRapid) {
    std::erase_if(stock, [&](const Point& p) {
      const Point way = p - tip;
      const double height = way.Dot(axis);
      const double aside = (way - axis * height).Length();
      // Two cylinders stand for the body: the shank, as thick as the flutes, from their end on,
      // and the holder from the shank's end on. Neither has an upper end here. A point is as deep
      // as the nearer of its wall and its lower face. This comes before the flutes take anything,
      // and counts on rapid moves and cuts alike.
      for (const auto& [from, radius] : {std::pair(mill.fluteLength, mill.diameter / 2),
                                         std::pair(mill.shankLength, mill.holderDiameter / 2)})
        deepestBody = std::max(deepestBody, std::min(radius - aside, height - from));
      if (height < 0 || height > mill.fluteLength) return false;
      // Up to the radius the distance to the ball's centre counts, above it the distance to the
      // axis. With radius 5, a point at height 1 and 2 aside is 5 - hypot(2, 4) = 0.53 deep.
      const double depth = mill.diameter / 2 - (way - axis * std::max(height, mill.diameter / 2)).Length();
      if (isRapid) deepest = std::max(deepest, depth);
      // Rapid moves remove nothing, so a second one through the same stock is measured again.
      const bool isTaken = !isRapid && depth > 0;
      if (isTaken && highestTaken) *highestTaken = std::max(*highestTaken, height);
      return isTaken;
    });
  };
  // It is kept across sections, slices and passes, so the ways between these are followed as well.
  const cadcam::krCNCMove* last = nullptr;
  for (const auto& pass : path.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        for (const auto& next : *section) {
          // The first move has nothing before it. It starts at its own end and is looked at in one
          // step.
          const Point to = next->GetPosition(), from = last ? last->GetPosition() : to;
          const Point axis(next->GetToolOrientation()),
              before = last ? Point(last->GetToolOrientation()) : axis;
          // Steps are at most 0.7 long: a way of 2 gives 1 + 2 = 3 steps. A turn on the spot gets
          // a single one.
          const int steps = 1 + static_cast<int>((to - from).Length() / 0.7);
          for (int k = 1; k <= steps; ++k) {
            const double share = static_cast<double>(k) / steps;
            move(from + (to - from) * share, (before + (axis - before) * share).Normalized(),
                 next->GetMoveBoolean());
          }
          last = &*next;
        }
      }
    }
  }
  return {deepest, deepestBody};
}
std::pair<double, double> MeasureMovesInStock(const cadcam::krToolPath& path,
                                              const cutcheck::Mill& mill = kMill, double above = 0) {
  // Each call starts from a full blank, so a job that follows another one is measured as if
  // nothing had been cut before.
  std::vector<Point> stock = SampleStock(above);
  return CutStock(path, mill, stock);
}

// One cut a layer leaves much beside it, also in front of the splitters, and a tool that leads comes down
// aslant through that.
TEST(ImpellerRoughing, FeedsThroughWhatStandsBetweenCuts) {
  RoughingJob job;
  krMeshArray blades;
  for (int blade = 0; blade < 4; ++blade) {
    // Every other blade is a splitter that ends at 45 degrees. The twist grows with the length, to
    // 0.54 and 1.026, so all blades wind at the same rate along the hub.
    const double to = blade % 2 ? 45 : 85.5;
    blades.AddMesh(*Wheel{.bladeCount = 4, .twist = 0.012 * to, .to = to}.MakeBlade(blade));
  }
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(blades);
  job.SetImpellerGeos(geometry);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  // With the limit off, the distance of 8 alone sets the number of layers.
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(8);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  impeller.GetTiltParams().SetLeadAngle(25);
  krShapeDepot::krCollisionsReport report;
  // Only rapid moves count here. Feeding through what stands between the cuts is allowed.
  EXPECT_LT(MeasureMovesInStock(job.CalcToolPath(report)).first, 0.1 * kBallRadius);
}

// Where a tool leans over a wide channel, its holder reaches the far end, which stands as high as before.
// Below a blade that leans over the hub, the shank lies down beside the cut.
TEST(ImpellerRoughing, ToolsKeepOutOfStandingStock) {
  // The first mill has a holder 45 wide that begins 33 above the tip. The second one's holder is
  // far up at 60, so there it is the shank that has to keep clear.
  const struct {
    Wheel wheel;
    double layerDistance, fluteLength, shankLength, holderDiameter;
  } cases[] = {{{.bladeCount = 1, .twist = -0.8}, 12, 20, 33, 45},
               {{.bladeCount = 1, .lean = 0.2}, 9, 18.5, 60, 30}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.layerDistance);
    RoughingJob job(c.wheel);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
    impeller.GetCutParams().SetStepover(5);
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(c.layerDistance);
    job.GetMachParam().SetCutTolerance(0.05);
    // The same mill has to go into the job and into the measurement, or the depths would belong to
    // another tool.
    cutcheck::Mill mill = kMill;
    mill.fluteLength = c.fluteLength;
    mill.shankLength = c.shankLength;
    mill.holderDiameter = c.holderDiameter;
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
    krShapeDepot::krCollisionsReport report;
    EXPECT_LT(MeasureMovesInStock(job.CalcToolPath(report), mill).second, 0.1);
  }
}

// A casting stands 12 above the blades' tips, and the flutes are 8 long. The tool also comes and goes above
// it.
TEST(ImpellerRoughing, ToolsKeepOutOfCastingsAboveTheBlades) {
  // The skin lies 6 beyond the tips along the lines from hub to tip, and the stock below is
  // sampled up to 5, so all samples lie inside the casting. Flutes of 8 reach through the 6 above
  // the tips, but not down to the hub as well.
  constexpr double kAbove = 6;
  RoughingJob job(Wheel{.bladeCount = 3});
  cadcam::kr2dPolyLine<double> profile;  // along the axis, and away from it
  // The profile begins at the rim's radius below the wheel, so the casting is closed round its
  // outer edge.
  profile.AddPoint({-1, Wheel::GetTip(0).x});
  for (double degrees = 0; degrees <= 90; degrees += 3) {
    const auto tip = Wheel::GetTip(degrees);
    const auto top = tip + (tip - Wheel::GetHub(degrees)).Normalized() * kAbove;
    profile.AddPoint({top.y, top.x});
  }
  krMeshArray casting;
  casting.AddMesh(*meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, kMetric));
  job.SetStockDefinition(casting);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  cutcheck::Mill mill = kMill;
  mill.fluteLength = 8;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  const os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  // An empty path would meet no stock at all.
  EXPECT_GT(path.GetPassesCount(), 0);
  const auto [rapid, body] = MeasureMovesInStock(path, mill, kAbove - 1);
  EXPECT_LT(rapid, 0.1 * kBallRadius);
  EXPECT_LT(body, 0.2 * kBallRadius);
}

// A bar stands far above the blades' tips, and beside their edges. Whoever extends the cuts as the warning
// says is rid of it. Blanks that were turned to the tips' profile have nothing there.
TEST(ImpellerRoughing, MillsBarsDownToTheBladesTips) {
  constexpr double kOut = 3, kAbove = 20, kLayer = 2.5;
  const double widest = Wheel::GetHub(0).x + kOut, highest = Wheel::GetHub(90).y + kAbove;
  // Height and radius.
  const cadcam::kr2dPolyLine<double> bar({{-1, 0}, {-1, widest}, {highest, widest}, {highest, 0}});
  cadcam::kr2dPolyLine<double> turned;
  turned.AddPoint({-1, Wheel::GetTip(0).x});
  cadcam::kr2dPolyLine<double> casting = turned;
  for (double degrees = 0; degrees <= 90; degrees += 3) {
    const auto tip = Wheel::GetTip(degrees);
    // One layer and 2 more, which makes 4.5 above the tips: castings of that thickness must not
    // give a warning either.
    const auto skin = tip + (tip - Wheel::GetHub(degrees)).Normalized() * (kLayer + 2);
    turned.AddPoint({tip.y, tip.x});
    casting.AddPoint({skin.y, skin.x});
  }
  // The tips lie on a quarter of an ellipse, which opens towards the bar's edge.
  std::vector<Point> aboveTips;
  for (double r = 50; r < 100; r += 3) {
    for (double z = 2; z < 60; z += 3) {
      // The tips' ellipse has its centre at radius 100 and height 60, and half axes of 45 and 52.
      // Both are shortened by one layer, as that much may stay. Radius 80 at height 20 gives
      // hypot(0.47, 0.81) = 0.94 and has to go. Radius 74 gives 1.01 and is left out.
      if (std::hypot((100 - r) / (45 - kLayer), (60 - z) / (52 - kLayer)) > 1) continue;
      for (double angle = 0; angle < 2 * std::numbers::pi; angle += 0.2)
        aboveTips.emplace_back(r * std::cos(angle), r * std::sin(angle), z);
    }
  }

  using Mode = Cuts::CutsPerSectionMode;
  // Each call of cut fills this anew, and readLength looks at what the latest one has left. So
  // both lengths have to be read before the next call.
  std::vector<std::wstring> texts;
  const auto cut = [&](const cadcam::kr2dPolyLine<double>& profile, double beyondLeadingEdge,
                       double beyondTrailingEdge, Mode mode = Mode::CpsMaximalStepover) {
    RoughingJob job(Wheel{.bladeCount = 2, .twist = 0.5});
    krMeshArray blank;
    blank.AddMesh(*meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, kMetric));
    job.SetStockDefinition(blank);
    job.GetMachParam().SetCutTolerance(0.05);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
    impeller.GetMachLayerDefParams().SetNoLayers(1);
    // Set although there is one layer: what stands above the tips is milled in layers of this
    // thickness, too.
    impeller.GetMachLayerDefParams().SetDistBetwLayers(kLayer);
    impeller.GetCutParams().SetCutsPerSectionMode(mode);
    impeller.GetCutParams().SetStepover(5);
    impeller.GetTrimAndExtendParams().SetLeadTangentialExtensionLen(beyondLeadingEdge);
    impeller.GetTrimAndExtendParams().SetTrailTangentialExtensionLen(beyondTrailingEdge);
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    // By value, as the job ends with this call and the caller goes on with the path.
    const cadcam::krToolPath path = job.CalcToolPath(report);
    texts = warnings.texts;
    return path;
  };
  // In these blanks no bar stands beyond the edges, so no extension may be asked for.
  for (const auto& profile : {turned, casting}) {
    cut(profile, 0, 0);
    EXPECT_EQ(texts, std::vector<std::wstring>());
  }
  const auto readLength = [&](const wchar_t* name) {
    // The length stands before the parameter's name, after the nearest "by ": a text that ends in
    // "by 21.5 (LeadTangentialExtensionLen)" gives 21.5. Without a warning, or without that name
    // in it, the result is 0, which is also what a second run has to show.
    const size_t end = texts.empty() ? std::wstring::npos : texts.back().find(name);
    return end == std::wstring::npos ? 0
                                     : std::stod(texts.back().substr(texts.back().rfind(L"by ", end) + 3));
  };
  // First without extensions, then with the lengths that the warning has named: following its
  // advice has to be enough.
  for (const Mode mode : {Mode::CpsFixedCount, Mode::CpsMaximalStepover}) {
    cut(bar, 0, 0, mode);
    const double beyondLeadingEdge = readLength(L"(LeadTangentialExtensionLen)");
    const double beyondTrailingEdge = readLength(L"(TrailTangentialExtensionLen)");
    // Jobs with a stepover go down to the inlet first.
    EXPECT_GE(beyondLeadingEdge, mode == Mode::CpsFixedCount ? kAbove : 0);
    const cadcam::krToolPath path = cut(bar, beyondLeadingEdge, beyondTrailingEdge, mode);
    // A single cut leaves much, however long it is. No longer one would help.
    EXPECT_EQ(readLength(L"(LeadTangentialExtensionLen)"), 0);
    if (mode == Mode::CpsFixedCount) continue;
    EXPECT_EQ(texts, std::vector<std::wstring>());
    double highestTaken = 0;
    // The points above the tips serve as stock here. All have to go, and none may be taken higher
    // up the flutes than 1.6 * 2.5 = 4, so the bar isn't cut in one go.
    CutStock(path, kMill, aboveTips, &highestTaken);
    EXPECT_EQ(aboveTips.size(), 0);
    EXPECT_LT(highestTaken, 1.6 * kLayer);  // with the ridges between rounds
  }
}

// Cuts in channels leave what stands on the blades, no later job takes it, and its holder passes closely
// above.
TEST(ImpellerRoughing, MillsBarsDownThatAreLittleWiderThanTheWheel) {
  // The first bar stands two layers beyond the tips, the second one less than a whole layer.
  const struct {
    double out, layer;
  } cases[] = {{5, 2.5}, {4, 6}};
  for (const auto& [out, layer] : cases) {
    SCOPED_TRACE(layer);
    // The flag is shared by all wheels. It has to be set while the profile is read and the job
    // makes its geometry, and is cleared at once so that other tests get the usual wheel.
    Wheel::isAxial = true;
    const double tips = Wheel::GetTip(0).x, widest = tips + out, top = Wheel::GetTip(90).y;
    RoughingJob job(Wheel{.bladeCount = 2, .twist = 0.5});
    Wheel::isAxial = false;
    krMeshArray bar;
    bar.AddMesh(*meshtools::RevolveProfileAroundAxis({{0, 0}, {0, widest}, {top, widest}, {top, 0}},
                                                     {0, 0, 1}, {}, 0.01, kMetric));
    job.SetStockDefinition(bar);
    job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtFlowline);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(layer);
    // With rounds 0.8 diameters apart, the ridge between them is highest 0.4 diameters from each.
    // A ball of radius 5 has halfWay = 4, and leaves 5 - sqrt(25 - 16) = 2.
    const double halfWay = 0.4 * kMill.diameter;  // between rounds, which leave ridges
    const double ridge = kBallRadius - std::sqrt(kBallRadius * kBallRadius - halfWay * halfWay);
    std::vector<Point> stock;
    // What lies lower may stay: a tenth of a layer, the ridge, and 0.1 for rounding.
    for (double r = tips + 0.1 * layer + ridge + 0.1; r < widest; r += 0.5) {
      // Both faces are left out by 3, where the bar ends with the wheel.
      for (double z = 3; z < top - 3; z += 2) AddRing(r, z, 2, stock);
    }
    krShapeDepot::krCollisionsReport report;
    CutStock(job.CalcToolPath(report), kMill, stock);
    // The blades must not shelter anything: the points stand all round, also right above them.
    EXPECT_EQ(stock.size(), 0);
  }
}

// In front of the inlet a bar stands in the way of all tools that come and go there. An arbor may hold what
// is left of it within the hub.
TEST(ImpellerRoughing, LaterToolsMeetNothingOfTheBar) {
  constexpr double kOut = 2, kAbove = 12;
  const double widest = Wheel::GetHub(0).x + kOut, inlet = Wheel::GetHub(90).y, top = inlet + kAbove;
  krMeshArray bar;
  bar.AddMesh(*meshtools::RevolveProfileAroundAxis({{-1, 0}, {-1, widest}, {top, widest}, {top, 0}},
                                                   {0, 0, 1}, {}, 0.01, kMetric));
  // Only what stands in front of the inlet is sampled, from near the axis out to the bar's skin.
  std::vector<Point> stock;
  for (double r = 1; r < widest; r += 3) {
    for (double z = inlet + 1; z < top; z += 2) AddRing(r, z, 3, stock);
  }
  const Wheel wheel{.bladeCount = 2, .twist = 0.5};
  RoughingJob roughing(wheel);
  roughing.ClearOneLayer(krImpellerPatternParams::RoughingType::RtFlowline);
  Job finishing(wheel);
  // Both jobs cut the same cloud, one after the other. The finishing tools meet what roughing has
  // really left, so the order must not change. The cast gives both pointers one type, which the
  // list needs.
  for (Job* job : {static_cast<Job*>(&roughing), &finishing}) {
    job->SetStockDefinition(bar);
    krImpellerParams& impeller = job->GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
    krShapeDepot::krCollisionsReport report;
    const auto [rapid, body] = CutStock(job->CalcToolPath(report), kMill, stock);
    EXPECT_LT(rapid, 0.1 * kBallRadius);
    EXPECT_LT(body, 0.1 * kBallRadius);
  }
  const auto getRadius = [](const Point& p) { return std::hypot(p.x, p.y); };
  // The maximum of an empty range is undefined, so the test has to stop here if nothing is left.
  ASSERT_FALSE(stock.empty());
  EXPECT_LE(std::ranges::max(stock, {}, getRadius).x, Wheel::GetHub(90).x);
}

// Eight straight ones through these corners: foot and tip of one edge, then those of the other one.
Mesh MakeStraightBlades(const std::array<Wheel::PlanePoint, 4>& corners) {
  // A corner's number is made of three bits: 1 picks the edge, 2 the side, 4 foot or tip. Corner 5
  // is 4 + 1, which reads corners[2 + 1], the other edge's tip.
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (int blade = 0; blade < 8; ++blade) {
    const auto get = [&](int corner) {
      const Wheel::PlanePoint& place = corners[2 * (corner & 1) + (corner & 4) / 4];
      // The sides lie 0.5 to the left and right of a plane through the axis, so blades are 1 thick
      // at any radius and don't wedge outwards.
      const double angle = blade * mathdef::kPi / 4, aside = corner & 2 ? 0.5 : -0.5;
      return Point(place.x * std::cos(angle) - aside * std::sin(angle),
                   place.x * std::sin(angle) + aside * std::cos(angle), place.y);
    };
    // Both flanks, both edges and the tips. The face at the foot is left open, so callers let the
    // feet end inside the hub.
    for (const auto& [a, b, c, d] :
         {std::array{0, 1, 5, 4}, {1, 3, 7, 5}, {3, 2, 6, 7}, {2, 0, 4, 6}, {4, 5, 7, 6}}) {
      // Each face is cut along the diagonal from a to c, with the same sense of rotation for both
      // triangles.
      triangles.AddTriangle(get(a), get(b), get(c));
      triangles.AddTriangle(get(a), get(c), get(d));
    }
  }
  Mesh blades(kMetric);
  blades.Assign(triangles);
  return blades;
}

// Their tips lead from one radius and height to another. The hub is flat, or rises to this height at their
// inner ends.
Mesh MakeFanBlades(const Wheel::PlanePoint& inner, const Wheel::PlanePoint& outer, double rise = 0) {
  // Feet lie 0.5 below the hub at both ends, so that no gap opens between blade and hub.
  return MakeStraightBlades({{{inner.x, rise - 0.5}, inner, {outer.x, -0.5}, outer}});
}

// Between the blades of a fan and its axis no channel leads. A pillar of the bar would stay there, and a
// needle above it where the hub has no bore.
TEST(ImpellerRoughing, LeavesNothingOfABarInTheMiddleOfAFan) {
  // The blades begin at radius 10 and are 5 high, but the bar goes on to 27 above them. What
  // stands within radius 10 is the pillar that this is about.
  constexpr double kRim = 29, kHeight = 5, kInner = 10, kTop = kHeight + 27, kLayer = 2.5;
  constexpr cutcheck::Mill kBall{.diameter = 5,
                                 .fluteLength = 12.5,
                                 .cornerRadius = 2.5,
                                 .shankLength = 15,
                                 .holderLength = 55,
                                 .holderDiameter = 20};
  // The ball's radius of 2.5 also sets the limits of the places that are searched below.
  constexpr double kRadius = kBall.diameter / 2;
  krMeshArray blades, bar;
  blades.AddMesh(MakeFanBlades({kInner, kHeight}, {kRim - 1, kHeight}));
  bar.AddMesh(
      *meshtools::RevolveProfileAroundAxis({{-3, kRim + 2}, {kTop, kRim + 2}}, {0, 0, 1}, {}, 0.01, kMetric));

  using PlanePoint = Wheel::PlanePoint;
  // Each list goes on from the flat face at height 0 and radius 29. The boss, for one, starts at
  // radius 5, narrows to 4 within a height of 1, and goes up to 8. The flat hub has nothing to
  // add.
  const struct {
    const char* name;
    std::vector<PlanePoint> end;  // of the hub, in height and radius
  } cases[] = {{"flat", {}},
               {"wide boss", {{0, 8}, {0.1, 7.5}, {0.3, 7.3}, {0.5, 7.1}, {1, 7}, {4, 7}}},
               {"boss", {{0, 5}, {0.1, 4.5}, {0.3, 4.3}, {0.5, 4.1}, {1, 4}, {8, 4}}},
               {"neck", {{0, 3}, {13, 3}}},
               {"cone with a flat face", {{0, 10}, {4, 5}}},
               {"ring", {{0, 7.2}, {1, 7.2}, {1, 6}, {0, 6}}},
               {"recess", {{0, 7}, {-2, 7}}},
               {"centre hole", {{0, 2}, {-2.5, 0.5}}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    cadcam::kr2dPolyLine<double> profile{{-3, kRim}, {0, kRim}};
    for (const PlanePoint& p : c.end) profile.AddPoint(p);
    // The profile ends on the axis at the height it has reached, so no hub here has a bore.
    profile.AddPoint({profile.GetPoints().back().x, 0});
    krMeshArray hub;
    hub.AddMesh(*meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.001, kMetric));
    RoughingJob job(Wheel{.bladeCount = 1});
    // A new geometry, not the job's own: blades and hub of the generated wheel must not stay.
    krImpellerGeos geometry;
    geometry.SetBladeSurfaces(blades);
    geometry.SetHubSurfaces(hub);
    job.SetImpellerGeos(geometry);
    job.SetStockDefinition(bar);
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(kBall)));
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(kLayer);
    impeller.GetCutParams().SetStepover(2.5);

    // Between the blades, what an upright ball can take.
    std::vector<PlanePoint> surface;  // radius and height
    for (size_t i = 1; i < profile.GetPoints().size(); ++i) {
      const PlanePoint &from = profile.GetPoints()[i - 1], &to = profile.GetPoints()[i];
      for (double share = 0; share <= 1; share += 0.1 / (to - from).Length())
        surface.emplace_back(std::lerp(from.y, to.y, share), std::lerp(from.x, to.x, share));
    }
    // How far the ball's surface is above its lowest point at this distance from its axis: 1.5
    // aside, a ball of 2.5 is 2.5 - 2 = 0.5 up. Beyond the radius the root is kept at 0.
    const auto getBall = [](double aside) {
      return kRadius - std::sqrt(std::max(0.0, kRadius * kRadius - aside * aside));
    };
    // For each radius this finds the lowest height that some upright ball can clear. What stands
    // half a layer and more above that has to be gone after the job.
    std::vector<Point> pillar;
    for (double r = 0.2; r < kInner - 1.5; r += 0.7) {
      double lowest = 1e308;
      // The ball's axis may stand between 0.625 and 7, so that it doesn't touch the blades, which
      // begin at 10.
      for (double ball = kRadius / 4; ball < kInner - kRadius - 0.5; ball += 0.1) {
        double tip = -1e308;
        for (const PlanePoint& p : surface) {
          // Both sides of the hub can hold up the ball. Close to the axis it also rests on the
          // opposite one, whose distance is the sum of the two radii.
          for (const double aside : {p.x - ball, p.x + ball})
            if (std::abs(aside) < kRadius) tip = std::max(tip, p.y - getBall(aside));
        }
        // Of all balls that cover this radius, the one that gets lowest counts.
        if (std::abs(r - ball) < kRadius) lowest = std::min(lowest, tip + getBall(r - ball));
      }
      for (double z = lowest + kLayer / 2; z < kTop; ++z) AddRing(r, z, 1.5, pillar);
    }
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath path = job.CalcToolPath(report);
    const auto [rapid, body] = CutStock(path, kBall, pillar);
    EXPECT_LT(rapid, 0.1);
    EXPECT_LT(body, 0.1);
    EXPECT_EQ(pillar.size(), 0);
    EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
    // In the first pass the tools have to stand upright: 0.99 is the cosine of about 8 degrees.
    double leaning = 1;
    for (const auto& round : path.GetChildren().front()->GetChildren()) {
      for (const auto& section : round->GetChildren()) {
        for (const auto& move : *section) leaning = std::min(leaning, double{move->GetToolOrientation().z});
      }
    }
    EXPECT_GT(leaning, 0.99);
    // How far the ball gets into the hub near the axis. Each way is looked at in quarters, and its
    // end is the start of the next one.
    double deepest = 0;
    for (const auto& [from, to] : GetBallWays(path, kRadius)) {
      for (const double share : {0.0, 0.25, 0.5, 0.75}) {
        const Point center = from + (to - from) * share;
        const PlanePoint place(std::hypot(center.x, center.y), center.z);
        // Farther out the blades begin, and the leaning tool there is checked by other tests.
        if (place.x > kInner) continue;
        for (const PlanePoint& p : surface) deepest = std::max(deepest, kRadius - (place - p).Length());
      }
    }
    EXPECT_LT(deepest, 0.05);
  }
}

// Air passes along the axis, and a chuck may hold the bar in front of the inlet.
struct AxialWheel {
  // Switches the shared wheel profile to the axial one for as long as this object lives. It has to
  // be made before any job or profile is asked for, and has to outlive them. The flag comes first,
  // as the places read below depend on it.
  AxialWheel() {
    Wheel::isAxial = true;
    const double widest = Wheel::GetTip(90).x + 2;
    foot = Wheel::GetHub(wheel.to);
    top = Wheel::GetHub(90).y + 25;
    bar.AddMesh(*meshtools::RevolveProfileAroundAxis({{-1, 0}, {-1, widest}, {top, widest}, {top, 0}},
                                                     {0, 0, 1}, {}, 0.01, kMetric));
    // Samples keep 4 aside of the blades' feet and 3 in front of them, as a bar may remain closer
    // to the hub.
    for (double r = foot.x + 4; r < widest; r += 4) {
      for (double z = foot.y + 3; z < top; z += 4) AddRing(r, z, 4, barInFront);
    }
  }
  // Other tests share the flag and expect it to be off.
  ~AxialWheel() { Wheel::isAxial = false; }

  const Wheel wheel{.bladeCount = 2, .twist = 0.5};
  Wheel::PlanePoint foot;  // of the blades' leading edges
  double top = 0;
  krMeshArray bar;
  // Tests thin this out to what their tools have to clear or avoid.
  std::vector<Point> barInFront;
};

// Later tools lean out over the blades' edges there.
TEST(ImpellerRoughing, NamesTheLengthThatClearsABarInFrontOfAnAxialWheel) {
  constexpr cutcheck::Mill kThick{.diameter = 10,
                                  .fluteLength = 30,
                                  .cornerRadius = 5,
                                  .shankLength = 120,
                                  .holderLength = 160,
                                  .holderDiameter = 30};
  AxialWheel axial;
  // Keeps what a tool that leans by up to 40 degrees can pass through: 25 outside the foot that is
  // up to 0.84 * 25 = 21 in front of it. Nearer to the foot than 20, or farther in front, points
  // may remain.
  std::erase_if(axial.barInFront, [&](const Point& p) {
    constexpr double kFarthestLean = 0.84;  // the tangent of 40 degrees
    const double above = std::hypot(p.x, p.y) - axial.foot.x;
    return above < 20 || p.z - axial.foot.y > kFarthestLean * above;
  });
  double beyondEdge = 0;
  // The first run has no extension and has to leave stock and name a length. The second one takes
  // that length, and has to leave neither stock nor a warning.
  for (const bool isExtended : {false, true}) {
    RoughingJob job(axial.wheel);
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(kThick)));
    job.SetStockDefinition(axial.bar);
    job.GetMachParam().SetCutTolerance(0.05);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(7);
    impeller.GetCutParams().SetStepover(7);
    impeller.GetTrimAndExtendParams().SetLeadTangentialExtensionLen(beyondEdge);
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    // A fresh copy for each run, or the second would profit from what the first has cut.
    std::vector<Point> stock = axial.barInFront;
    CutStock(job.CalcToolPath(report), kThick, stock);
    if (isExtended) {
      EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
      EXPECT_EQ(stock.size(), 0);
    } else {
      EXPECT_GT(stock.size(), 0);
      // The test stops if there isn't exactly one warning, or if it doesn't name the parameter. A
      // second run with a length of 0 would tell nothing.
      ASSERT_EQ(warnings.texts.size(), 1);
      const std::wstring& text = warnings.texts.front();
      const size_t name = text.find(L"(LeadTangentialExtensionLen)");
      ASSERT_NE(name, std::wstring::npos);
      beyondEdge = std::stod(text.substr(text.rfind(L"by ", name) + 3));
    }
  }
}

// Whatever length its cuts had, roughing may have left the bar there.
TEST(ImpellerRoughing, LaterToolsDontMoveRapidlyThroughABarInFrontOfAnAxialWheel) {
  AxialWheel axial;
  // A plain Job without any roughing before it: the whole bar still stands when the finishing tool
  // comes.
  Job job(axial.wheel);
  job.SetStockDefinition(axial.bar);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsMaximalStepover);
  impeller.GetCutParams().SetStepover(8);
  job.GetMachParam().SetCutTolerance(0.05);
  krShapeDepot::krCollisionsReport report;
  // One ball diameter in front of the blades' feet is left out, as tools have to come that close
  // to their cuts.
  std::erase_if(axial.barInFront, [&](const Point& p) { return p.z < axial.foot.y + 2 * kBallRadius; });
  EXPECT_LT(CutStock(job.CalcToolPath(report), kMill, axial.barInFront).first, 0.1 * kBallRadius);
}

// At the hub the blades reach farther than at their tips. There the bar stands from an earlier place on.
TEST(ImpellerRoughing, LaterToolsDontMoveRapidlyThroughABarBesideASlantedEdge) {
  // Feet end at height 85 and tips at 60, so between them the edge falls by 25 while the radius
  // grows from 50 to 80.
  constexpr double kHub = 50, kTip = 80, kEndOfTips = 60, kEndOfFeet = 85, kWidest = 95, kTop = 110;
  Job job(Wheel{.bladeCount = 1});
  krMeshArray blades, hub, bar;
  // These places are radius first, then height. The revolved profiles below are the other way
  // round.
  blades.AddMesh(
      MakeStraightBlades({{{kHub - 0.5, 5}, {kTip, 5}, {kHub - 0.5, kEndOfFeet}, {kTip, kEndOfTips}}}));
  hub.AddMesh(*meshtools::RevolveProfileAroundAxis({{0, kHub}, {90, kHub}}, {0, 0, 1}, {}, 0.01, kMetric));
  bar.AddMesh(*meshtools::RevolveProfileAroundAxis({{-1, 0}, {-1, kWidest}, {kTop, kWidest}, {kTop, 0}},
                                                   {0, 0, 1}, {}, 0.01, kMetric));
  krImpellerGeos geometry;
  geometry.SetBladeSurfaces(blades);
  geometry.SetHubSurfaces(hub);
  job.SetImpellerGeos(geometry);
  job.SetStockDefinition(bar);
  job.GetMachParam().SetCutTolerance(0.05);
  std::vector<Point> stock;
  // Only what is outside the tips' radius, and more than a ball's diameter above where they end.
  for (double r = kTip + 1; r < kWidest; r += 2) {
    for (double z = kEndOfTips + 2 * kBallRadius; z < kTop; z += 2) AddRing(r, z, 2, stock);
  }
  krShapeDepot::krCollisionsReport report;
  EXPECT_LT(CutStock(job.CalcToolPath(report), kMill, stock).first, 0.1 * kBallRadius);
}

// Roughing leaves little more of the bar below a nut than the nut is wide. Ways round that are hardly longer.
TEST(ImpellerRoughing, LaterToolsFeedNoFartherWhereANutHoldsTheWheel) {
  constexpr double kTop = 70, kNut = 10;
  // The same steps for bar and nut: one profile, given as height and radius, becomes a mesh array
  // of its own.
  const auto turn = [](const cadcam::kr2dPolyLine<double>& profile) {
    krMeshArray meshes;
    meshes.AddMesh(*meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, kMetric));
    return meshes;
  };
  std::vector<Point> stock;  // below the nut
  // A little wider than the nut, by the ball's radius, since a tool that passes beside the nut
  // can't reach below it.
  for (double r = 1; r < kNut + kBallRadius; r += 2) {
    for (double z = Wheel::GetHub(90).y + 1; z < kTop; z += 2) AddRing(r, z, 2, stock);
  }
  // The first entry is the wheel without a nut, the second the one with it.
  double ways[2]{};  // at feed
  for (const bool isHeld : {false, true}) {
    Job job(Wheel{.bladeCount = 2});
    job.SetStockDefinition(turn({{-1, 0}, {-1, 102}, {kTop, 102}, {kTop, 0}}));
    job.GetMachParam().SetCutTolerance(0.05);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    // The nut is 8 high and sits on the bar's end. Only this run gets it as a check surface, with
    // gouge checking switched on. The rest of both jobs is equal, so a difference in length comes
    // from the nut.
    if (isHeld) {
      krImpellerGeos geometry = job.GetImpellerGeos();
      geometry.SetCheckSurfaces(turn({{kTop, 0}, {kTop, kNut}, {kTop + 8, kNut}, {kTop + 8, 0}}));
      job.SetImpellerGeos(geometry);
      impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
    }
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath path = job.CalcToolPath(report);
    Point last;
    for (const auto& move : path) {
      // Rapid moves add nothing, but their ends are still remembered, so that the next feed starts
      // from the right place.
      if (!move->GetMoveBoolean()) ways[isHeld] += cadcam::Distance(last, Point(move->GetPosition()));
      last = move->GetPosition();
    }
    if (isHeld) {
      EXPECT_LT(CutStock(path, kMill, stock).first, 0.1 * kBallRadius);
    }
  }
  // Going round what is left may cost 5 percent more feed at most.
  EXPECT_LT(ways[1], 1.05 * ways[0]);
}

// Beyond an inlet that narrows, cuts that go on far enough would come to the wheel's axis.
TEST(ImpellerRoughing, ExtendedCutsEndAtTheWheelsAxis) {
  using Type = krImpellerPatternParams::RoughingType;
  constexpr double kEnd = 60, kBeyond = 70;
  for (const Type type : {Type::RtFlowline, Type::RtAdaptive}) {
    SCOPED_TRACE(static_cast<int>(type));
    // The blades end 3 degrees before the hub does, so both leave the wheel at nearly the same
    // place.
    RoughingJob job(Wheel{.bladeCount = 2, .twist = 0.5, .to = kEnd - 3});
    constexpr uint32_t kRows = 61, kAround = 180;
    krMeshArray hubs;
    // The hub stops at 60 degrees, with one row a degree, while it still narrows. Past its end
    // only its direction tells where a cut would go.
    hubs.AddMesh(*meshtools::test::MakeGrid(kRows, kAround, true, [](uint32_t i, uint32_t j) {
      const auto p = Wheel::GetHub(kEnd * i / (kRows - 1));
      const double angle = 2 * std::numbers::pi * j / kAround;
      return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
    }));
    krImpellerGeos geometry = job.GetImpellerGeos();
    geometry.SetHubSurfaces(hubs);
    job.SetImpellerGeos(geometry);
    job.ClearOneLayer(type);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetTrimAndExtendParams().SetLeadTangentialExtensionLen(kBeyond);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    const auto end = Wheel::GetHub(kEnd), before = Wheel::GetHub(kEnd - 1);
    // The last degree is drawn on as a straight line to radius 0. If it ended at radius 60 and
    // height 50 after 61 and 49, it would rise 1 for each 1 inwards and meet the axis at 50 + 60 =
    // 110.
    const double axis =
        end.y + end.x * (end.y - before.y) / (before.x - end.x);  // where the cone has its tip
    double highest = 0;
    for (const auto& position : positions) {
      if (!position.isLink) highest = std::max(highest, position.tip.z);
    }
    // Cuts have to get there, and may not go on beyond: the limit works in both directions.
    EXPECT_NEAR(highest, axis, kBallRadius + 2);
  }
}

// In degrees, within a millimetre of the ball's way.
double GetSharpestTurn(const cadcam::krToolPath& path) {
  const auto positions = cutcheck::GetPositions(path);
  // With few positions hardly any pair would be compared, and an empty path would count as one
  // without turns.
  EXPECT_GT(positions.size(), 1000);
  const auto getCenter = [&](size_t i) { return positions[i].tip + positions[i].axis * kBallRadius; };
  // The cosine between two axes, 1 for equal ones. As it starts at 1 and only falls, rounding
  // can't push it above what acos takes.
  double nearness = 1;
  for (size_t from = 0; from < positions.size(); ++from) {
    double way = 0;
    // Each position is compared with all that follow within 1 of the ball's way, not just with its
    // neighbour. A turn that is spread over many tiny moves shows, too. Links count like cuts.
    for (size_t to = from + 1; to < positions.size(); ++to) {
      way += (getCenter(to) - getCenter(to - 1)).Length();
      if (way > 1) break;
      nearness = std::min(nearness, positions[from].axis.Dot(positions[to].axis));
    }
  }
  return std::acos(nearness) / mathdef::kDegToRad;
}

// Leading forwards there and back, the tool has to turn by 30 degrees from one cut to the next. After
// adaptive cuts, one that comes half round a blade goes on where the other half has ended.
TEST(ImpellerRoughing, ToolsTurnAlongTheirCutsRatherThanBetweenThem) {
  using Type = krImpellerPatternParams::RoughingType;
  // Both kinds of roughing are tested with the same settings, so the lead of 15 degrees changes
  // sides on the way back in each of them.
  for (const Type type : {Type::RtFlowline, Type::RtAdaptive}) {
    SCOPED_TRACE(static_cast<int>(type));
    RoughingJob job;
    job.ClearOneLayer(type);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetTiltParams().SetLeadAngle(15);
    // The walls that follow the arcs are the cuts that come half round a blade.
    impeller.GetAdaptiveParams().SetPreFinishFlg(true);
    krShapeDepot::krCollisionsReport report;
    EXPECT_LT(GetSharpestTurn(job.CalcToolPath(report)), 10);
  }
}

// The last cut of a layer ends at one side of a blade's edge, and the first one of the next begins at the
// other.
TEST(ImpellerRoughing, ToolsTurnAlongTheirCutsRatherThanBetweenLayers) {
  // The numbers put the end of one layer and the start of the next on different sides of an edge.
  // Three layers give two such changes.
  RoughingJob job(Wheel{.bladeCount = 2, .thickness = 2.88, .twist = 1, .from = 7.4, .to = 78, .fillet = 0});
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtFlowline);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
  impeller.GetMachLayerDefParams().SetNoLayers(3);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(3);
  impeller.GetCutParams().SetCutDirection(Cuts::CutDirection::CdZigZagStartFromTrailEdge);
  krShapeDepot::krCollisionsReport report;
  EXPECT_LT(GetSharpestTurn(job.CalcToolPath(report)), 10);
}

// Strongly wrapped channels meet the rim aslant: there their cuts end farther apart than the tool is thick.
TEST(ImpellerRoughing, ToolsStayDownBetweenTheCutsOfAChannel) {
  const Wheel wheel{.twist = 1.5};
  RoughingJob job(wheel);
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtFlowline);
  krShapeDepot::krCollisionsReport report;
  // Counts each change from feed to rapid. As the path is taken to start rapidly, its first
  // approach doesn't count.
  int waysUp = 0;
  bool wasRapid = true;
  for (const auto& move : job.CalcToolPath(report)) {
    waysUp += move->GetMoveBoolean() && !wasRapid;
    wasRapid = move->GetMoveBoolean();
  }
  // There has to be at least one way up, or no cut was made. More than one for each blade would
  // mean that the tool leaves a channel between its cuts.
  EXPECT_GT(waysUp, 0);
  EXPECT_LE(waysUp, wheel.bladeCount);
}

// Mills with short flutes may lean, though their shanks would then stand in the walls of their slots.
TEST(ImpellerRoughing, ShortFlutesClearTheWholeWheel) {
  RoughingJob job(
      {.bladeCount = 2, .thickness = 1.43, .twist = 0.685, .from = 8.62, .to = 76.5, .lean = 0.273});
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  // Layers are 4.5 apart and the flutes are 8.3 long, so on the lower ones the shank is below the
  // tips of the blades.
  impeller.GetMachLayerDefParams().SetDistBetwLayers(4.5);
  cutcheck::Mill mill = kMill;
  // Flutes as long as the mill is thick: above the ball's half only as much again is left to cut
  // with.
  mill.fluteLength = mill.diameter = 8.3;
  mill.shankLength = 67;
  mill.holderDiameter = 36;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  // No warning at all means that no place stayed uncut and no body ran into stock.
  os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  EXPECT_GT(job.CalcToolPath(report).GetPassesCount(), 5);
  EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
}

// One cut a layer leaves a slot, and the tool leans otherwise in it on each layer.
TEST(ImpellerRoughing, FlutesCutAWayForTheShank) {
  RoughingJob job(Wheel{.bladeCount = 3, .fillet = 2, .lean = 0.25});
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(7);
  // A single cut in each channel and layer: the shank has no more room than the slots that the
  // flutes have made above.
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  cutcheck::Mill mill = kMill;
  // Flutes of 12 with layers 7 apart: from the second layer on the shank follows into the slot.
  mill.fluteLength = 12;
  mill.shankLength = 70;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  const auto [rapid, body] = MeasureMovesInStock(path, mill);
  EXPECT_LT(rapid, 0.1 * kBallRadius);
  EXPECT_LT(body, 0.1 * kBallRadius);
  EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
  // The stock was checked above, this is the finished part: flutes on cuts and links, then shank
  // and holder.
  const auto [onCuts, onLinks] = MeasureGouges(job, path);
  EXPECT_LT(std::max(onCuts, onLinks), job.GetMachParam().GetCutTolerance());
  EXPECT_LT(MeasureBodyGouge(path, Distance(job), mill), job.GetMachParam().GetCutTolerance());
}

// Cuts and links don't keep off the bodies of the collision control, but the host learns of all that meets
// them. Here it is the end of a holder.
TEST(ImpellerRoughing, TheCollisionControlSeesDetoursAndLinks) {
  RoughingJob job(Wheel{.bladeCount = 3});
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(7);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  cutcheck::Mill mill = kMill;
  mill.fluteLength = 8;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  const os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  // These places are taken before any body stands in the way. They are copied, and their indices
  // are used to find the same moves in the paths below.
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  krCollCtrlParams& control = job.GetMachParam().GetCollControl();
  krCollCtrlOpParams& check = control.GetCollCtrlOperations()[0];
  check.SetStatus(true);
  // It only reports, so the path stays as it was, and the indices stay valid.
  check.SetStrategy(collStrategy::CsReportCollisions);
  check.SetCheckDriveSurfaces(false);
  check.SetCheckSurfaces(true);
  check.SetCheckHolder(true);
  for (const bool isLink : {false, true}) {
    SCOPED_TRACE(isLink);
    // The highest of the steps along the tool's axis.
    size_t top = 0;
    double longest = 0;
    // Looks for steps that go straight out along the tool's axis, with less than 1e-3 aside. After
    // the loop, top is the position at the upper end of the longest one.
    for (size_t i = 1; i < positions.size(); ++i) {
      const Point way = positions[i].tip - positions[i - 1].tip;
      if (positions[i].isLink != isLink || way.Cross(positions[i].axis).Length() > 1e-3) continue;
      // The index is stored while the length is read, so both belong to the same step.
      if (way.Dot(positions[i].axis) > longest) longest = way.Dot(positions[top = i].axis);
    }
    // The body reaches 1 below the holder's end. A step of more than 2 starts with the holder's
    // end more than 1 short of it, so the contact belongs to this step's end.
    ASSERT_GT(longest, 2);
    const Point &axis = positions[top].axis, side = cadcam::GetPerpendicular(axis);
    const Point corner = positions[top].tip + axis * (mill.holderLength - 1);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    // A small triangle on the tool's axis: one corner is 1 inside the holder, one lies beside it,
    // and one is level with the holder's end.
    triangles.AddTriangle(corner, corner + side, corner + axis);
    Mesh body(kMetric);
    body.Assign(triangles);
    krMeshArray bodies;
    bodies.AddMesh(body);
    job.SetCheckSurfArray1(bodies);
    // Cuts are checked with this off and links with it on, so the first run shows that cuts don't
    // depend on the switch.
    control.SetCheckLinkMotionsFlg(isLink);
    size_t number = 0;
    for (const auto& pass : job.CalcToolPath(report).GetChildren()) {
      for (const auto& slice : pass->GetChildren()) {
        for (const auto& section : slice->GetChildren()) {
          for (const auto& move : *section) {
            // Counts all moves in the order of the path, which is also that of the positions.
            if (number++ != top) continue;
            EXPECT_EQ(move->GetMoveFlags(), cadcam::krCNCMove::kColliding);
          }
        }
      }
    }
    // If the second path had more or fewer moves, the index would point to some other one.
    EXPECT_EQ(number, positions.size());
    EXPECT_EQ(report.GetCollisionInfo(), cadcam::krCNCMove::kColliding);
  }
}

// One cut a layer leaves most of a wide channel standing, and deep down the holder gets there. A job that
// only has the lowest layer follows another one.
TEST(ImpellerRoughing, WarnsOfHoldersThatRunIntoWhatLayersAboveHaveLeft) {
  // Both jobs run their holder into the blank, but only the one with all layers can know that
  // nobody has cut it. The other may follow a job that did.
  for (const bool hasAllLayers : {true, false}) {
    RoughingJob job(Wheel{.bladeCount = 2, .twist = 0});
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(!hasAllLayers);
    impeller.GetMachLayerDefParams().SetNoLayers(1);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(8);
    impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
    cutcheck::Mill mill = kMill;
    mill.fluteLength = 20;
    // The holder begins only 5 above the flutes, so it gets into the channel soon.
    mill.shankLength = 25;
    mill.holderDiameter = 16;
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
    os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_GT(MeasureMovesInStock(path, mill).second, 1);  // of the whole blank
    // A warning has to name a place that really is in the body at some position: above the flutes,
    // and closer to the axis than the shank's or the holder's radius at that height.
    for (const Point& met : TakePlaces(warnings.texts)) {
      EXPECT_TRUE(std::ranges::any_of(cutcheck::GetPositions(path), [&](const auto& tool) {
        const Point way = met - tool.tip;
        const double height = way.Dot(tool.axis);
        return height > mill.fluteLength &&
               (way - tool.axis * height).Length() <
                   (height < mill.shankLength ? mill.diameter : mill.holderDiameter) / 2;
      }));
    }
    // One such warning with all layers, none with the lowest one alone.
    EXPECT_EQ(std::ranges::count(warnings.texts, kBodyRunsIntoStock), hasAllLayers);
  }
}

// The layers are counted by the distance from the hub, and tips beside a boss are near to that. Where they
// stand above all layers, no other job has cut the bar round them.
TEST(ImpellerRoughing, WarnsOfHoldersThatRunIntoABarRoundTipsBesideABoss) {
  // The tips fall from height 36 at radius 19 to 4 near the rim, and the hub rises to 19 towards
  // the inner ends. So the blades are about 17 high inside, and 4 outside.
  constexpr double kRim = 40, kRise = 19, kInner = 19, kTop = 42;
  krMeshArray blades, hub, bar;
  blades.AddMesh(MakeFanBlades({kInner, 36}, {kRim - 1, 4}, kRise));
  hub.AddMesh(*meshtools::RevolveProfileAroundAxis(
      {{-4, kRim}, {0, kRim}, {kRise, kInner}, {24, 9}, {25, 8}, {28, 8}, {28, 5}, {-4, 5}}, {0, 0, 1}, {},
      0.01, kMetric));
  bar.AddMesh(
      *meshtools::RevolveProfileAroundAxis({{-4, kRim + 2}, {kTop, kRim + 2}}, {0, 0, 1}, {}, 0.01, kMetric));
  // The wheel given here only fills the job. Its blades and hub are replaced below.
  RoughingJob job(Wheel{.bladeCount = 1});
  krImpellerGeos geometry;
  geometry.SetBladeSurfaces(blades);
  geometry.SetHubSurfaces(hub);
  job.SetImpellerGeos(geometry);
  job.SetStockDefinition(bar);
  constexpr cutcheck::Mill kBall{.diameter = 4,
                                 .fluteLength = 10,
                                 .cornerRadius = 2,
                                 .shankLength = 20,
                                 .holderLength = 60,
                                 .holderDiameter = 20};
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(kBall)));
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(2);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  std::vector<Point> stock;
  for (double r = kInner; r < kRim + 2; r += 1.5) {
    // The hub falls nearly in a straight line, and this stays at least 1 above it: at radius 19 it
    // begins at 22, where the hub is 19 high.
    for (double z = kRim - r + 1; z < kTop; z += 1.5) AddRing(r, z, 1.5, stock);
  }
  os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  EXPECT_GT(CutStock(job.CalcToolPath(report), kBall, stock).second, 1);
  // The places themselves aren't needed, but they have to come off, or the count below would find
  // no equal text.
  TakePlaces(warnings.texts);
  EXPECT_EQ(std::ranges::count(warnings.texts, kBodyRunsIntoStock), 1);
}

// A job that is to clear its channels ends above the ribs that too wide a stepover leaves.
TEST(ImpellerRoughing, CutsEndWhereTheHolderWouldRunIntoStock) {
  RoughingJob job(Wheel{.bladeCount = 2, .twist = 0});
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(8);
  // Far wider than the tool, so ribs remain between cuts and stand in the holder's way on lower
  // layers.
  impeller.GetCutParams().SetStepover(80);
  cutcheck::Mill mill = kMill;
  mill.fluteLength = 20;
  mill.shankLength = 25;
  mill.holderDiameter = 16;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  EXPECT_GT(path.GetPassesCount(), 3);
  // The path has to stop before the body gets into the ribs, and the warning has to tell what
  // stays for that reason.
  EXPECT_LT(MeasureMovesInStock(path, mill).second, 0.5);
  for (const Point& place : TakePlaces(warnings.texts)) ExpectUncut(place, path, mill);
  EXPECT_EQ(std::ranges::count(warnings.texts, kStockStopsBody), 1);
  // The other warning would say that the tool does run into stock, which this path avoids.
  EXPECT_EQ(std::ranges::count(warnings.texts, kBodyRunsIntoStock), 0);
}

// The basic case with the settings of the constructor: two layers, nothing missed between them,
// and neither flutes nor body in the part.
TEST(ImpellerRoughing, ClearsChannelsWithoutGouges) {
  RoughingJob job;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  ASSERT_EQ(path.GetPassesCount(), 2);
  const Distance distance(job);
  // From the centres of the lower layer's balls to those of the upper one.
  EXPECT_EQ(CountMissedPlaces(GetBallWays(path), distance, kBallRadius, kBallRadius + 5), 0);
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
  EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());
}

// Above the highest cuts of the channels these levels may meet no wall any more.
TEST(ImpellerRoughing, LevelsAlongWallsFollowAllLayers) {
  using SubPattern = krImpellerPatternParams::SubPattern;
  // Each setting holds two lines of the form name=value. Both ask for cuts along the walls, at
  // heights that are reckoned in different ways.
  const struct {
    SubPattern pattern;
    const wchar_t* levels;
  } cases[] = {{SubPattern::IspOffsetFromHub, L"FinalCutAlongWall=true\nFinalCutShiftedLevels=2"},
               {SubPattern::IspBlendBetwHubAndShroud, L"FinalCutAlongWall=true\nFinalCutHeightOffset=4"}};
  for (const auto& [pattern, levels] : cases) {
    SCOPED_TRACE(static_cast<int>(pattern));
    RoughingJob job(Wheel{.bladeCount = 2});
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetSubPattern(pattern);
    // With all layers there are some high up, whose shifted levels may lie above the blades.
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(8);
    const auto measure = [&] {
      krShapeDepot::krCollisionsReport report;
      double length = 0;
      for (const auto& [from, to] : GetBallWays(job.CalcToolPath(report)))
        length += cadcam::Distance(from, to);
      return length;
    };
    // The same job is measured twice. This has to run before the settings below are changed.
    const double withoutWalls = measure();
    impeller.GetCutParams().SetNumberOfFinalCuts(1);
    job.GetMachParam().SetResearchProjectSettings(levels);
    // More way at feed shows that the wall cuts were made, in spite of levels that find nothing.
    EXPECT_GT(measure(), withoutWalls);
  }
}

// Between two layers tools go down along walls that lean.
TEST(ImpellerRoughing, StepsBetweenLayersStayOffTheBlades) {
  RoughingJob job;
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetDistBetwLayers(8);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  impeller.GetCutParams().SetNoCutsPerSection(3);
  impeller.GetCutParams().SetNumberOfIntermediateSlices(2);
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  // For each of five channels there are 3 cuts and 2 slices between the layers.
  for (const auto& pass : path.GetChildren()) EXPECT_EQ(pass->GetChildren().size(), 5 * (3 + 2));
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
  EXPECT_LT(MeasureBodyGouge(path, Distance(job)), job.GetMachParam().GetCutTolerance());
}

TEST(ImpellerRoughing, ClearsChannelsInArcsWithoutGouges) {
  RoughingJob job;
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
  // One cut, as jobs have it by default: arcs clear the channel all the same.
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  impeller.GetAdaptiveParams().SetPreFinishFlg(true);  // the walls follow
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  ASSERT_EQ(path.GetPassesCount(), 2);
  const Distance distance(job);
  // Heights from one to one ball radius plus 5 above the hub, six in all, so what lies between the
  // two layers is looked at, too.
  EXPECT_EQ(CountMissedPlaces(GetBallWays(path), distance, kBallRadius, kBallRadius + 5), 0);
  const auto [onCuts, onLinks] = MeasureGouges(job, path);
  EXPECT_LT(onCuts, job.GetMachParam().GetCutTolerance());
  // Arcs have many short links close to the walls, so here these are held to the same limit as
  // cuts.
  EXPECT_LT(onLinks, job.GetMachParam().GetCutTolerance());
  EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());
}

// Between cuts a ball goes up to where there was only its thin neck before. Above a place where it touches a
// blade on its way up it may be free again.
TEST(ImpellerRoughing, LiftedBallsStayOffBladesThatLeanOverThem) {
  // One blade leans one way with a neck of 0.6 diameters, the others lean the other way with a
  // thicker one.
  const struct {
    Wheel wheel;
    double neck;
  } cases[] = {{{.bladeCount = 1, .twist = 0, .lean = -0.3}, 0.6},
               {{.bladeCount = 2, .twist = 0.5, .lean = 0.3}, 0.8}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.wheel.lean);
    RoughingJob job(c.wheel);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
    // Links lift the tool by 3, which brings the ball up to where the neck was.
    impeller.GetAdaptiveParams().SetStepLiftHeight(3);
    cutcheck::Mill mill = kMill;
    // The flutes reach just one diameter up.
    mill.fluteLength = mill.diameter;
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krLolMill>(GetDimensions(mill), c.neck * mill.diameter));
    krShapeDepot::krCollisionsReport report;
    const auto [onCuts, onLinks] = MeasureGouges(job, job.CalcToolPath(report));
    EXPECT_LT(onCuts, 1.5 * job.GetMachParam().GetCutTolerance());
    EXPECT_LT(onLinks, job.GetMachParam().GetCutTolerance());
  }
}

// All channels are alike, but beside one of them stands something that the tool would pass through.
TEST(ImpellerRoughing, KeepsOffAClampBesideOneChannel) {
  // The clamp is placed with the help of a first path, so that it surely stands in the way of the
  // second.
  RoughingJob job;
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  const cutcheck::Position& inTheWay = positions[positions.size() * 3 / 4];
  // 40 up the axis from a tip, at a position three quarters through the path: the tip stays free,
  // and the body would hit the triangle.
  const Point side = cadcam::GetPerpendicular(inTheWay.axis), place = inTheWay.tip + inTheWay.axis * 40;
  const Mesh clamp = AddClamp(place, place + side, place + inTheWay.axis, job);

  // Measured in two steps: first against what the job's own distance covers, then with the tool
  // replaced by one that knows nothing but the clamp.
  Distance distance(job);
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());
  // It holds a pointer to the clamp, which therefore has to outlive it.
  distance.tool.emplace(std::map<int, const Mesh*>{{0, &clamp}});
  EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());
}

// Clamps that block some channels in the same way leave no gaps in those between them.
TEST(ImpellerRoughing, ClearsTheChannelsBetweenClamps) {
  for (const auto type : {krImpellerPatternParams::RoughingType::RtFlowline,
                          krImpellerPatternParams::RoughingType::RtAdaptive}) {
    RoughingJob job(Wheel{.twist = 0});
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    job.ClearOneLayer(type);
    impeller.GetCutParams().SetRestMaterialHandlingMode(Cuts::RestMaterialHandlingMode::RmHmRoughAllLayers);
    // Without twist the blades stand at equal angles, so the angle of a cut tells its channel.
    const double spacing = 2 * std::numbers::pi / job.wheel.bladeCount;
    krShapeDepot::krCollisionsReport report;
    const auto measure = [&] {
      // The length of all cuts, sorted by the angle at which each piece ends. Negative angles get
      // a full turn added first: with five blades, -0.5 becomes 5.78, and 5.78 / 1.257 gives
      // channel 4.
      std::vector<double> lengths(static_cast<size_t>(job.wheel.bladeCount));  // of each channel's cuts
      for (const auto& [from, to] : GetBallWays(job.CalcToolPath(report))) {
        const double angle = std::atan2(to.y, to.x);
        lengths[static_cast<size_t>((angle < 0 ? angle + 2 * std::numbers::pi : angle) / spacing)] +=
            (to - from).Length();
      }
      return lengths;
    };
    // The undisturbed job gets a clamp as well, far above the wheel, so both runs differ only in
    // where the clamps are.
    AddClamp({0, 0, 900}, {1, 0, 900}, {0, 1, 900}, job);  // far away
    const std::vector<double> free = measure();
    // The first number is a share of the channel's width, the second one of the way from hub to
    // tip.
    const auto place = [&](double across, double height) {
      const auto p = Wheel::GetHub(40) + (Wheel::GetTip(40) - Wheel::GetHub(40)) * height;
      return Point(p.x * std::cos(across * spacing), p.x * std::sin(across * spacing), p.y);
    };
    // The triangle spans the channel from 0.2 to 0.8 and ends above the tips. It stands in the
    // first channel and again in the second.
    AddClamp(place(0.2, 0), place(0.8, 0), place(0.5, 1.5), job, {0, spacing});
    const std::vector<double> beside = measure();
    for (size_t i = 0; i < free.size(); ++i)
      EXPECT_EQ(std::abs(beside[i] - free[i]) > 0.01 * free[i], i < 2) << "channel " << i;
  }
}

// The next tool would be sent into full material. What the job doesn't ask for is no reason to warn.
TEST(ImpellerRoughing, WarnsOfChannelsThatStayUncut) {
  using Type = krImpellerPatternParams::RoughingType;
  // Arcs are tried with and without walls that follow, as the warning must not depend on these.
  for (const auto& [type, finishesWalls] :
       {std::pair(Type::RtFlowline, false), {Type::RtAdaptive, false}, {Type::RtAdaptive, true}}) {
    for (const bool isBlocked : {false, true}) {
      RoughingJob job(Wheel{.bladeCount = 3, .twist = 0});
      krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
      impeller.GetPatternParams().SetRoughingType(type);
      impeller.GetAdaptiveParams().SetPreFinishFlg(finishesWalls);
      impeller.GetMachLayerDefParams().SetDistBetwLayers(10);
      impeller.GetCutParams().SetStepover(8);
      // It stands on the hub, below the upper layer.
      const auto place = [](double angle, double height) {
        const auto p = Wheel::GetHub(40) + (Wheel::GetTip(40) - Wheel::GetHub(40)) * height;
        return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
      };
      // In the first channel, which goes from 0 to 2.09 radians, this one spans 0.1 to 2, and a
      // fifth of the blades' height.
      if (isBlocked) AddClamp(place(0.1, 0), place(2, 0), place(1, 0.2), job);
      os::test::Warnings warnings;
      krShapeDepot::krCollisionsReport report;
      const cadcam::krToolPath& path = job.CalcToolPath(report);
      EXPECT_GT(path.GetPassesCount(), 0);
      // Each place has to be uncut and in the blocked channel. A warning about another one would
      // send the user to the wrong spot.
      for (const Point& stays : TakePlaces(warnings.texts)) {
        ExpectUncut(stays, path);
        const double angle = std::atan2(stays.y, stays.x);
        EXPECT_GT(angle, 0);
        EXPECT_LT(angle, 2 * std::numbers::pi / 3);
      }
      // One text if the channel is blocked, and none otherwise. The places are already off.
      EXPECT_EQ(warnings.texts, std::vector<std::wstring>(isBlocked, kChannelsStayUncut))
          << static_cast<int>(type) << finishesWalls;
    }
  }
}

// The first layer leaves the blades where the hub is thickest, and clears both ends of the channels.
TEST(ImpellerRoughing, ClearsBothEndsOfALayerThatPassesOverTheBladesBetween) {
  // Blades may go on beyond a shroud.
  for (const auto& [bulge, hasShroud] : {std::pair(8.0, false), {6.0, true}}) {
    SCOPED_TRACE(hasShroud);
    meshtools::test::Wheel wheel, shroud;
    // With a bulge of 8 the channel is 80 - 50 = 30 deep at its ends, but 80 - 58 = 22 in the
    // middle. Below the shroud it is 28 and 22. The layers are 8 apart, so one can lie in the
    // channel at both ends and above it between.
    wheel.hub = [bulge](double s) {
      return Wheel::PlanePoint(50 + bulge * std::sin(std::numbers::pi * s), 70 * s);
    };
    wheel.tips = [](double s) { return Wheel::PlanePoint(80, 70 * s); };
    shroud.hub = [](double s) { return Wheel::PlanePoint(78, 70 * s); };
    krImpellerGeos geometry;
    krMeshArray blades, hubs, shrouds;
    for (const auto& blade : wheel.MakeBlades()) blades.AddMesh(*blade);
    hubs.AddMesh(*wheel.MakeHub());
    shrouds.AddMesh(*shroud.MakeHub());
    geometry.SetBladeSurfaces(blades);
    geometry.SetHubSurfaces(hubs);
    if (hasShroud) geometry.SetShroudSurfaces(shrouds);
    RoughingJob job;
    job.SetImpellerGeos(geometry);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    // Cuts in one direction only, so each piece starts anew from the leading side.
    impeller.GetCutParams().SetCutDirection(Cuts::CutDirection::CdZigStartFromLeadEdge);
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(8);
    krShapeDepot::krCollisionsReport report;
    ASSERT_EQ(4, job.CalcToolPath(report).GetPassesCount());
    // A path that holds nothing but the first pass, as GetPositions takes whole paths.
    cadcam::krToolPath first(kMetric);
    first.GetChildren().push_back(job.GetToolPath().GetChildren().front());
    int low = 0, middle = 0, high = 0;
    for (const auto& position : cutcheck::GetPositions(first)) {
      // The wheel is 70 high. Cuts below 25 and above 45 are its ends, and what lies between is
      // the bulge, where no cut may be.
      if (!position.isLink) ++(position.tip.z < 25 ? low : position.tip.z < 45 ? middle : high);
    }
    EXPECT_GT(low, 0);
    EXPECT_EQ(0, middle);
    EXPECT_GT(high, 0);
  }
}

// A clamp in the middle of a channel tears a cut. What it leaves of the next one leads, too.
TEST(ImpellerRoughing, FlatTipsLeadBesideTornCutsOfAHub) {
  RoughingJob job;
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  // Eight cuts side by side, so the clamp hits some and leaves room beside it for others.
  impeller.GetCutParams().SetNoCutsPerSection(8);
  impeller.GetCutParams().SetCutDirection(Cuts::CutDirection::CdZigStartFromLeadEdge);
  impeller.GetTiltParams().SetTiltStrategy(krImpellerTiltParams::TiltStrategy::TsFixedLeadLagAngle);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
  const auto hub = Wheel::GetHub(45);
  const auto getPlace = [](double angle, double radius, double height) {
    return Point(radius * std::cos(angle), radius * std::sin(angle), height);
  };
  // A narrow triangle with its point on the hub halfway along, 0.06 radians wide and 25 high at
  // its upper edge.
  AddClamp(getPlace(0.8, hub.x, hub.y), getPlace(0.83, hub.x + 3, hub.y + 25),
           getPlace(0.77, hub.x + 3, hub.y + 25), job);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  int halves = 0;
  double length = 0, sum = 0;
  // Adds up each cut's length, and how much of it leads along the tool's axis. The quotient is the
  // mean sine of the lead.
  for (size_t i = 1; i < positions.size(); ++i) {
    // A cut is judged when the link after it comes. Lengths between 60 and 100 pick the two halves
    // that the clamp has left of a torn one.
    if (positions[i].isLink) {
      if (length > 60 && length < 100) {
        // On average these have to lead by more than 15 degrees, a sine of about 0.26.
        EXPECT_GT(sum / length, std::sin(15 * std::numbers::pi / 180));
        ++halves;
      }
      length = sum = 0;
    } else if (!positions[i - 1].isLink) {
      const Point step = positions[i].tip - positions[i - 1].tip;
      length += step.Length();
      sum += step.Dot(positions[i].axis);
    }
  }
  EXPECT_EQ(halves, 2);
}

// Hosts may hand in one blade only: its channel leads nearly once round the wheel.
TEST(ImpellerRoughing, ClearsAllRoundASingleBlade) {
  for (const auto type : {krImpellerPatternParams::RoughingType::RtFlowline,
                          krImpellerPatternParams::RoughingType::RtAdaptive}) {
    // With one blade, both walls of the channel are its two flanks.
    RoughingJob job(Wheel{.bladeCount = 1});
    job.ClearOneLayer(type);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    const Distance distance(job);
    // Equal limits: only the one height where the ball rests on the hub.
    EXPECT_EQ(CountMissedPlaces(GetBallWays(path), distance, kBallRadius, kBallRadius), 0);
    EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());
  }
}

// From wall to wall round a single blade it's nearly a whole turn, and the way back over the blade is short.
TEST(ImpellerRoughing, ArcsRoundASingleBladeLeadBackOverIt) {
  RoughingJob job(Wheel{.bladeCount = 1});
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  // The turn round the wheel's axis, summed up by direction. Arcs that were cut there and back
  // would give two sums alike.
  double forwards = 0, backwards = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    if (positions[i].isLink) continue;
    const Point &a = positions[i - 1].tip, &b = positions[i].tip;
    // The signed angle between the two places as seen from the axis. It needs no care where atan2
    // jumps by a full turn.
    const double angle = std::atan2(a.x * b.y - a.y * b.x, a.x * b.x + a.y * b.y);
    (angle > 0 ? forwards : backwards) += std::abs(angle);
  }
  // More than 20 radians show that there are several arcs round the wheel. Cuts that go back may
  // make up a tenth of that.
  EXPECT_GT(std::max(forwards, backwards), 20);
  EXPECT_LT(std::min(forwards, backwards), 0.1 * std::max(forwards, backwards));
}

// Unrolled, the channel of a flat cone spans more than half a turn: across it there is no shortest way.
TEST(ImpellerRoughing, ArcsRoundAConeEndAndCanBeStopped) {
  meshtools::test::Wheel cone;
  // The hub narrows from 60 to 30 while it rises by 20, so it is much flatter than a usual wheel.
  cone.hub = [](double s) { return Wheel::PlanePoint(60 - 30 * s, 20 * s); };
  cone.tips = [](double s) { return Wheel::PlanePoint(66 - 30 * s, 9 + 20 * s); };
  cone.twist = 0.3;
  krMeshArray blades, hubs;
  // The first blade alone, so that its channel goes round the whole cone.
  blades.AddMesh(*cone.MakeBlades().front());
  hubs.AddMesh(*cone.MakeHub());
  krImpellerGeos geometry;
  geometry.SetBladeSurfaces(blades);
  geometry.SetHubSurfaces(hubs);
  RoughingJob job;
  job.SetImpellerGeos(geometry);
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
  // Counts how often the job asks whether it may go on, and doesn't stop it.
  Watcher whole;
  job.SetUpdateHandler(whole);
  krShapeDepot::krCollisionsReport report;
  double length = 0;
  for (const auto& [from, to] : GetBallWays(job.CalcToolPath(report))) length += cadcam::Distance(from, to);
  // The cone's surface: 3.14 * 90 * 36.06 is about 10195. At a stepover of 5 that needs a way of
  // about 2039, so the cuts have to be between 1631 and 8156 long.
  const double floor = std::numbers::pi * (60 + 30) * std::hypot(30, 20), stepover = 5;
  EXPECT_GT(length, 0.8 * floor / stepover);
  EXPECT_LT(length, 4 * floor / stepover);
  // Stops the same job after a tenth and after half of the questions. It has to end with an
  // exception, rather than run on or return half a path.
  for (const double share : {0.1, 0.5}) {
    Watcher stopping;
    stopping.stopAt = static_cast<int>(share * whole.questions);
    job.SetUpdateHandler(stopping);
    EXPECT_THROW(job.CalcToolPath(report), misc::krException) << share;
  }
}

// Blades may run out into the hub at one end or at both.
TEST(ImpellerRoughing, ArcsClearWheelsWhoseBladesHaveNoEdges) {
  constexpr int kBlades = 5;
  constexpr uint32_t kRows = 15, kSteps = 61;
  // Height over the length of the blade, both from 0 to 1. The first two are 0 at both ends and 1
  // in the middle, and fins fall from 1 to 0.
  const std::pair<const char*, double (*)(double)> cases[] = {
      {"round from hub to hub", [](double s) { return 2 * std::sqrt(s * (1 - s)); }},
      {"triangles", [](double s) { return 1 - std::abs(2 * s - 1); }},
      {"fins", [](double s) { return 1 - s; }},
  };
  for (const auto& [name, getHeight] : cases) {
    SCOPED_TRACE(name);
    RoughingJob job;
    job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
    krMeshArray blades;
    // The map holds bare pointers, so the meshes are kept in the list below until the distances
    // have been measured.
    std::map<int, const Mesh*> wheel{{-1, job.hub.Get()}};
    meshtools::krMeshes made;
    for (int blade = 0; blade < kBlades; ++blade) {
      // Up one flank and down the other; the last row closes the rim between them.
      made.push_back(meshtools::test::MakeGrid(kRows + 2, 2 * kSteps, true, [&](uint32_t row, uint32_t i) {
        constexpr double kFoot = -0.05, kHalf = 1.2;
        // Runs from 0 to 1 and back again: 60 and 61 both give 1, the far edge, and 0 and 121 both
        // give 0. Along the hub that is from 1.8 to 85.5 degrees.
        const double along = std::min(i, 2 * kSteps - 1 - i) / (kSteps - 1.0), degrees = 1.8 + 83.7 * along;
        // From a little below the hub up to the blade's height at this place. Rows 15 and 16 are
        // equally high.
        const double height = kFoot + (getHeight(along) - kFoot) * std::min(1.0, row / double{kRows});
        const auto p = Wheel::GetHub(degrees) + (Wheel::GetTip(degrees) - Wheel::GetHub(degrees)) * height;
        // Flanks stand 1.2 to each side. In row 16 both meet in the middle, which closes the rim.
        const double side = row > kRows ? 0 : i < kSteps ? kHalf : -kHalf;
        // Blade spacing, twist, and thickness. The last is divided by the radius to make it an
        // angle.
        const double angle = 2 * std::numbers::pi * blade / kBlades + 0.3 * along + side / p.x;
        return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
      }));
      blades.AddMesh(*made.back());
      wheel[blade] = made.back().Get();
    }
    krImpellerGeos geometry = job.GetImpellerGeos();
    geometry.SetBladeSurfaces(blades);
    job.SetImpellerGeos(geometry);
    krShapeDepot::krCollisionsReport report;
    const auto ways = GetBallWays(job.CalcToolPath(report));
    // Hub and blades together, so a ball counts as too near whichever of them it touches.
    const distTool::krDistToolMeshPoint toWheel(wheel);
    const auto getDistance = [&](const Point& p) { return toWheel.GetDistance(p); };
    EXPECT_EQ(CountMissedPlaces(ways, getDistance, kBallRadius, kBallRadius), 0);
    // Ends and middles of all ways are looked at. It starts at the radius, so a larger distance
    // doesn't matter.
    double nearest = kBallRadius;
    for (const auto& [from, to] : ways)
      nearest = std::min({nearest, getDistance(to), getDistance((from + to) / 2)});
    EXPECT_GT(nearest, kBallRadius - job.GetMachParam().GetCutTolerance());
  }
}

// What was found for one channel serves those that are alike, also where the tip rests on the part.
TEST(ImpellerRoughing, FlatMillsGoTheSameArcsInAllChannels) {
  constexpr size_t kChannels = 3;
  RoughingJob job(Wheel{.bladeCount = kChannels, .lean = 0.1});
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
  krShapeDepot::krCollisionsReport report;
  std::vector<cutcheck::Position> positions = cutcheck::GetPositions(job.CalcToolPath(report));
  std::erase_if(positions, [](const cutcheck::Position& position) { return position.isLink; });
  // Cuts come channel by channel, so equal channels have equal shares of the list.
  const size_t count = positions.size() / kChannels;
  ASSERT_GT(count, 100);
  // If this fails, the channels differ in their number of places, and comparing them by index
  // would make no sense.
  ASSERT_EQ(positions.size(), kChannels * count);
  // Radius, height and the axis' slope stay the same when a place is turned round the wheel, so
  // channels can be compared without turning them back.
  const auto measure = [&](size_t i) {
    const Point &tip = positions[i].tip, &axis = positions[i].axis;
    return Point(std::hypot(tip.x, tip.y), tip.z, axis.z);
  };
  double farthest = 0;
  // Each place is compared with the one at the same index in the first channel.
  for (size_t i = count; i < positions.size(); ++i)
    farthest = std::max(farthest, (measure(i) - measure(i % count)).Length());
  EXPECT_LT(farthest, 1e-6);
}

// There the tool finds no way in on the upper layers, and on the lower ones it leans too far to take what is
// left above. The last layer is whole.
TEST(ImpellerRoughing, WarnsOfStockThatStaysBelowAShroud) {
  RoughingJob job({.bladeCount = 1, .thickness = 3.6, .twist = -0.6, .from = 35, .to = 80, .lean = 0.1});
  AddShroud(job);
  job.GetMachParam().SetCutTolerance(0.05);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
  impeller.GetCutParams().SetRestMaterialHandlingMode(Cuts::RestMaterialHandlingMode::RmHmRoughAllLayers);
  // So wide that few cuts are made on each layer, which keeps the job short.
  impeller.GetCutParams().SetStepover(60);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(5.5);
  os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  EXPECT_GT(path.GetPassesCount(), 3);
  for (const Point& place : TakePlaces(warnings.texts)) ExpectUncut(place, path);
  // Exactly one warning, however many layers leave something.
  EXPECT_EQ(warnings.texts, std::vector{kChannelsStayUncut});
}

// On the first layer the ball has no room below the shroud. At the rim that layer lies on the hub already.
TEST(ImpellerRoughing, LayersGoOnBelowAShroud) {
  RoughingJob job(Wheel{.bladeCount = 3, .twist = 0.3, .from = 6, .to = 80});
  AddShroud(job);
  cutcheck::Mill mill = kMill;
  // The mill is changed for this wheel, and ExpectUncut has to get the same one.
  mill.diameter = 9;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
  impeller.GetCutParams().SetRestMaterialHandlingMode(Cuts::RestMaterialHandlingMode::RmHmRoughAllLayers);
  impeller.GetCutParams().SetStepover(30);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(8.3);
  os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  double length = 0;
  for (const auto& [from, to] : GetBallWays(path)) length += cadcam::Distance(from, to);
  // The upper layer finds no room, but the job must not end there: the next one still has to cut.
  EXPECT_GT(length, 100);
  for (const Point& place : TakePlaces(warnings.texts)) ExpectUncut(place, path, mill);
  EXPECT_EQ(warnings.texts, std::vector{kChannelsStayUncut});
}

// The share of the stock that flutes take farther above the tip than that.
double MeasureTakenHighUp(const cadcam::krToolPath& path, double highest) {
  // Like CutStock, it takes points off a cloud, but it counts those that were met high up the
  // flutes. Rings have a point every 10, as a share needs no dense cloud.
  std::vector<Point> stock = SampleStock(0, 10);
  size_t taken = 0, takenHighUp = 0;
  Point last;
  for (const cutcheck::Position& position : cutcheck::GetPositions(path)) {
    const Point way = position.tip - last;
    // A link takes nothing. Moves shorter than 1.5 give no step.
    const int steps = position.isLink ? 0 : static_cast<int>(way.Length() / 1.5);
    for (int k = 1; k <= steps; ++k) {
      const Point center = last + way * k / steps + position.axis * kBallRadius;
      std::erase_if(stock, [&](const Point& p) {
        const double height = (p - center).Dot(position.axis);
        // Height is measured from the ball's centre here, so the flutes end one radius earlier.
        // Below the centre the distance to it counts.
        if (height > kMill.fluteLength - kBallRadius ||
            cadcam::Distance(p, center + position.axis * std::max(height, 0.0)) > kBallRadius)
          return false;
        ++taken;
        // Adding the radius gives the height above the tip, which the limit refers to.
        takenHighUp += height + kBallRadius > highest;
        return true;
      });
    }
    // After moves too short for a step the old place is kept, so that they add up: three of 0.6
    // are taken as one of 1.8.
    if (steps > 0 || position.isLink) last = position.tip;
  }
  // If nothing was taken, 0 / 0 is no number, and a comparison with it fails the caller's test.
  return static_cast<double>(takenHighUp) / static_cast<double>(taken);
}

// The ball has no room on the upper layers where flutes that come from below have.
TEST(ImpellerRoughing, FlutesDontTakeSeveralLayersAtOnceBelowAShroud) {
  RoughingJob job(Wheel{.bladeCount = 3, .twist = 0.3});
  AddShroud(job);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
  impeller.GetCutParams().SetRestMaterialHandlingMode(Cuts::RestMaterialHandlingMode::RmHmRoughAllLayers);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(4);
  job.GetMachParam().SetCutTolerance(0.05);
  krShapeDepot::krCollisionsReport report;
  // Layers are 4 apart. At most 3 percent of the stock may be taken more than three ball radii up
  // the flutes.
  EXPECT_LT(MeasureTakenHighUp(job.CalcToolPath(report), 3 * kBallRadius), 0.03);
}

// Below a shroud the tool reaches no cut from end to end.
TEST(ImpellerRoughing, ClosedChannelsThatAreAlikeHaveTheSameCuts) {
  constexpr int kChannels = 3;
  RoughingJob job(Wheel{.bladeCount = kChannels, .twist = 0.3});
  // The shroud's mesh is needed again below, where the distance keeps a pointer to it.
  const auto shroud = AddShroud(job);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
  impeller.GetCutParams().SetStepover(15);
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  Distance distance(job);
  // The tool's body is compared with the shroud alone here, which is what it has to pass beside.
  distance.tool.emplace(std::map<int, const Mesh*>{{0, shroud.Get()}});
  EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());

  // How the tool leans at the ends of cuts, which tell where it found room.
  std::vector<Point> ends;
  const std::vector<cutcheck::Position> positions = cutcheck::GetPositions(path);
  // Where cut and link change, a cut starts or ends. Radius, height and slope are kept, as these
  // are equal in equal channels.
  for (size_t i = 1; i < positions.size(); ++i) {
    const auto& [tip, axis] = std::tie(positions[i].tip, positions[i].axis);
    if (positions[i].isLink != positions[i - 1].isLink)
      ends.emplace_back(std::hypot(tip.x, tip.y), tip.z, axis.z);
  }
  ASSERT_GT(ends.size(), 10 * kChannels);
  // An end counts if at least three lie within 1e-3 of it, itself included: one for each channel.
  const auto isInAll = [&](const Point& end) {
    return std::ranges::count_if(ends, [&](const Point& other) { return (other - end).Length() < 1e-3; }) >=
           kChannels;
  };
  // Where another channel seems to have more room, it is looked at by itself.
  EXPECT_GT(std::ranges::count_if(ends, isInAll), ends.size() / 2);
}

// The ball for which cuts are made clears blades that twist or lean where a flat tip below it doesn't. Up
// along its axis the mill would leave most of the wall.
TEST(ImpellerRoughing, FlatMillsGoAsideRatherThanToLeapUpBlades) {
  using Type = krImpellerPatternParams::RoughingType;
  // Seven twisted blades for arcs, and nine that also lean for cuts along the channel.
  for (const auto& [type, wheel] : {std::pair{Type::RtAdaptive, Wheel{.bladeCount = 7}},
                                    {Type::RtFlowline, Wheel{.bladeCount = 9, .lean = 0.15}}}) {
    SCOPED_TRACE(wheel.bladeCount);
    RoughingJob job(wheel);
    job.ClearOneLayer(type);
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    const auto positions = cutcheck::GetPositions(path);
    double length = 0, rising = 0, leap = 0, longestLeap = 0;
    for (size_t i = 1; i < positions.size(); ++i) {
      if (positions[i].isLink) continue;
      const Point way = positions[i].tip - positions[i - 1].tip;
      // How far the move goes up the tool's own axis, negative on the way down.
      const double rise = way.Dot(positions[i].axis);
      length += way.Length();
      // Steeper than about 45 degrees, up or down. All such moves together may be 1 percent of the
      // way.
      if (std::abs(rise) > 0.7 * way.Length()) rising += way.Length();
      // Steep moves up that follow each other are one leap, and any other cut ends it. Otherwise a
      // leap in many small moves would not show.
      leap = rise > 0.9 * way.Length() ? leap + rise : 0;
      longestLeap = std::max(longestLeap, leap);
    }
    EXPECT_LT(rising, 0.01 * length);
    EXPECT_LT(longestLeap, 0.5);
  }
}

// Where blades end side by side, none of the channels has the room in front of all others.
TEST(ImpellerRoughing, ChannelsEndWithTheBladesThoughTheseDifferALittle) {
  RoughingJob job(Wheel{.bladeCount = 3, .to = 80});
  krMeshArray blades;
  for (int blade = 0; blade < 3; ++blade)
    blades.AddMesh(*Wheel{.bladeCount = 3, .to = 80 + 0.01 * blade}.MakeBlade(blade));
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(blades);
  job.SetImpellerGeos(geometry);
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  ASSERT_FALSE(positions.empty());
  double angle = 0, widest = 0;  // on from the cut's start
  for (size_t i = 1; i < positions.size(); ++i) {
    const Point &a = positions[i - 1].tip, &b = positions[i].tip;
    // Adds up the turn along one cut, and starts again after each link. A channel between three
    // blades spans about 2.1 radians, so a cut that turns by more than half a turn has gone round
    // in front of the blades.
    angle = positions[i].isLink ? 0 : angle + std::atan2(a.x * b.y - a.y * b.x, a.x * b.x + a.y * b.y);
    widest = std::max(widest, std::abs(angle));
  }
  EXPECT_LT(widest, std::numbers::pi);
}

// The blades' flanks are cut after each level, a little above it.
TEST(ImpellerRoughing, FinishesWallsAfterArcs) {
  RoughingJob job;
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  krShapeDepot::krCollisionsReport report;
  impeller.GetAdaptiveParams().SetPreFinishFlg(true);
  impeller.GetAdaptiveParams().SetPreFinishLift(0.5);
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  ASSERT_EQ(path.GetPassesCount(), 1);
  // Arcs for five channels, and one cut for each of the ten flanks.
  EXPECT_EQ(path.GetChildren().front()->GetChildren().size(), 5 + 10);
  const Distance distance(job);
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
  // The lift keeps wall cuts off the floor, and they have to stay off the part like all others.
  EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());
}

// Where they leap from one side of an edge to the other, too: walls that are cut afterwards change nothing.
TEST(ImpellerRoughing, FlatMillsGoTheSameArcsIfTheWallsFollow) {
  RoughingJob job(
      Wheel{.bladeCount = 3, .thickness = 1.8, .twist = 0.1, .to = 77, .fillet = 2.2, .lean = -0.2});
  job.ClearOneLayer(krImpellerPatternParams::RoughingType::RtAdaptive);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  krShapeDepot::krCollisionsReport report;
  // Returns the tips of cuts alone, in their order, so that both runs can be compared place by
  // place.
  const auto getTips = [&] {
    std::vector<Point> tips;
    for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
      if (!position.isLink) tips.push_back(position.tip);
    }
    return tips;
  };
  const std::vector<Point> arcs = getTips();
  impeller.GetAdaptiveParams().SetPreFinishFlg(true);
  std::vector<Point> all = getTips();
  // The walls have to add something. This also makes sure that the cut below shortens the list.
  ASSERT_GT(all.size(), arcs.size());
  all.resize(arcs.size());
  // Arcs come before the walls, so the first places have to be the very same numbers, not just
  // close to them.
  EXPECT_TRUE(all == arcs);
}

// Between the splitters' inner ends the ball finds no way through.
TEST(ImpellerRoughing, HubsAreFinishedOnBothSidesOfNarrowPlaces) {
  RoughingJob job;
  krMeshArray blades;
  std::vector<meshtools::krMeshPointer> meshes;
  std::map<int, const Mesh*> surfaces{{0, job.hub.Get()}};
  for (int blade = 0; blade < 15; ++blade) {
    // Three blades go all the way, and between them stand twelve splitters that end at 68 degrees.
    // All of them wind at the same rate.
    const bool isSplitter = blade % 5 > 0;
    const double to = isSplitter ? 68 : 85.5;
    meshes.push_back(
        Wheel{.bladeCount = 15, .thickness = 5.8, .twist = 0.012 * to, .to = to}.MakeBlade(blade));
    blades.AddMesh(*meshes.back());
    surfaces[blade + 1] = meshes.back().Get();
  }
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(blades);
  job.SetImpellerGeos(geometry);
  Distance distance(job);
  // The distance has to know the new blades, as the job's own are gone. The meshes are kept alive
  // by the list above.
  distance.tool.emplace(surfaces);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
  // Once along the channels, and once round the wheel, where the narrow places lie differently in
  // the cuts.
  for (const auto direction :
       {Cuts::CutDirection::CdZigStartFromLeadEdge, Cuts::CutDirection::CdHelicalStartFromTrailingEdge}) {
    impeller.GetCutParams().SetCutDirection(direction);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    const auto ways = GetBallWays(path);
    // A hundredth above the radius: right at it, rounding would decide whether the ball has room.
    EXPECT_EQ(CountMissedPlaces(ways, distance, kBallRadius + 0.01, kBallRadius + 0.01), 0);
    double room = kBallRadius;
    // Starts and middles of all ways. The least distance may fall short of the radius by the
    // tolerance.
    for (const auto& [from, to] : ways) room = std::min({room, distance(from), distance((from + to) / 2)});
    EXPECT_GT(room, kBallRadius - job.GetMachParam().GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, distance), job.GetMachParam().GetCutTolerance());
  }
}

// Of the places where a ball as wide as the tool would touch the hub, the share that a flat tip passes at
// more than this distance.
double MeasureHubLeft(const cadcam::krToolPath& path, const Distance& distance, double radius, double limit) {
  // Keeps only moves that are cuts at both ends, since a tip that comes down through a link hasn't
  // passed along the hub.
  std::vector<std::pair<cutcheck::Position, cutcheck::Position>> moves;
  const auto positions = cutcheck::GetPositions(path);
  for (size_t i = 1; i < positions.size(); ++i) {
    if (!positions[i].isLink && !positions[i - 1].isLink) moves.emplace_back(positions[i - 1], positions[i]);
  }
  int left = 0, all = 0;
  for (double degrees = 8; degrees <= 80; degrees += 8) {
    const auto hub = Wheel::GetHub(degrees);
    for (double angle = 0; angle < 2 * std::numbers::pi; angle += 2.5 / hub.x) {
      const Point place(hub.x * std::cos(angle), hub.x * std::sin(angle), hub.y);
      // A ball that touches the hub here would be in a blade or its fillet, so a tool of that
      // width isn't expected to get here. The 2 percent allow for the facets of the meshes.
      if (distance(place + Wheel::GetWayFromHub(place).second * radius) < 0.98 * radius) continue;
      ++all;
      left += std::ranges::none_of(moves, [&](const auto& move) {
        const Point way = move.second.tip - move.first.tip;
        // The nearest place of the tip's centre on this move, which may be one without length.
        const double t =
            std::clamp((place - move.first.tip).Dot(way) / std::max(way.SquaredLength(), 1e-12), 0.0, 1.0);
        const Point toTip = place - move.first.tip - way * t;
        const double height = toTip.Dot(move.second.axis);
        // Distance to a disc: how far the place is below the tip, and how far beyond its rim. With
        // radius 4, a place 0.3 below and 4.4 aside is 0.5 away, which is less than 0.15 * 4 =
        // 0.6, so it counts as passed. Places above the tip and within the radius are at 0.
        return std::hypot(std::min(height, 0.0),
                          std::max((toTip - move.second.axis * height).Length() - radius, 0.0)) < limit;
      });
    }
  }
  return left / static_cast<double>(all);
}

// A flat tip that leans aside with a blade stands on its rim. Leaning forwards, too, it reaches the hub below
// the blade all the same. Where it may not, the job has to say that something stays.
TEST(ImpellerRoughing, FlatTipsReachTheHubBelowBladesThatLean) {
  constexpr double kRadius = 4;
  // The last case has the same strong lean as the one before, but may not lead at all.
  const struct {
    double lean, maxLead;
  } cases[] = {{0.2, 90}, {0.5, 90}, {0.5, 0}};
  for (const auto& [lean, maxLead] : cases) {
    RoughingJob job(Wheel{.lean = lean});
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetTiltParams().SetMaxLeadAngle(maxLead);
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
    cutcheck::Mill mill = kMill;
    mill.diameter = 2 * kRadius;
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(mill)));
    os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    const double left = MeasureHubLeft(job.CalcToolPath(report), Distance(job), kRadius, 0.15 * kRadius);
    // Something is left exactly where leading is forbidden, and even there it has to be less than
    // 5 percent.
    EXPECT_EQ(left > 0, maxLead == 0);
    EXPECT_LT(left, 0.05);
    // One warning if something stays, and none if nothing does.
    ASSERT_EQ(warnings.texts.size(), left > 0);
    for (const Point& place : TakePlaces(warnings.texts))
      EXPECT_NEAR(Wheel::GetWayFromHub(place).first, 0, 0.05);
    // The places are off by now, but the sentence goes on with more than is compared here.
    for (const std::wstring& text : warnings.texts)
      EXPECT_TRUE(text.starts_with(L"The tool's flat tip leaves")) << misc::ToNarrowString(text);
  }
}

// Over a narrow groove the tip may touch one edge, and have the other one in the tool.
TEST(ImpellerRoughing, FlatTipsStayOffTheEdgesOfGrooves) {
  // Rows are a quarter of a degree apart, so both edges of the groove fall on a row.
  constexpr uint32_t kRows = 361, kAround = 180;
  constexpr double kFrom = 66.25, kTo = 70.75;  // the edges, in degrees along the hub
  cutcheck::Mill mill = kMill;
  mill.diameter = 7.3;
  mill.fluteLength = 28;
  RoughingJob job(Wheel{.bladeCount = 1, .thickness = 2.13, .twist = 0.522, .to = 78.3, .lean = -0.067});
  job.GetMachParam().SetCutTolerance(0.03);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
  impeller.GetCutParams().SetStepover(1.97);
  impeller.GetCutParams().SetCutDirection(Cuts::CutDirection::CdZigStartFromLeadEdge);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(mill)));
  const auto hub = meshtools::test::MakeGrid(kRows, kAround, true, [](uint32_t i, uint32_t j) {
    const double degrees = 90.0 * i / (kRows - 1), angle = 2 * std::numbers::pi * j / kAround;
    // The edges themselves stay at full height. Rows from 66.5 to 70.5 are sunk by 2.5, so the
    // walls are steep but not upright.
    const double depth = degrees > kFrom && degrees < kTo ? 2.5 : 0;
    const Wheel::PlanePoint along = Wheel::GetHub(degrees + 0.01) - Wheel::GetHub(degrees - 0.01);
    const auto p = Wheel::GetHub(degrees) - Wheel::PlanePoint(along.y, -along.x).Normalized() * depth;
    return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
  });
  krMeshArray hubs;
  hubs.AddMesh(*hub);
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetHubSurfaces(hubs);
  job.SetImpellerGeos(geometry);
  // Four rows a degree: 65.75 degrees is row 263, which starts at point 263 * 180.
  const auto getRow = [&](double degrees) {
    return hub->GetPoints().begin() + lround(4 * degrees) * kAround;
  };
  // Rows from 65.75 up to 71.5 degrees, 24 of them: both edges, the groove, and a little of the
  // hub beside it.
  const std::vector<Point> edges(getRow(kFrom - 0.5), getRow(kTo + 1));
  krShapeDepot::krCollisionsReport report;
  double deepest = 0;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    if (position.isLink) continue;
    for (const Point& point : edges) {
      const Point way = point - position.tip;
      const double height = way.Dot(position.axis);
      // A place can't be deeper in the tool than it is high above the flat tip, so lower ones
      // change nothing.
      if (height < deepest || height > mill.fluteLength) continue;
      deepest = std::max(deepest, std::min(height, mill.diameter / 2 - way.Cross(position.axis).Length()));
    }
  }
  EXPECT_LT(deepest, 1.1 * job.GetMachParam().GetCutTolerance());
}

// A ball stands for the tip until the tool is lowered onto the hub. Its corner is a ring of balls.
TEST(ImpellerRoughing, FlatTipsStayOffHubAndBlades) {
  // The flat within the corner has a radius of 4 - 2 = 2. The ring below is made from these
  // numbers, too.
  const cutcheck::Mill mill{.diameter = 8,
                            .fluteLength = 20,
                            .cornerRadius = 2,
                            .shankLength = 30,
                            .holderLength = 100,
                            .holderDiameter = 30};
  RoughingJob job;
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
  impeller.GetCutParams().SetCutsPerSectionMode(Cuts::CutsPerSectionMode::CpsFixedCount);
  impeller.GetCutParams().SetNoCutsPerSection(4);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(mill), mill.cornerRadius));
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  const Distance distance(job);
  // A second distance that knows the hub alone, to tell cuts that rest on it from those that touch
  // a blade.
  Distance toHub(job);
  toHub.tool.emplace(std::map<int, const Mesh*>{{0, job.hub.Get()}});
  double deepest = 0, touching = 0, onHub = 0, all = 0;
  const auto positions = cutcheck::GetPositions(path);
  for (size_t i = 1; i < positions.size(); ++i) {
    const cutcheck::Position& position = positions[i];
    if (position.isLink || positions[i - 1].isLink) continue;
    const double way = (position.tip - positions[i - 1].tip).Length();
    // A ball of the corner's size in the middle of the tip, and after it the ring of such balls at
    // the rim. The larger value is the tool's depth, and negative ones mean that it stands clear.
    const double disc = mill.cornerRadius - distance(position.tip + position.axis * mill.cornerRadius);
    const double depth =
        std::max(disc, MeasureRingGouge(position, 0, mill.diameter / 2, mill.cornerRadius, distance));
    deepest = std::max(deepest, depth);
    all += way;
    // Weighted by length: on 80 percent of the way the tip has to be within 0.02 of the part, or
    // it wasn't lowered far enough.
    if (depth > -0.02) touching += way;
    // Its cuts beside the blades, too.
    if (MeasureRingGouge(position, 0, mill.diameter / 2, mill.cornerRadius, toHub) > -0.1) onHub += way;
  }
  EXPECT_LT(deepest, job.GetMachParam().GetCutTolerance());
  EXPECT_GT(touching, 0.8 * all);
  EXPECT_GT(onHub, 0.7 * all);
  // The holder comes down with the tip.
  EXPECT_LT(MeasureBodyGouge(path, distance, mill), job.GetMachParam().GetCutTolerance());

  // Something beside the corner, where the ball has room.
  const auto lowered = std::find_if(positions.begin() + positions.size() / 2, positions.end(),
                                    [](const auto& position) { return !position.isLink; });
  ASSERT_NE(lowered, positions.end());
  // At 0.3 up and 2.9 aside this is hypot(0.9, 1.7) = 1.92 from the corner's centre, and so just
  // inside its radius of 2. A ball as wide as the tool is only 1.52 wide to each side at that
  // height.
  const Point side = cadcam::GetPerpendicular(lowered->axis),
              place = lowered->tip + lowered->axis * 0.3 + side * 2.9;
  const Mesh clamp = AddClamp(place, place + side, place + side - lowered->axis, job);
  Distance toClamp(job);
  toClamp.tool.emplace(std::map<int, const Mesh*>{{0, &clamp}});
  // The new path has to give way to the clamp. Links count here as well, as the loop doesn't leave
  // them out.
  double intoClamp = 0;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    intoClamp =
        std::max(intoClamp, MeasureRingGouge(position, 0, mill.diameter / 2, mill.cornerRadius, toClamp));
  }
  EXPECT_LT(intoClamp, 2 * job.GetMachParam().GetCutTolerance());
}

}  // namespace
