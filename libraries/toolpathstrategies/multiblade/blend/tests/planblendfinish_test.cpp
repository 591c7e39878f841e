// Cuts in the corner between an upright blade and a level hub, where all distances are known.
#include "toolpathstrategies/multiblade/blend/planblendfinish.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "params/krimpellerblendfinishparams.h"

namespace {

using namespace RotConfSpace;
using Params = krImpellerBlendFinishParams;
using Range = Params::RangeDeterminationMode;
using Sequencing = Params::SequencingMode;
using Spreading = Params::SpreadingDeterminationMode;
using Curves = krBlendFinishInput::Curves;

constexpr double kBladeHeight = 30;  // over the ball in the corner
constexpr double kTolerance = 0.01;

cadcam::kr3dPolyLine<double> MakeLine(double x, double z) {
  cadcam::kr3dPolyLine<double> line;
  for (int i = 0; i <= 10; ++i) line.AddPoint({x, 10.0 * i, z});
  return line;
}

struct BlendFinish : testing::Test {
  BlendFinish() {
    params.SetStepover(1);
    input.toolRadius = 3;
    input.impellerSize = 100;
    input.cutTolerance = kTolerance;
    input.getCurves = [&](double offset) {
      ++layers;
      if (offset > kBladeHeight) return Curves();
      const double r = input.toolRadius, up = std::max(offset, 0.0), away = std::max(-offset, 0.0);
      return Curves{MakeLine(r + away, r + up), MakeLine(0, r + up), MakeLine(r + away, 0)};
    };
    input.getReferenceCurves = [&] {
      const double r = referenceRadius;
      return Curves{MakeLine(r, r), MakeLine(0, r), MakeLine(r, 0)};
    };
    input.getReferenceRise = [] { return 0.0; };
  }
  void SetRange(Range range, Spreading spreading) {
    params.SetBladeRangeDeterminationMode(range);
    params.SetHubRangeDeterminationMode(range);
    params.SetBladeSpreadingDeterminationMode(spreading);
    params.SetHubSpreadingDeterminationMode(spreading);
  }
  // The blade leans over the hub by this angle. Gives how far beyond the fillet's end the ball of a layer
  // stands on the hub: as near as that end and the blade let it come.
  std::function<double(double)> SetLargeFillet(double fillet, double lean) {
    input.filletRadius = fillet;
    const double r = input.toolRadius;
    const auto getPlace = [=](double radius, double height) {
      return std::max(std::sqrt(radius * radius - height * height),
                      (radius - fillet - (fillet - height) * std::sin(lean)) / std::cos(lean));
    };
    input.getCurves = [=, onBlade = input.getCurves](double offset) {
      if (offset >= 0) return onBlade(offset);
      const double x = getPlace(r - offset, r);
      return Curves{MakeLine(x, r), MakeLine(0, 0), MakeLine(x, 0)};
    };
    input.getReferenceCurves = [=, this] {
      const double radius = referenceRadius, x = getPlace(radius, radius);
      return Curves{MakeLine(x, radius), MakeLine(x - radius * std::cos(lean), radius * (1 + std::sin(lean))),
                    MakeLine(x, 0)};
    };
    return [=](double offset) { return getPlace(r - offset, r); };
  }
  // From the top of the blade to the hub.
  std::vector<double> GetOffsets() {
    params.SetSequencingMode(Sequencing::SeqSteepFirst);
    std::vector<double> offsets;
    for (const krBlendCut& cut : PlanBlendFinish(params, input)) offsets.push_back(cut.offset);
    return offsets;
  }

  Params params{measures::krUnitsFactory::Metric};
  krBlendFinishInput input;
  double referenceRadius = 0;
  int layers = 0;
};

void ExpectOffsets(const std::vector<double>& offsets, const std::vector<double>& expected,
                   const char* name) {
  ASSERT_EQ(offsets.size(), expected.size()) << name;
  for (size_t i = 0; i < offsets.size(); ++i) EXPECT_NEAR(offsets[i], expected[i], 0.05) << name << i;
}

TEST_F(BlendFinish, CutsCoverTheirRange) {
  params.SetBladeCutCount(3);
  params.SetHubCutCount(2);
  SetRange(Range::RdmCutCount, Spreading::SdmCutCount);
  ExpectOffsets(GetOffsets(), {3, 2, 1, 0, -1, -2}, "count");

  params.SetBladeMaxOffset(2.5);
  params.SetHubMaxOffset(1.5);
  SetRange(Range::RdmMaxOffset, Spreading::SdmStepover);
  ExpectOffsets(GetOffsets(), {2, 1, 0, -1}, "largest offset");
  SetRange(Range::RdmMaxOffset, Spreading::SdmCutCount);
  ExpectOffsets(GetOffsets(), {1.67, 0.83, 0, -0.75, -1.5}, "spread over the largest offset");

  // The larger ball touches blade and hub 4 further out.
  referenceRadius = 7;
  params.SetBladeOverlap(1.2);
  SetRange(Range::RdmReferenceTool, Spreading::SdmStepover);
  ExpectOffsets(GetOffsets(), {5, 4, 3, 2, 1, 0, -1, -2, -3, -4}, "reference tool");
  input.getReferenceRise = [] { return 3.0; };
  EXPECT_NEAR(GetOffsets().front(), 5 + 3, 0.1);
  EXPECT_NEAR(GetOffsets().back(), -4, 0.1);
  input.getReferenceRise = [] { return 0.0; };
  SetRange(Range::RdmReferenceTool, Spreading::SdmCutCount);
  ExpectOffsets(GetOffsets(), {3.47, 1.73, 0, -2, -4}, "spread over the reference tool's range");
}

// The larger ball touches a blade that goes on above the real one.
TEST_F(BlendFinish, CutsAreSpreadUpToTheBladesTop) {
  referenceRadius = 40;
  params.SetBladeCutCount(3);
  params.SetHubCutCount(1);
  SetRange(Range::RdmReferenceTool, Spreading::SdmCutCount);
  ExpectOffsets(GetOffsets(), {20, 10, 0, -37}, "spread");
}

// Balls touch one side of a leaning blade farther up. Through a thin blade that line is nearer than the one
// on the own side.
TEST_F(BlendFinish, EachSideOfAThinBladeHasItsLine) {
  const auto makeCurves = [](double radius, double up, double away) {
    cadcam::kr3dPolyLine<double> centers, bladeContacts, hubContacts;
    const auto add = [&](double y, double angle) {
      const double height = (radius + up) * (1.3 - 0.3 * std::cos(angle));
      const auto get = [&](double x, double z) {
        return cadcam::krTPoint3d<double>(x * std::cos(angle), y + x * std::sin(angle), z);
      };
      centers.AddPoint(get(0.2 + radius + away, height));
      bladeContacts.AddPoint(get(0.2, height));
      hubContacts.AddPoint(get(0.2 + radius + away, 0));
    };
    for (int i = 0; i <= 10; ++i) add(10 * i, 0);
    for (int i = 1; i < 20; ++i) add(100, mathdef::kPi * i / 20);
    for (int i = 10; i >= 0; --i) add(10 * i, mathdef::kPi);
    return Curves{centers, bladeContacts, hubContacts};
  };
  input.getCurves = [&](double offset) {
    return makeCurves(input.toolRadius, std::max(offset, 0.0), std::max(-offset, 0.0));
  };
  input.getReferenceCurves = [&] { return makeCurves(referenceRadius, 0, 0); };
  referenceRadius = input.toolRadius + 4;
  params.SetStepover(7);
  params.SetBladeCutCount(4);
  params.SetHubRangeDeterminationMode(Range::RdmCutCount);
  // With the one in the corner there are four: 0, 1, 2 and 3 quarters of the way to the line.
  const double highest = GetOffsets().front();
  EXPECT_GT(highest, 2.95);
  EXPECT_LT(highest, 4);
}

// Where the blade ends the tool touches the hub alone. The blade's line then tells nothing about the hub's.
TEST_F(BlendFinish, EndsAtTheLineOnTheHubWhereTheBladesLineHasAGap) {
  referenceRadius = 7;
  SetRange(Range::RdmReferenceTool, Spreading::SdmStepover);
  const std::vector<double> whole = GetOffsets();
  input.getReferenceCurves = [&] {
    const double r = referenceRadius;
    Curves curves{MakeLine(r, r), {}, MakeLine(r, 0)};
    for (int i = 0; i <= 5; ++i) curves.bladeContacts.AddPoint({0, 10.0 * i, r});
    curves.bladeContacts.AddPoint({20, 60, r});
    return curves;
  };
  ExpectOffsets(GetOffsets(), whole, "with a gap");
}

// Contacts jump to and fro on a mesh, so that ways over finer layers are longer.
TEST_F(BlendFinish, ReachesTheReferenceToolsLineWhereContactsJump) {
  const auto getHeight = [](double offset) {
    return offset + 0.1 * offset * offset + 1.4 * std::abs(std::sin(mathdef::kPi * offset));
  };
  input.getCurves = [&](double offset) {
    const double r = input.toolRadius, up = std::max(offset, 0.0), away = std::max(-offset, 0.0);
    return Curves{MakeLine(r + away, r + up), MakeLine(0, r + getHeight(up)), MakeLine(r + away, 0)};
  };
  referenceRadius = 11;
  SetRange(Range::RdmReferenceTool, Spreading::SdmStepover);
  EXPECT_GT(input.toolRadius + getHeight(GetOffsets().front()), 11 - 1.2);
}

TEST_F(BlendFinish, OneSideFollowsTheOther) {
  SetRange(Range::RdmMaxOffset, Spreading::SdmStepover);
  params.SetBladeRangeDeterminationMode(Range::RdmSameAsOtherSide);
  params.SetBladeMaxOffset(3.5);
  params.SetHubMaxOffset(1.5);
  ExpectOffsets(GetOffsets(), {3, 2, 1, 0, -1, -2, -3}, "both");

  SetRange(Range::RdmSameAsOtherSide, Spreading::SdmCutCount);
  params.SetBladeCutCount(1);
  params.SetHubCutCount(2);
  ExpectOffsets(GetOffsets(), {6, 3, 0, -3, -6}, "neither has a range: a ball's radius apart");
}

TEST_F(BlendFinish, NoCutLiesAboveTheBlade) {
  SetRange(Range::RdmMaxOffset, Spreading::SdmStepover);
  params.SetStepover(4);
  params.SetBladeMaxOffset(1000);
  params.SetHubMaxOffset(5);
  const std::vector<double> offsets = GetOffsets();
  ASSERT_GT(offsets.size(), 7);
  EXPECT_LE(offsets.front(), kBladeHeight);
  EXPECT_GT(offsets.front(), kBladeHeight - 7);
  EXPECT_LT(layers, 50);
  params.SetStepover(0.1);
  EXPECT_NEAR(GetOffsets().front(), kBladeHeight, 0.2);
}

// On each facet of the blade the ball touches only its middle. Between fine layers it jumps there somewhere.
TEST_F(BlendFinish, FineStepoversMakeNoMoreCutsOnFacets) {
  constexpr double kFacet = 0.4, kHighest = 10;
  input.getCurves = [&](double offset) {
    if (offset > kBladeHeight) return Curves();
    const double r = input.toolRadius, up = std::max(offset, 0.0), away = std::max(-offset, 0.0);
    Curves curves{MakeLine(r + away, r + up), {}, MakeLine(r + away, 0)};
    for (int i = 0; i <= 10; ++i) {
      const double shift = kFacet * i / 10;
      curves.bladeContacts.AddPoint({0, 10.0 * i, r + std::round((up + shift) / kFacet) * kFacet - shift});
    }
    return curves;
  };
  SetRange(Range::RdmMaxOffset, Spreading::SdmStepover);
  params.SetBladeMaxOffset(kHighest);
  params.SetHubMaxOffset(0);
  for (const double stepover : {0.5, 0.15, 0.05}) {
    params.SetStepover(stepover);
    const std::vector<double> offsets = GetOffsets();
    EXPECT_LT(offsets.size(), 1.3 * kHighest / stepover) << stepover;
    EXPECT_GT(offsets.front(), kHighest - 1.1 * stepover) << stepover;
  }
}

TEST_F(BlendFinish, CutsComeInTheirOrder) {
  SetRange(Range::RdmCutCount, Spreading::SdmCutCount);
  params.SetBladeCutCount(2);
  params.SetHubCutCount(2);  // 2 1 | 0 -1 -2
  const std::pair<Sequencing, std::vector<double>> cases[] = {
      {Sequencing::SeqInsideOut, {1, 2, 0, -1, -2}},    {Sequencing::SeqOutsideIn, {2, 1, -2, -1, 0}},
      {Sequencing::SeqSteepLast, {-2, -1, 0, 1, 2}},    {Sequencing::SeqSteepFirst, {2, 1, 0, -1, -2}},
      {Sequencing::SeqInsideOutAlt, {0, 1, -1, 2, -2}}, {Sequencing::SeqOutsideInAlt, {-2, 2, -1, 1, 0}},
  };
  for (const auto& [sequencing, expected] : cases) {
    params.SetSequencingMode(sequencing);
    std::vector<double> offsets;
    for (const krBlendCut& cut : PlanBlendFinish(params, input)) offsets.push_back(std::round(cut.offset));
    EXPECT_EQ(offsets, expected) << static_cast<int>(sequencing);
  }
}

// Steps over the fillet's arc, over its end and on over the hub are as wide as the stepover: the geometric
// mean of what centre and contact go. As much stays between two cuts there as on the hub.
TEST_F(BlendFinish, LargeFilletsAreCutInsideToo) {
  SetLargeFillet(10, 0);
  const double fillet = input.filletRadius - input.toolRadius;
  SetRange(Range::RdmCutCount, Spreading::SdmCutCount);
  params.SetHubCutCount(12);
  params.SetSequencingMode(Sequencing::SeqSteepFirst);
  // From the middle of the fillet's arc.
  double lastCenter = 0, lastContact = 0;
  int count = 0;
  for (const krBlendCut& cut : PlanBlendFinish(params, input)) {
    if (cut.offset > 0 && !cut.filletShare) continue;
    double x;  // beyond the fillet's end
    if (cut.filletShare) {
      x = input.toolRadius - *cut.filletShare * (std::sqrt(0.5) * fillet + input.toolRadius);
      // A cut made at the offset lies there, too.
      EXPECT_NEAR(cut.offset,
                  x < 0 ? fillet - std::sqrt(fillet * fillet - x * x)
                        : input.toolRadius - std::hypot(x, input.toolRadius),
                  1e-9);
    } else {
      x = std::sqrt(std::pow(input.toolRadius - cut.offset, 2) - std::pow(input.toolRadius, 2));
    }
    const double angle = mathdef::kPi / 4 + std::asin(std::clamp(x / fillet, -1.0, 0.0));
    const double center = fillet * angle + std::max(x, 0.0);
    const double contact = input.filletRadius * angle + std::max(x, 0.0);
    EXPECT_NEAR(std::sqrt((center - lastCenter) * (contact - lastContact)),
                params.GetStepover() - (count == 0 ? kTolerance : 0), 1e-9)
        << count;
    lastCenter = center;
    lastContact = contact;
    ++count;
  }
  EXPECT_EQ(count, 12);
}

// Below a blade that leans far, a little more offset leads far over the hub.
TEST_F(BlendFinish, CutsBesideLargeFilletsKeepTheStepoverUpToTheReferenceToolsLine) {
  referenceRadius = 8;
  params.SetBladeRangeDeterminationMode(Range::RdmCutCount);
  params.SetHubSpreadingDeterminationMode(Spreading::SdmStepover);
  params.SetSequencingMode(Sequencing::SeqSteepFirst);
  for (const double lean : {0.0, 0.5, 0.9}) {
    const auto getPlace = SetLargeFillet(4, lean);
    double last = input.toolRadius;
    for (const krBlendCut& cut : PlanBlendFinish(params, input)) {
      if (cut.filletShare || cut.offset >= 0) continue;
      EXPECT_LT(getPlace(cut.offset) - last, 1.1 * params.GetStepover()) << lean;
      last = getPlace(cut.offset);
    }
    const double line = 4 * std::tan(lean / 2 + mathdef::kPi / 4);
    EXPECT_NEAR(last, line - params.GetStepover() / 2, 0.6 * params.GetStepover()) << lean;
  }
}

// A blade that leans out at one end only, where the cuts lie farther apart.
TEST_F(BlendFinish, StepsAreMeasuredWhereTheyAreWidest) {
  input.getCurves = [&](double offset) {
    const double r = input.toolRadius, up = std::max(offset, 0.0), away = std::max(-offset, 0.0);
    cadcam::kr3dPolyLine<double> centers, contacts;
    for (int i = 0; i <= 100; ++i) {
      const double lean = i < 5 ? 0.2 * (5 - i) : 0;
      centers.AddPoint({r + away + lean * up, 10.0 * i, r + up});
      contacts.AddPoint({lean * up, 10.0 * i, r + up});
    }
    return Curves{centers, contacts, MakeLine(r + away, 0)};
  };
  SetRange(Range::RdmCutCount, Spreading::SdmStepover);
  params.SetBladeCutCount(2);
  params.SetHubCutCount(0);
  ExpectOffsets(GetOffsets(), {std::sqrt(2), std::sqrt(0.5), 0}, "at the end");
}

TEST_F(BlendFinish, NothingIsLeftInLargeFillets) {
  input.filletRadius = 10;
  input.hasCutFillet = true;
  SetRange(Range::RdmReferenceTool, Spreading::SdmStepover);
  EXPECT_TRUE(GetOffsets().empty());
}

// Without a reference tool the tool is its own. Sharp corners are measured as fillets of a hair.
TEST_F(BlendFinish, CornersAreCutWithoutAReferenceTool) {
  input.filletRadius = 0.01;
  referenceRadius = input.toolRadius;
  ExpectOffsets(GetOffsets(), {0}, "the corner");
}

// Layers that are no way apart would never end.
TEST_F(BlendFinish, NeedsAStepover) {
  SetRange(Range::RdmCutCount, Spreading::SdmStepover);
  for (const double stepover : {0.0, std::nan("")}) {
    params.SetStepover(stepover);
    EXPECT_THROW(GetOffsets(), misc::krException);
  }
}

// Measured in the middle of a blade, and narrower elsewhere.
TEST_F(BlendFinish, NarrowFilletsAreFoundByHowFarTheBallMovesIn) {
  const struct {
    double fillet, elsewhere, stepover, expected;
  } cases[] = {
      {6, 6, 1, 6},
      {6, 5.9, 1, 6},  // no ridge is as high as what that leaves
      {6, 4, 1, 4},
      {6, 3, 1, 3 + kTolerance},
      {3.005, 3, 0.05, 3.005},  // hardly larger than the ball
  };
  const double r = input.toolRadius, outside = std::sqrt(r * kTolerance);
  for (const auto& c : cases) {
    input.filletRadius = c.fillet;
    params.SetStepover(c.stepover);
    const double room = c.elsewhere - r;
    const auto getCurves = [&](double height) {
      const double below = std::max(0.0, room - height);
      const double x = r + room - std::sqrt(room * room - below * below) + (height == 0 ? outside : 0);
      return Curves{MakeLine(x, r + height), MakeLine(0, r + height), MakeLine(x, 0)};
    };
    input.getCurves = getCurves;
    EXPECT_NEAR(FindNarrowestFillet(params, input, getCurves(0)), c.expected, 1e-9) << c.elsewhere;
  }
}

}  // namespace
