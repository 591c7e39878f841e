// A random shaft from a number: a part that turns about the x axis, its stock, a mill and machining
// parameters. Bored ones are roughed from a bar with a bought mill, whose neck is thinner than its flutes.
#pragma once

#include <initializer_list>
#include <utility>
#include <vector>

#include "examples/shaft.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krlastexit.h"
#include "params/krleadcontroller.h"
#include "params/krleadinoutcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenregions.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krmovehandling.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "shapedepot/krshapedepot.h"
#include "trials/dice.h"
#include "trials/mill.h"

namespace trials {

// Turns one seed into a whole machining job: part, stock, mill and the parameters in the depot.
// The constructor takes kind and shape straight from the seed and draws the rest from one Dice,
// passed by reference, so an added or dropped draw shifts the later ones. The steps must keep
// their order: the part fills sections_, which the stock and the axial limits read, and stepover,
// depth step and axis offset need the mill's diameter. Derived classes can instead start from just
// kind, shape and units.
struct RandomShaft {
  using Solid = misc::krAutoPointer<cadcam::krTMesh<double>>;

  // The order counts, as the constructor casts a remainder of the seed to it: a bored shaft takes
  // seed % 2 and so gets only Rings or Spiral.
  enum class Kind { Rings, Spiral, Finishing, TurnMilling };
  static constexpr const char* kKinds[] = {"rings", "spiral", "finishing", "turnmilling"};
  // Taper stands last so that seed / 4 % 3 never picks it for a bored shaft. Otherwise five
  // remainders fall on four shapes and Flat comes twice: seed 18 gives 18 / 4 = 4, 4 % 5 = 4 and 4
  // % 4 = 0.
  enum class Shape { Flat, BullNose, Ball, Taper };
  static constexpr const char* kShapes[] = {"flat", "bull-nose", "ball", "taper"};

  // The initialisers read the parameter isBored, since the member is declared after kind and shape
  // and has no value yet when they are set. With isHandle the part gets no bores, but stock and
  // mill still follow isBored.
  explicit RandomShaft(uint64_t seed, bool isBored = false, bool isHandle = false)
      : kind(static_cast<Kind>(seed % (isBored ? 2 : 4))),
        shape(static_cast<Shape>(seed / 4 % (isBored ? 3 : 5) % 4)),
        depot(shaft::kUnits),
        isBored_(isBored) {
    Dice dice(seed + 0xC0000000);
    isHandle ? MakeHandle(dice) : MakePart(dice);
    MakeStock(dice);
    ChooseMill(dice);
    SetParameters(dice);
    if (kind == Kind::TurnMilling) {
      SetTurnMilling(dice);
    } else {
      SetRotaryMachining(dice);
      SetLinks(dice);
    }
  }

  virtual ~RandomShaft() = default;

  krRotaryMachiningBasedTpCalcParams& GetRotaryParams() {
    return depot.GetMachParam().GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  }

  Kind kind;
  Shape shape;
  // The stock is what the job takes for it: without a bar or a casting a cylinder round the part.
  Solid part, stock;
  Mill mill{};                            // in the job's units
  double diameter = 0, cornerRadius = 0;  // of the mill
  double tolerance = 0.01, stepover = 0, depthStep = 0, stockToLeave = 0;
  // Kept in x whichever way the rotation axis points; the wide default stands for no limit.
  std::pair<double, double> axialLimits{-1e9, 1e9};  // x of the mill's axis
  // Faces that the mill fits into, and that lie on layers: nothing may stay on them.
  struct Floor {
    const char* name;
    double from, to, radius;
    double width = 0, angle = 0;  // of one along the axis; all others go round it
    bool isNarrow = false;        // the mill cuts it with one pass along its middle
  };
  std::vector<Floor> floors;
  krShapeDepot depot;

 protected:
  // For those who fill in all else.
  RandomShaft(Kind itsKind, Shape itsShape, krShapeDepot::Units units)
      : kind(itsKind), shape(itsShape), depot(units), isBored_(false) {}

  // Reads both meshes, so part and stock must exist by then. An unknown stock stays out of the
  // depot, whose stock type is then left as it was.
  void HandInGeometry(bool isStockKnown) {
    krRotaryMachiningGeos geometry;
    krMeshArray walls, blanks;
    walls.AddMesh(*part);
    blanks.AddMesh(*stock);
    geometry.SetWallSurfaces(walls);
    depot.SetRotaryMachiningGeos(geometry);
    if (!isStockKnown) return;
    depot.SetStockDefinition(blanks);
    depot.GetMachParam().GetCollCtrlOpStockParams().SetStockType(
        krCollCtrlOpStockParams::StockType::StSurfaces);
  }

 private:
  struct Section {
    double from, to, radius;  // the largest one
  };

  // Its sections are plain, tapered, grooves, and such with flats, bosses or a keyway. Bodies that stand on
  // the shaft reach a little over its neighbouring sections: faces never lie on each other.
  void MakePart(Dice& dice) {
    constexpr double kOver = 0.5;
    cadcam::kr2dPolyLine<double> profile;
    cadcam::krTMesh<double> bodies(shaft::kUnits);
    const double widest = dice.Get(10, 16) * (isBored_ ? 1.5 : 1);
    const int count = dice.Pick(3, 4);
    double from = 0;
    for (int i = 0; i < count; ++i) {
      const double to = from + dice.Get(8, 16), outside = widest * dice.Get(0.75, 1);
      // Adds two points per section even where the radius repeats. Bore relies on that: the first
      // two and the last two points are the ends of the outermost sections.
      const auto addToProfile = [&](double first, double last) {
        profile.AddPoint(from, first);
        profile.AddPoint(to, last);
      };
      sections_.push_back({from, to, outside});
      // The first and last sections are only plain or tapered, because flats and keyways reach
      // over a neighbour on both sides.
      switch (dice.Pick(0, i == 0 || i == count - 1 ? 1 : 5)) {
        case 0:
          addToProfile(outside, outside);
          break;
        case 1: {
          const double other = outside * dice.Get(0.6, 0.95);
          const bool isFalling = dice.Is(0.5);
          addToProfile(isFalling ? outside : other, isFalling ? other : outside);
          break;
        }
        case 2:
          // The groove's own radius replaces the outside one, so that a casting dips into it as
          // well.
          sections_.back().radius = outside * dice.Get(0.4, 0.7);
          addToProfile(sections_.back().radius, sections_.back().radius);
          break;
        case 3: {
          const double distance = outside * dice.Get(0.75, 0.95);
          // The core stays under the flats, which lie at distance from the axis: with outside 12
          // and a factor of 0.8 the flats are at 9.6 and the core at 8.64.
          addToProfile(0.9 * distance, 0.9 * distance);
          AddFlats(bodies, {from - kOver, to + kOver, outside}, dice.Pick(1, 6), distance);
          break;
        }
        case 4: {
          const double floor = outside * dice.Get(0.6, 0.9);
          addToProfile(floor, floor);
          // The foot lies 1 below the floor, so the boss's underside is buried in the shaft.
          // Braces evaluate from left to right, which fixes the order of the two draws.
          AddBosses(bodies, {from + dice.Get(1, 4), to - dice.Get(1, 4), outside}, floor - 1, dice);
          break;
        }
        default: {  // a keyway between the ends of a long boss
          const double floor = outside - dice.Get(1, 4);
          // Half the keyway's angle, rounded up to whole degrees. With outside 12 and a draw of 3
          // it is 14.3, so 15, and the boss runs from 15 to 345 degrees, which leaves a keyway of
          // 30 around angle 0.
          const int half = static_cast<int>(std::ceil(dice.Get(2, 6) / outside * 180 / std::numbers::pi));
          addToProfile(floor, floor);
          shaft::AddBoss(bodies, {from - kOver, floor - 1, 1.0 * half}, {to + kOver, outside, 360.0 - half});
        }
      }
      from = to;
    }
    if (isBored_) profile = Bore(profile.GetPoints(), dice);
    // As coarse as hosts hand them in.
    part = shaft::Revolve(profile, dice.Is(0.6) ? 0.01 : 0.05);
    part->Append(bodies);
  }

  // Smooth, with walls that lean everywhere.
  void MakeHandle(Dice& dice) {
    // A whole length lets the loop's unit steps end on it exactly, so the profile ends where the
    // section does.
    const double widest = dice.Get(10, 16), length = std::round(dice.Get(30, 50));
    const double wave = dice.Get(0.1, 0.3), twist = dice.Get(-0.1, 0.1);
    const int ridges = dice.Pick(2, 5);
    cadcam::kr2dPolyLine<double> profile;
    for (double x = 0; x <= length; ++x) profile.AddPoint(x, widest * (0.85 + 0.07 * std::sin(wave * x)));
    part = shaft::Revolve(profile, 0.001);
    for (auto& p : part->GetPointsForChange()) {
      // A whole number of ridges makes the cosine agree on both sides of atan2's jump from pi to
      // -pi, so the surface closes. The part stays within widest: 0.92 * 1.08 = 0.9936 of it at
      // most.
      const double factor = 1 + 0.08 * std::cos(ridges * std::atan2(p.z, p.y) + twist * p.x);
      p.y *= factor;
      p.z *= factor;
    }
    sections_ = {{0, length, widest}};
  }

  // Both ends get a bore with a counterbore. They are wide enough for short flutes to get below their rims,
  // and end before the next section.
  static cadcam::kr2dPolyLine<double> Bore(const std::vector<cadcam::krTPoint2d<double>>& outside,
                                           Dice& dice) {
    // Lists a bore from its floor outwards. The differences are signed, so one formula serves both
    // ends: with end.x 40, next.x 30 and factors 0.6 and 0.5 the floor lies at 34 and the step at
    // 37. A tenth or more of the thinner radius stays as wall.
    const auto makeBore = [&](const cadcam::krTPoint2d<double>& end, const cadcam::krTPoint2d<double>& next) {
      const double wide = std::min(end.y, next.y) * dice.Get(0.6, 0.9), narrow = wide * dice.Get(0.3, 0.8);
      const double floor = end.x + (next.x - end.x) * dice.Get(0.5, 0.9);
      const double step = end.x + (floor - end.x) * dice.Get(0.3, 0.9);
      return std::vector<cadcam::krTPoint2d<double>>{
          {floor, narrow}, {step, narrow}, {step, wide}, {end.x, wide}};
    };
    std::vector<cadcam::krTPoint2d<double>> points = makeBore(outside[0], outside[1]);
    points.insert(points.end(), outside.begin(), outside.end());
    const auto last = makeBore(outside.back(), outside[outside.size() - 2]);
    // Reversed, so that the profile runs out of the first bore, over the outside and in again to
    // the floor of the last one.
    points.insert(points.end(), last.rbegin(), last.rend());
    return cadcam::kr2dPolyLine<double>(std::move(points));
  }

  // A prism whose corners are cut off by the section's radius.
  static void AddFlats(cadcam::krTMesh<double>& bodies, const Section& section, int count, double distance) {
    // Divides 180 / count for each count from 1 to 6, so the angle midway between two flats, where
    // a corner can be, gets an outline point of its own.
    constexpr int kStep = 3;  // degrees
    cadcam::kr2dPolyLine<double> outline;
    for (int degrees = 0; degrees <= 360; degrees += kStep) {
      // The remainder brings 360 back to 0, so the last point equals the first exactly.
      const double angle = degrees % 360 * std::numbers::pi / 180;
      const double fromFlat = std::remainder(angle, 2 * std::numbers::pi / count);
      // With one or two flats the cosine falls to zero or below. The bound of 0.1 then puts the
      // flat ten times distance away, beyond the section's radius, and the arc is taken.
      const double toFlat = distance / std::max(std::cos(fromFlat), 0.1);
      const double radius = std::min(section.radius, toFlat);
      outline.AddPoint(radius * std::cos(angle), radius * std::sin(angle));
    }
    const cadcam::krExtrudedSolidDefinition prism(
        {.contours = {cadcam::kr2dContour<double>(outline)}, .planeOffset = section.from},
        {0, 0, section.to - section.from}, shaft::kUnits);
    bodies.Append(*cadcam::CreateExtrudedSolidMesh(prism, 0, 0.01, 2));
  }

  static void AddBosses(cadcam::krTMesh<double>& bodies, const Section& section, double foot, Dice& dice) {
    const int count = dice.Pick(1, 3);
    double from = dice.Get(0, 360);
    for (int i = 0; i < count; ++i) {
      // At most two thirds of the pitch, so bosses never meet: three of them span 16 to 80 degrees
      // each at a pitch of 120.
      const double to = from + 2 * dice.Pick(8, 120 / count);
      shaft::AddBoss(bodies, {section.from, foot, from}, {section.to, section.radius, to});
      from += 360.0 / count;
    }
  }

  // A bar that is longer than the part, a casting that follows its sections, or none.
  void MakeStock(Dice& dice) {
    double widest = 0;
    for (const Section& section : sections_) widest = std::max(widest, section.radius);
    const double length = sections_.back().to, more = dice.Get(2, 5);
    cadcam::kr2dPolyLine<double> profile;
    // Bored shafts skip this draw and the next one and get the bar in any case.
    const bool isKnown = isBored_ || dice.Is(0.85);
    if (!isKnown) {
      profile = {{0, widest}, {length, widest}};
    } else if (isBored_ || dice.Is(0.6)) {
      profile = {{-dice.Get(0, 4), widest + more}, {length + dice.Get(0, 4), widest + more}};
    } else {
      const double beside = std::min(more, 3.0);  // shorter than half a section
      for (size_t i = 0; i < sections_.size(); ++i) {
        // A border moves into the lower of its two sections, so the casting covers the side of the
        // higher one too: radii 12 and 8 that meet at x = 10 with beside 3 put it at 13. The outer
        // ends move away from the part. In a groove 8 long both borders move in by up to 3, which
        // leaves 2 between them.
        const auto getEnd = [&](size_t k) {
          const bool isFalling =
              k == sections_.size() || (k > 0 && sections_[k - 1].radius > sections_[k].radius);
          return (k == 0 ? 0 : sections_[k - 1].to) + (isFalling ? beside : -beside);
        };
        profile.AddPoint(getEnd(i), sections_[i].radius + more);
        profile.AddPoint(getEnd(i + 1), sections_[i].radius + more);
      }
    }
    stock = shaft::Revolve(profile);
    HandInGeometry(isKnown);
  }

  void ChooseMill(Dice& dice) {
    diameter = isBored_ ? dice.Get(4, 8) : dice.Get(4, 12);
    mill.flute = diameter * (isBored_ ? dice.Get(1, 1.5) : dice.Get(2, 4));
    // For bored shafts the added length alone, 25 or more, exceeds the deepest bore, 0.9 * 16 =
    // 14.4.
    mill.shank = mill.flute + dice.Get(isBored_ ? 25 : 10, 40);
    mill.holderRadius = (diameter + dice.Get(5, 25)) / 2;
    mill.holderLength = 40;
    // Flat and ball mills draw nothing here; a tapered one gets its corner just as a bull-nose
    // does.
    cornerRadius = shape == Shape::Flat   ? 0
                   : shape == Shape::Ball ? diameter / 2
                                          : diameter * dice.Get(0.1, 0.45);
    mill.radius = diameter / 2;
    mill.corner = cornerRadius;
    if (isBored_) mill.neck = diameter * dice.Get(0.9, 0.98);
    if (shape == Shape::Taper) mill.taper = dice.Get(1, 5);
    // Comes last, since the tool is made from the mill as it stands; neck and taper keep their
    // defaults where nothing set them.
    depot.SetToolInfo(MakeTool(mill, shaft::kUnits));
  }

  void SetParameters(Dice& dice) {
    kr5axParams& params = depot.GetMachParam();
    tolerance = dice.Is(0.7) ? 0.01 : 0.03;
    // The lower bound matters for small ball mills: diameter 4, corner 2 and factor 0.3 give 0.6,
    // so 0.8 is taken.
    stepover = std::max(0.8, (diameter - cornerRadius) * dice.Get(0.3, 0.7));
    depthStep = diameter * dice.Get(0.2, 0.4);
    if (dice.Is(0.3)) stockToLeave = dice.Get(0.1, 0.6);
    params.SetCutTolerance(tolerance);
    params.SetMaxStepoverDistance(stepover);
    params.SetMachDirForOneWay(dice.Is(0.5) ? kr5axParams::direction::DirClimb
                                            : kr5axParams::direction::DirConventional);
    params.SetCurMachType(dice.Is(0.5) ? kr5axParams::machType::MachtypeOneway
                                       : kr5axParams::machType::MachtypeZigzag);
    if (dice.Is(0.2)) {
      params.SetDistanceFlag(true);
      params.SetDistance(dice.Get(0.5, 3));
    }
    if (dice.Is(0.2)) {
      params.SetMaxAngleChangeFlg(true);
      params.SetMaxAngleChange(dice.Get(2, 10));
    }
    krRotaryMachiningBasedTpCalcParams& rotary = GetRotaryParams();
    const double direction = dice.Is(0.8) ? 1 : -1;
    rotary.SetRotationAxisDirection({direction, 0, 0});
    rotary.SetWallSurfacesStockToLeave(stockToLeave);
    rotary.GetMachiningAreaRoughingParams().SetDepthStep(depthStep);
    if (!isBored_ && dice.Is(0.4)) {
      const double length = sections_.back().to;
      // The start is at most 0.3 and the end at least 0.6 of the length, so the two never cross;
      // either can lie outside the part.
      axialLimits = {length * dice.Get(-0.1, 0.3), length * dice.Get(0.6, 1.1)};
      rotary.SetAxialLimitFlg(true);
      // The limits change sign with the axis: x = 4 is handed in as -4 when it points to -x.
      rotary.SetAxialLimitStart(direction * axialLimits.first);
      rotary.SetAxialLimitEnd(direction * axialLimits.second);
    }
  }

  void SetTurnMilling(Dice& dice) {
    using TurnMilling = krTurnMillingBasedTpCalcParams;
    kr5axParams& params = depot.GetMachParam();
    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmTurnMillingBased);
    methods.GetTriangleMeshBasedTpCalcParams().SetRampAngle(dice.Get(2, 6));
    // This cast and those below rely on the first two enumerators having the values 0 and 1.
    params.SetMachiningAreaMode(static_cast<kr5axParams::machiningAreaMode>(dice.Pick(0, 1)));
    TurnMilling& turnMilling = methods.GetTurnMillingBasedTpCalcParams();
    turnMilling.SetPartType(TurnMilling::PD_PartType::PdPtGenericMesh);
    turnMilling.SetAxialMoves(static_cast<TurnMilling::AxialMoves>(dice.Pick(0, 1)));
    turnMilling.SetCutDirection(static_cast<TurnMilling::CutDirection>(dice.Pick(0, 1)));
    turnMilling.SetLinkType(static_cast<TurnMilling::LinkType>(dice.Pick(0, 1)));
    if (dice.Is(0.3)) turnMilling.SetAxisOffsetDistance(diameter * dice.Get(0, 0.3));
    // The second draw is made only if the first fails, so the middle setting comes in 0.5 * 0.6 =
    // 0.3 of the cases and the last in 0.2.
    params.SetResearchProjectSettings(dice.Is(0.5)   ? L""
                                      : dice.Is(0.6) ? L"turnMillPreventExitChattering=false"
                                                     : L"turnMillDoFinishing=true");
  }

  void SetRotaryMachining(Dice& dice) {
    using Rotary = krRotaryMachiningBasedTpCalcParams;
    krTpCalcMethodsParams& methods = depot.GetMachParam().GetTpCalculationMethodsParams();
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmRotaryMachiningBased);
    Rotary& rotary = GetRotaryParams();
    // Rings set neither pattern nor machining type and run with what the depot starts with.
    if (kind == Kind::Spiral) rotary.SetPatternType(Rotary::PatternType::RmbPtOffsetSpiral);
    if (kind == Kind::Finishing) {
      rotary.SetMachiningType(Rotary::MachiningType::RmbMtFinishing);
      rotary.SetMachiningAreaMode(static_cast<Rotary::MachiningAreaMode>(dice.Pick(0, 2)));
    }
    if (dice.Is(0.25)) rotary.SetDepthStepMode(Rotary::DepthStepMode::DsmFlatlandDetectionMode);
    rotary.SetAdditionalCutsFlg(dice.Is(0.2));
    rotary.SetEnsureFinishCutFlg(dice.Is(0.2));
    if (dice.Is(0.2)) {
      rotary.SetSmoothCornersFlg(true);
      rotary.SetSmoothDistanceCorners(dice.Get(10, 60));
    }
  }

  void SetLinks(Dice& dice) {
    krLinkParams& links = depot.GetMachParam().GetLinkParams();
    // One angle serves the first entry and the lead-ins of all links; 0 switches them off
    // together.
    const double ramp = dice.Is(0.6) ? dice.Get(2, 6) : 0;
    const auto setRamp = [&](krLeadController& lead) {
      lead.SetIsUsed(ramp > 0);
      lead.GetLeadParams().SetAngle(ramp);
    };
    links.GetFirstEntry().SetType(static_cast<krFirstEntry::Type>(dice.Pick(0, 2)));
    links.GetLastExit().SetType(static_cast<krLastExit::Type>(dice.Pick(0, 2)));
    setRamp(links.GetFirstEntry().GetLeadController());
    // The element type is spelled out so that the four addresses convert to their common base.
    for (krInterlinkHandeler* way : std::initializer_list<krInterlinkHandeler*>{
             &links.GetGapsAlongCut(), &links.GetLinkBetweenSlices(), &links.GetLinkBetweenPasses(),
             &links.GetLinkBetweenRegions()}) {
      using Action = krMoveHandling::Action;
      // Only small moves get an action here; large ones keep theirs and get just the ramp.
      way->GetSmallMoveHandling().SetAction(dice.Is(0.5)   ? Action::ActionGapDirect
                                            : dice.Is(0.6) ? Action::ActionGapBlendSpline
                                                           : Action::ActionGapRapidPlane);
      for (krMoveHandling* moves : {&way->GetSmallMoveHandling(), &way->GetLargeMoveHandling()})
        setRamp(moves->GetMoveLeadController().GetLeadInController());
    }
    links.GetGapsAlongCut().GetGapSize().SetPercent(dice.Get(50, 300));
    using Lead = krLeadParams::Type;
    const Lead type = dice.Is(0.5)   ? Lead::TangentialArc
                      : dice.Is(0.5) ? Lead::TangentialLine
                                     : Lead::OrthogonalLine;
    // Both share the type, but each draws its own arc size, which is set for the line types too.
    for (krLeadParams* lead : {&links.GetLeadInDefaultParams(), &links.GetLeadOutDefaultParams()}) {
      lead->SetType(type);
      lead->SetArcDiaOverToolDia(dice.Get(30, 120));
    }
  }

  const bool isBored_;
  // Ordered along x from 0 on and without gaps, so the end of the last one is the part's length.
  std::vector<Section> sections_;
};

}  // namespace trials
