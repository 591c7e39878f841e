// A random impeller job from a number: a wheel, a mill, clamps and machining parameters.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/krlinkparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "shapedepot/krshapedepot.h"
#include "toolpathstrategies/multiblade/cuts/tests/meshotherwise.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "trials/cadwheel.h"
#include "trials/joboptions.h"
#include "trials/mill.h"
#include "trials/realhub.h"
#include "trials/resize.h"

namespace trials {

using RotConfSpace::test::Wheel;
using Point = Wheel::Point;
using PlanePoint = Wheel::PlanePoint;
using Mesh = cadcam::krTMesh<double>;

constexpr auto mm = measures::krUnitsFactory::Metric;

// The order is part of what a seed means, as the constructor casts seed % 9 to a kind: seed 13
// gives 4, a Blend. A kind put in between would change the jobs of old seeds, and one more at the
// end needs another divisor.
enum class Kind { Finish, Rough, Adaptive, Hub, Blend, NewBlend, Swarf, FinishAlong, RoughAlong };
// In the order of the enum, so that a kind's number finds its name.
constexpr const char* kKinds[] = {"finish",   "rough", "adaptive",    "hub",       "blend",
                                  "newblend", "swarf", "finishalong", "roughalong"};

// The constructor does all the work: it draws wheel, mill, clamps, stock and parameters from the
// seed and hands them to the depot, which is then ready to calculate. The other fields keep what
// was drawn, in plain numbers, for those who check the path. Draws follow each other in a fixed
// order, so one more draw from the main dice changes what comes after it for the same seed.
struct RandomJob {
  // By it the ways between adaptive cuts are known, on which the mill cuts nothing.
  static constexpr int kLinkFeed = 4321;

  RandomJob(uint64_t seed, const JobOptions& options)
      : RandomJob(seed, options, options.isBarrel ? Kind::FinishAlong : static_cast<Kind>(seed % 9)) {}
  // Another job for the same wheel.
  RandomJob(uint64_t seed, const JobOptions& options, Kind otherKind) : kind(otherKind), depot(mm) {
    // Options mostly draw from dice of their own, with the seed moved by an offset, so that
    // switching one on leaves the main dice where they were. A hard job moves the main seed itself
    // and is another job altogether.
    const bool isHard = options.isHard, isClosed = options.isClosed;
    Dice dice(seed + (isHard ? 0x10000000 : 0)), diceOfReal(seed + 0xC0000000);
    // This is static and so shared by all wheels: a new job changes it for older ones, too. It
    // must be set before the wheel's shape is asked for.
    Wheel::isMixed = options.isReal && diceOfReal.Is(0.3) && !Wheel::isAxial;
    MakeWheel(dice, options, Dice(seed + 0x90000000));
    if (isClosed) shroudFillet = Dice(seed + 0x40000000).Get(1, 4);
    // The dice are asked before isClosed is, so a closed wheel takes this draw as well and the
    // later ones from these dice stay the same.
    hasTipFaces = options.isReal && diceOfReal.Is(0.7) && !isClosed;
    // Needs the wheel and the shroud's fillet, which are settled above. The hub it makes gives way
    // to that of a real wheel below.
    if (options.isCad || isClosed || hasTipFaces) HandInCadWheel(seed, hasTipFaces);
    const bool isLongBar = options.isReal && diceOfReal.Is(0.4) && !isClosed;
    if (options.isReal) {
      realHub.emplace(Dice(seed + 0xD0000000), wheel, !isLongBar);
      hub = realHub->MakeMesh();
    }
    // From here to SetToolInfo each step overwrites some of what the one before has chosen, so
    // their order decides which mill comes out.
    ChooseMill(dice, options);
    if (options.isFlat) FlattenMill(Dice(seed + 0x50000000));
    if (options.isBarrel && kind == Kind::FinishAlong)
      ChooseBarrel(Dice(seed + 0xA0000000), options.isConical);
    if (options.hasShortFlutes) ShortenFlutes(Dice(seed + 0x60000000));
    // Its holder stays out of the bar.
    if ((options.isRoughed || isLongBar) && IsRoughing()) mill.shank += 60;
    // The tool is built from the mill's numbers as they are now, so changes to its lengths belong
    // above this line.
    depot.SetToolInfo(MakeTool(mill, mm));
    // Shroud surfaces only say how high blades are: what mills keep off is handed in by itself.
    if (isClosed) {
      // With a shroud the clamps are the shroud itself, and SetParameters counts on them being
      // there. A long bar, which drops the clamps, is never chosen for a closed wheel.
      clamps = std::make_unique<Mesh>(*CadWheel::MakeShroud());
    } else if (dice.Is(isHard ? 0.4 : 0.15)) {
      MakeClamps(dice);
    }
    // After the clamps, because it replaces them, and before SetParameters, which hands them in.
    if (isLongBar) HandInLongBar(Dice(seed + 0xE0000000));
    tolerance = dice.Is(0.7) ? 0.01 : dice.Is(0.5) ? 0.003 : 0.03;
    if (options.isUneven) {
      constexpr double kFarthest = 0.23;  // of the tolerance: two blades differ by up to 0.8
      // With a tolerance of 0.01 this is 0.0023. It has to wait for the tolerance and come before
      // SetParameters, which collects the meshes.
      RotConfSpace::test::MeshOtherwise(blades, kFarthest * tolerance);
      RotConfSpace::test::MeshOtherwise(fillets, kFarthest * tolerance);
    }
    // What follows changes single parameters that are set here, so it can't move up.
    SetParameters(dice);
    if ((options.isFine || isLongBar) && IsRoughing()) DeepenLayers();
    if (options.hasStock && IsRoughing() && !isLongBar) HandInStock(Dice(seed + 0x70000000), false);
    // The same offset as above gives the same margins where both options are set, and this stock
    // then takes the place of that one.
    if (options.isRoughed && !isLongBar) HandInStock(Dice(seed + 0x70000000), true);
    const bool isExtended = isLongBar ? diceOfReal.Is(0.4) : options.isRoughed;
    if (isExtended && !options.isUnextended) ExtendPastBar();
    // After DeepenLayers, as the height that is left depends on the final distance of the layers.
    if (options.isRest && IsRoughing()) LimitLayers(Dice(seed + 0xB0000000));
    if (options.isLimited) LimitAxis(Dice(seed + 0x80000000));
    // Last, since all lengths so far are those of a wheel of plain size, and later ones would miss
    // the scaling.
    if (options.size != 1) Resize(depot, mill, options.size);
  }

  bool IsRoughing() const {
    return kind == Kind::Rough || kind == Kind::Adaptive || kind == Kind::RoughAlong;
  }
  bool IsBlend() const { return kind == Kind::Blend || kind == Kind::NewBlend; }
  // Odd blades are the splitters. Only wheels with an even count have them, so that long and short
  // ones also take turns between the last blade and the first.
  double GetEnd(int blade) const { return hasSplitters && blade % 2 ? splitterEnd : wheel.to; }
  // Splitters are shorter, but twisted as their neighbours.
  Wheel GetBlade(int blade) const {
    Wheel one = wheel;
    one.to = GetEnd(blade);
    // The twist shrinks with the length, which keeps it equal per degree: from 6 to 86 with a
    // twist of 1, a splitter that ends at 46 gets 1 * 40 / 80 = 0.5. For a full blade the factor
    // is 1.
    one.twist = wheel.twist * (one.to - one.from) / (wheel.to - wheel.from);
    return one;
  }

  // From the hub to the tip.
  std::vector<Point> MakeColumn(int blade, int place) const {
    return CadWheel::MakeColumn(GetBlade(blade), blade, place, shroudFillet);
  }

  Kind kind;
  // The pattern that was set last, as LimitLayers may replace the one that SetParameters drew.
  krImpellerPatternParams::SubPattern subPattern{};
  Wheel wheel;
  bool hasSplitters = false;
  double splitterEnd = 0;
  double shroudFillet = 0;  // its radius, 0 without a shroud
  Mill mill{};
  // SetParameters replaces the layers and the stepover. The reference stays 0 for all but blends,
  // and the offsets stay 0 unless a roughing job draws some.
  double tolerance = 0.01, layers = 3, stepover = 3, reference = 0, bladeOffset = 0, hubOffset = 0;
  // As read back from the parameters, so they hold the host's own limits where none were drawn.
  double minLead = -90, maxLead = 90;   // in degrees
  double farthestTilt = 180;            // of the tool from the wheel's axis, in degrees
  meshtools::krMeshes blades, fillets;  // fillets that the host names
  meshtools::krMeshPointer hub = Wheel::MakeHub();
  // Set for real wheels only. A long bar reads it without asking, and is chosen for no others.
  std::optional<RealHub> realHub;
  bool hasTipFaces = false, hasTailstock = false;
  std::unique_ptr<Mesh> clamps;
  // So large that it limits nothing until LimitLayers sets it.
  double restHeight = 1e308;  // above the hub: other jobs have cut all that stood higher
  // Radius and height of the stock that the host hands in, from its foot up to its top.
  std::vector<PlanePoint> stock;
  krShapeDepot depot;

 private:
  void MakeWheel(Dice& dice, const JobOptions& options, Dice diceOfWrap) {
    // Initializers in braces are evaluated from left to right, so the draws come in the order of
    // these fields.
    wheel = {.bladeCount = dice.Pick(1, options.isHard ? 11 : 7),
             .thickness = dice.Is(0.5) ? dice.Get(1.2, 2.5) : dice.Get(2, 3.8),
             .twist = dice.Get(-1.2, 1.3),
             .from = dice.Get(1.8, 10),
             .to = dice.Get(76, 86),
             .fillet = dice.Is(0.5) ? 0 : dice.Get(1, 5),
             .lean = dice.Get(-0.25, 0.35)};
    if (options.isWrapped) {
      // Stronger than the twists drawn above, but still to the same side.
      wheel.twist = std::copysign(diceOfWrap.Get(1.4, 2.8), wheel.twist);
      wheel.bladeCount = std::min(wheel.bladeCount, 6);  // side by side they fill the wheel
    }
    // The plain draws are made all the same and overwritten here, which leaves the main dice where
    // they would be without the option.
    if (options.isFine) {
      wheel.bladeCount = 40;
      wheel.thickness = 1;
      wheel.to = 60;  // farther on they would touch each other
      wheel.fillet = std::min(wheel.fillet, 0.5);
    }
    hasSplitters = wheel.bladeCount % 2 == 0 && dice.Is(0.4);
    splitterEnd = dice.Get(45, 65);
    // GetBlade asks for the splitters, so they must be settled first.
    for (int blade = 0; blade < wheel.bladeCount; ++blade) blades.push_back(GetBlade(blade).MakeBlade(blade));
  }

  void HandInCadWheel(uint64_t seed, bool hasTipFaces) {
    // Flanks and fillets go to lists of their own because SetParameters names them to the host as
    // different surfaces.
    CadWheel cad(seed, shroudFillet, hasTipFaces);
    blades.clear();
    for (int number = 0; number < wheel.bladeCount; ++number) {
      const CadWheel::Blade blade = cad.MakeBlade(GetBlade(number), number);
      blades.insert(blades.end(), blade.flanks.begin(), blade.flanks.end());
      fillets.insert(fillets.end(), blade.fillets.begin(), blade.fillets.end());
    }
    hub = cad.MakeHub();
  }

  void ChooseMill(Dice& dice, const JobOptions& options) {
    const bool isHard = options.isHard;
    const double widest = options.isFine ? 1 : std::min(4.5, 60.0 / wheel.bladeCount);
    // The inner minimum keeps the range from turning round: for fine wheels it is 1 to 1 instead
    // of 3 to 1. A thick blade raises the radius, so that 3.4 asks for at least 2.
    mill.radius =
        std::max(wheel.thickness / 1.7, dice.Get(std::min(IsRoughing() ? 3.0 : 1.8, widest), widest));
    const double shape = dice.Get(0, 1);
    // Blends get a ball whatever the shape says. The full radius is copied as it is, so that
    // IsBall holds exactly.
    mill.corner = IsBlend() || shape < 0.6 ? mill.radius
                  : shape < 0.8            ? mill.radius * dice.Get(0.15, 0.6)
                                           : 0;
    // Only balls are asked for a taper, so other mills take no draw here.
    if (mill.IsBall() && dice.Is(0.15)) mill.taper = dice.Get(1, 5);
    mill.flute =
        kind == Kind::Swarf ? dice.Get(38, 45) : mill.radius * dice.Get(4, 8);  // swarf: as high as blades
    // The shank's end is measured from the tip and includes the flutes: 20 of flutes and a draw of
    // 40 give 60, which is where the holder begins.
    mill.shank = mill.flute + dice.Get(isHard ? 10 : 30, isHard ? 35 : 60);
    mill.holderRadius = mill.radius + dice.Get(5, isHard ? 30 : 15);
    mill.holderLength = 40;
  }

  void FlattenMill(Dice dice) {
    // A corner of at most 0.95 of the radius is never a ball. The taper goes, too, since MakeTool
    // looks at it before the corner and would make a tapered mill.
    mill.corner = dice.Is(0.2) ? 0 : mill.radius * dice.Get(0.15, 0.95);
    mill.taper = 0;
  }

  // Its flutes end where it is widest, or go on above that.
  void ChooseBarrel(Dice dice, bool isConical) {
    mill.corner = mill.radius * dice.Get(0.4, 0.8);
    mill.taper = 0;
    // A profile above 0 is what makes MakeTool choose a barrel. With radius 4, corner 2 and
    // profile 40 the side is widest at 2 + sqrt(38 * 38 - 36 * 36), about 14.2, and the flutes end
    // there or up to 6 higher.
    mill.profile = mill.radius * dice.Get(5, 15);
    if (isConical)
      ChooseCone(dice);
    else
      mill.flute = mill.GetWidest() + (dice.Is(0.5) ? 0 : dice.Get(1, 6));
    // Flutes may now reach beyond the shank that was drawn for the former mill, so it keeps at
    // least 30 above them.
    mill.shank = std::max(mill.shank, mill.flute + 30);
  }

  // In the middle its side is as steep as catalogues say.
  void ChooseCone(Dice& dice) {
    mill.corner = mill.radius * dice.Get(0.2, 0.5);
    mill.profile = mill.radius * dice.Get(20, 120);
    const double middle = std::array{5.0, 10.0, 12.5, 20.0}[dice.Pick(0, 3)] * std::numbers::pi / 180;
    double low = 0, high = middle;
    // Halves the range until the steepness at the flutes' end and that at the corner add up to
    // twice the middle. Both grow with the flank, so there is one answer at most. With radius 1,
    // corner 0.2, profile 20 and a middle of 10 degrees the flank is about 3.3 and the lowest
    // about 16.7. Where the corner's end alone is steeper than the sum, the flank runs down to 0.
    for (int i = 0; i < 50; ++i) {
      // Stored in the mill before the next line, because GetWidest reads it there.
      mill.flank = (low + high) / 2;
      const double lowest = std::asin((mill.GetWidest() - mill.corner) / (mill.profile - mill.corner));
      (mill.flank + lowest < 2 * middle ? low : high) = mill.flank;
    }
    // The flutes end below the widest place, where the side leans by the flank. There the radius
    // is just mill.radius, as GetArcRadius adds what the arc loses on the way down.
    mill.flute = mill.GetWidest() - mill.profile * std::sin(mill.flank);
  }

  // The blades are 8 high at one end and 35 at the other one.
  void ShortenFlutes(Dice dice) {
    // The part above the flutes keeps its length, so the holder comes nearer by as much as the
    // flutes shrink.
    const double shaft = mill.shank - mill.flute;
    mill.flute = kind == Kind::Swarf ? dice.Get(12, 30) : mill.radius * dice.Get(2, 3.5);
    mill.shank = mill.flute + shaft;
  }

  // A bar that is longer than the wheel and wider, or a casting that follows its profile. Wheels with clamps
  // are cast: these stand where a bar would be.
  void HandInStock(Dice dice, bool isSurelyBar) {
    const double beside = dice.Get(0.5, 4), above = dice.Get(1, 15);
    // The dice are asked first, so both callers use up the same draws.
    const bool isBar = (dice.Is(0.5) || isSurelyBar) && !clamps;
    const PlanePoint foot = Wheel::GetTip(0), top = Wheel::GetTip(90);
    const double highest = std::max(Wheel::GetHub(90).y, top.y);
    if (isBar) {
      const double widest = std::max(Wheel::GetHub(0).x, foot.x) + beside;
      // Four points, with the radius in the second and the top in the third: ExtendPastBar knows a
      // bar by this count and reads those two.
      stock = {{0, -2}, {widest, -2}, {widest, highest + above}, {0, highest + above}};
    } else {
      // A casting has 95 points: two at the foot, 91 along the tips and two at the top, each tip
      // moved away from the hub.
      stock = {{0, -beside}, {foot.x + beside, -beside}};
      for (double degrees = 0; degrees <= 90; degrees += 1)
        stock.push_back(Wheel::GetTip(degrees) +
                        (Wheel::GetTip(degrees) - Wheel::GetHub(degrees)).Normalized() * beside);
      stock.insert(stock.end(), {{top.x + beside, highest + beside}, {0, highest + beside}});
    }
    HandInBlank();
  }

  void HandInBlank() {
    cadcam::kr2dPolyLine<double> profile;  // along the axis, and away from it
    // Points of the stock are radius and height, while the profile wants the way along the axis
    // first.
    for (const PlanePoint& p : stock) profile.AddPoint({p.y, p.x});
    krMeshArray blanks;
    blanks.AddMesh(*meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, mm));
    depot.SetStockDefinition(blanks);
  }

  // It goes on far beyond the wheel, and a tailstock may hold it there. Then nothing else clamps it.
  void HandInLongBar(Dice dice) {
    // The hub of a real wheel may stand out beyond the tips, so the bar has to cover both.
    const double widest = std::max(realHub->GetRadius(), Wheel::GetTip(0).x) + dice.Get(0.5, 4);
    const double top = std::max(realHub->GetTop(), Wheel::GetTip(90).y) + dice.Get(3, 25);
    const double foot = realHub->GetFoot() - 2;
    stock = {{0, foot}, {widest, foot}, {widest, top}, {0, top}};
    HandInBlank();
    // Clamps beside the wheel would stand within the bar.
    clamps.reset();
    hasTailstock = dice.Is(0.5);
    if (!hasTailstock) return;
    // The cone opens by 1 for each 1.7 of height, from a radius of 2: a radius of 12 is reached 17
    // above the bar. Even 20 needs just 30.6, so the end at 80 stays above the cone.
    const double radius = dice.Get(5, 20), cone = top + 1.7 * (radius - 2), end = top + 80;
    const cadcam::kr2dPolyLine<double> profile{{top, 0}, {top, 2}, {cone, radius}, {end, radius}, {end, 0}};
    clamps = std::make_unique<Mesh>(*meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.01, mm));
  }

  // Beyond the wheel's edges the tool clears the way for those that finish it.
  void ExtendPastBar() {
    // Without a stock, or with a casting, there is no bar to clear.
    if (!IsRoughing() || stock.size() != 4) return;
    // Taken back from the stock's points: a bar of radius 53 round a wheel of 50 leaves 3, and a
    // mill of radius 4 then goes on for 7, until it is out of the bar.
    const double beside = stock[1].x - std::max(Wheel::GetHub(0).x, Wheel::GetTip(0).x);
    const double above = stock[2].y - std::max(Wheel::GetHub(90).y, Wheel::GetTip(90).y);
    krImpellerTrimAndExtendParams& lengths =
        depot.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams().GetTrimAndExtendParams();
    lengths.SetTrailTangentialExtensionLen(mill.radius + beside);
    // The whole bar in front of a real wheel is cleared by itself, unless its blades lean back there.
    if (!realHub || Wheel::isMixed) lengths.SetLeadTangentialExtensionLen(mill.radius + above);
  }

  // So high blades have fifty layers else, and bars as many.
  void DeepenLayers() {
    // The field has to change along with the parameter, since LimitLayers reads it afterwards.
    layers = 2 * mill.radius;
    krImpellerParams& impeller = depot.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetMachLayerDefParams().SetDistBetwLayers(layers);
  }

  void LimitLayers(Dice dice) {
    krImpellerParams& impeller = depot.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    krImpellerMachLayerDefParams& few = impeller.GetMachLayerDefParams();
    // Counted from the hub, the layers have a known height: with an offset of 0.5, two layers of 3
    // leave all that stands above 6.5 to other jobs.
    subPattern = krImpellerPatternParams::SubPattern::IspOffsetFromHub;
    impeller.GetPatternParams().SetSubPattern(subPattern);
    few.SetLimitNumberOfLayersFlg(true);
    few.SetNoLayers(dice.Pick(1, 3));
    restHeight = hubOffset + layers * few.GetNoLayers();
  }

  void LimitAxis(Dice dice) {
    // Kept in the field as well, so that the path can be held against the same limit.
    farthestTilt = std::round(dice.Get(55, 95));
    krToolAxisControlParams& control = depot.GetMachParam().GetToolAxisControlParams();
    control.SetWOrtAngleLimitFlg(true);
    control.SetWOrtAngleLimitStart(0);
    control.SetWOrtAngleLimitEnd(farthestTilt);
  }

  // Blocks in front of the blades' tips, or beside the wheel.
  void MakeClamps(Dice& dice) {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    const int count = dice.Pick(1, 3);
    for (int i = 0; i < count; ++i) {
      const double degrees = dice.Get(-10, 95), turn = dice.Get(0, 2 * std::numbers::pi);
      const PlanePoint tip = Wheel::GetTip(degrees), out = (tip - Wheel::GetHub(degrees)).Normalized();
      // Outwards from the tip, away from the hub, so the block starts 8 to 40 off the blades'
      // edge.
      const PlanePoint foot = tip + out * dice.Get(8, 40);
      const double size = dice.Get(3, 15), width = dice.Get(3, 20);
      // Each bit of the number is one direction: 1 goes outwards, 2 along the edge, 4 sideways.
      // Corner 5 is thus out and to the side. The block is built at one place and then turned
      // about the wheel's axis.
      const auto get = [&](int corner) {
        const PlanePoint along(-out.y, out.x);
        const PlanePoint p = foot + out * (corner & 1 ? size : 0) + along * (corner & 2 ? size : 0);
        const double side = corner & 4 ? width : 0;
        return Point(p.x * std::cos(turn) - side * std::sin(turn),
                     p.x * std::sin(turn) + side * std::cos(turn), p.y);
      };
      // Neighbours within a face differ in one bit, so the four go round its rim, and the cut from
      // a to c makes two triangles of them.
      for (const auto& [a, b, c, d] :
           {std::array{0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1}, {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}}) {
        triangles.AddTriangle(get(a), get(b), get(c));
        triangles.AddTriangle(get(a), get(c), get(d));
      }
    }
    clamps = std::make_unique<Mesh>(mm);
    clamps->Assign(triangles);
  }

  // Mills come from where the air comes in, lean back on their way, and seldom reach the other end.
  void ReachBelowShroud(krImpellerParams& impeller) const {
    using Direction = krImpellerCutParams::CutDirection;
    // Called after the lead angles are drawn, whose lower limit it overrides, and before they are
    // read back.
    krImpellerCutParams& cuts = impeller.GetCutParams();
    cuts.SetRestMaterialHandlingMode(krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
    if (IsRoughing() && cuts.GetCutDirection() == Direction::CdZigStartFromTrailEdge)
      cuts.SetCutDirection(Direction::CdZigStartFromLeadEdge);
    impeller.GetTiltParams().SetMinLeadAngle(-90);
  }

  void SetParameters(Dice& dice) {
    // Gathers the surfaces first and hands them over together, then sets the parameters, whose
    // lengths depend on the mill.
    krImpellerGeos geometry;
    krMeshArray bladeArray, filletArray, hubArray;
    for (const auto& blade : blades) bladeArray.AddMesh(*blade);
    for (const auto& fillet : fillets) filletArray.AddMesh(*fillet);
    hubArray.AddMesh(*hub);
    geometry.SetBladeSurfaces(bladeArray);
    if (!fillets.empty()) geometry.SetFilletSurfaces(filletArray);
    geometry.SetHubSurfaces(hubArray);
    // The clamps are the shroud here, so it goes in twice: as the shroud, and below as a surface
    // to keep off.
    if (shroudFillet > 0) {
      krMeshArray shroudArray;
      shroudArray.AddMesh(*clamps);
      geometry.SetShroudSurfaces(shroudArray);
    }
    kr5axParams& params = depot.GetMachParam();
    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmMultiBladePartsBased);
    krImpellerParams& impeller = methods.GetImpellerParams();
    if (clamps) {
      krMeshArray checks;
      checks.AddMesh(*clamps);
      geometry.SetCheckSurfaces(checks);
      impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
    }
    depot.SetImpellerGeos(geometry);

    params.SetCutTolerance(tolerance);
    params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
    params.SetResearchProjectFlg(true);
    // The odd feed marks the moves between adaptive cuts: it comes back with the path, where
    // Calculate compares it with kLinkFeed.
    params.SetResearchProjectSettings(kind == Kind::NewBlend   ? L"NewBlendFinish=true"
                                      : kind == Kind::Adaptive ? L"NCFeed=" + std::to_wstring(kLinkFeed)
                                                               : L"");

    using Patterns = krImpellerPatternParams;
    Patterns& pattern = impeller.GetPatternParams();
    pattern.SetPattern(IsRoughing()        ? Patterns::Pattern::IpRoughing
                       : IsBlend()         ? Patterns::Pattern::IpBlendFinishing
                       : kind == Kind::Hub ? Patterns::Pattern::IpHubFinishing
                                           : Patterns::Pattern::IpBladeFinishing);
    if (kind == Kind::Adaptive) pattern.SetRoughingType(Patterns::RoughingType::RtAdaptive);
    // Swarf takes no draw here, so its later draws are shifted against those of other kinds.
    subPattern = kind == Kind::Swarf ? Patterns::SubPattern::IspSwarf
                                     : static_cast<Patterns::SubPattern>(dice.Pick(0, 2));
    pattern.SetSubPattern(subPattern);

    // Layers and stepovers grow with the mill: a roughing mill of radius 4 gets layers of 2.4 to
    // 4.4, or 3.6 to 6 if it is adaptive.
    const double scale = mill.radius;
    layers = IsRoughing() ? scale * (kind == Kind::Adaptive ? dice.Get(0.9, 1.5) : dice.Get(0.6, 1.1))
                          : scale * dice.Get(0.7, 1.5);
    stepover = scale * (IsRoughing() ? dice.Get(0.7, 1.2)
                        : IsBlend()  ? dice.Get(0.3, 0.7)
                                     : dice.Get(0.4, 0.9));
    // A rounded corner leaves less of a flat bottom, so rows move closer: radius 4, corner 2 and a
    // stepover of 4 give 3, and never less than 1.2.
    if (!mill.IsBall() && IsRoughing()) stepover = std::max(0.3 * scale, stepover - mill.corner / 2);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(layers);
    // The side of the mill cuts the whole height at once, so one layer is enough.
    if (kind == Kind::Swarf) {
      impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
      impeller.GetMachLayerDefParams().SetNoLayers(1);
    }
    krImpellerCutParams& cuts = impeller.GetCutParams();
    cuts.SetAutodetectDimensionAndPositionFlg(dice.Is(0.7));
    cuts.SetCutsPerSectionMode(krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
    cuts.SetStepover(stepover);
    // Helical paths want a single blade.
    const bool isAlone = wheel.bladeCount == 1 && !IsRoughing() && kind != Kind::Hub;
    // The last two directions are kept for a wheel with one blade that is finished.
    cuts.SetCutDirection(static_cast<krImpellerCutParams::CutDirection>(dice.Pick(0, isAlone ? 5 : 3)));
    cuts.SetCutMethod(static_cast<krImpellerCutParams::CutMethod>(dice.Pick(0, 1)));

    if (IsBlend()) {
      using Blend = krImpellerBlendFinishParams;
      // Larger than the mill by 1 to 5, and kept in the field for those who check the path.
      reference = mill.radius + dice.Get(1, 5);
      Blend& blend = impeller.GetBlendFinishParams();
      blend.SetReferenceToolRadius(reference);
      blend.SetStepover(stepover);
      blend.SetBladeSpreadingDeterminationMode(Blend::SpreadingDeterminationMode::SdmStepover);
      blend.SetHubSpreadingDeterminationMode(Blend::SpreadingDeterminationMode::SdmStepover);
      const bool isRolling = kind == Kind::NewBlend;
      // The new blend draws from modes 2 and 3 only, the other one from all six.
      blend.SetSequencingMode(
          static_cast<Blend::SequencingMode>(dice.Pick(isRolling ? 2 : 0, isRolling ? 3 : 5)));
    }
    krImpellerTiltParams& tilt = impeller.GetTiltParams();
    if (kind == Kind::FinishAlong || kind == Kind::RoughAlong)
      tilt.SetTiltStrategy(krImpellerTiltParams::TiltStrategy::TsSwarfBlades);
    if (dice.Is(0.4)) tilt.SetMinLeadAngle(-dice.Get(10, 40));
    if (dice.Is(0.2)) tilt.SetMaxLeadAngle(dice.Get(30, 60));
    // Has to stand between the draws above and the reading below, or the fields would miss the
    // limit that it sets.
    if (shroudFillet > 0) ReachBelowShroud(impeller);
    // Between their ends adaptive cuts may lean back farther.
    minLead = kind == Kind::Adaptive ? std::min(-45.0, tilt.GetMinLeadAngle()) : tilt.GetMinLeadAngle();
    maxLead = tilt.GetMaxLeadAngle();
    // The fields change together with the parameters, and LimitLayers adds the hub's offset to its
    // height later.
    if (IsRoughing() && dice.Is(0.3)) {
      bladeOffset = dice.Get(0.2, 1);
      hubOffset = dice.Get(0.2, 1);
      impeller.GetOffsetAndClearanceParams().SetBladeOffset(bladeOffset);
      impeller.GetOffsetAndClearanceParams().SetHubOffset(hubOffset);
    }
    if (kind == Kind::Adaptive && dice.Is(0.5)) impeller.GetAdaptiveParams().SetPreFinishFlg(true);
  }
};

}  // namespace trials
