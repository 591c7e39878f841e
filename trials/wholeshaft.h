// A random shaft as designers draw them: measures are whole, in mm or inches, floors and shoulders lie on
// layers, limits at faces, and the mill is as wide and as round as what it cuts.
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "trials/joboptions.h"
#include "trials/randomshaft.h"
#include "trials/resize.h"

namespace trials {

// Builds a milling job on a random shaft from a seed and notes down the floors that the result is
// to be judged by. The constructor runs the steps in a fixed order: measures first, then the part,
// which sets the profile, shoulders, length and bar that limits and stock read. Steps share one
// Dice, so an added or moved draw changes what later steps get for the same seed. Lengths stay in
// job units in the private members and the depot, while floors, axial limits and the finished
// meshes end up in mm.
class WholeShaft : public RandomShaft {
 public:
  // Kind, shape and units come straight from the seed, so 24 seeds in a row meet each combination
  // once. Seed 17 gives kind 1, shape 17 / 4 % 3 = 1 and, as 17 / 12 is odd, inches.
  explicit WholeShaft(uint64_t seed)
      : RandomShaft(static_cast<Kind>(seed % 4), static_cast<Shape>(seed / 4 % 3),
                    seed / 12 % 2 ? measures::krUnitsFactory::Inch : measures::krUnitsFactory::Metric) {
    Dice dice(seed + 0xF0000000);
    ChooseMeasures(dice);
    MakePart(dice);
    HandInMill();
    SetParameters(dice);
    SetLimits(dice);
    MakeStock(dice);
  }

 private:
  using PlanePoint = cadcam::krTPoint2d<double>;

  // Lengths are in the job's units in here, and in mm for those who judge it.
  bool IsInch() const { return depot.GetUnits() == measures::krUnitsFactory::Inch; }
  double GetMillimetres(double length) const { return length * (IsInch() ? 25.4 : 1); }
  double FromMillimetres(double length) const { return length / GetMillimetres(1); }
  double Choose(Dice& dice, const std::vector<double>& metric, const std::vector<double>& inch) const {
    const std::vector<double>& values = IsInch() ? inch : metric;
    return values[dice.Pick(0, static_cast<int>(values.size()) - 1)];
  }
  // As a drawing says it.
  double GetRadius(int steps) const { return std::round(steps * step_ * 1e4) / 1e4; }

  void ChooseMeasures(Dice& dice) {
    width_ = Choose(dice, {4, 5, 6, 8, 10}, {0.1875, 0.25, 0.375});
    step_ = Choose(dice, {0.6, 0.8, 1, 1.2, 1.5, 2}, {0.03, 0.04, 0.05, 0.06});
    // A mill 8 wide gets a corner of 0 when flat, 4 as a ball and 2 otherwise. A corner of 0 is
    // tested for by equality further down.
    corner_ = shape == Shape::Flat ? 0 : shape == Shape::Ball ? width_ / 2 : width_ / 4;
    diameter = GetMillimetres(width_);
    cornerRadius = GetMillimetres(corner_);
    depthStep = GetMillimetres(step_);
    stepover = dice.Is(0.5) ? diameter : diameter / 2;
  }

  // Shoulders that rise, with grooves between them, round the shaft and along it.
  void MakePart(Dice& dice) {
    const double shoulder = width_ * dice.Pick(1, 2);
    // One step more than the whole steps in the corner, so a groove is deeper than the corner's
    // arc: corner 4 and step 1.5 give 3 steps, or 4.5.
    const int corner = static_cast<int>(corner_ / step_) + 1;  // grooves are as deep as the mill's corner
    // Leaves at least 6 mm of radius under the deepest floor. With count 3 the first level is bar_
    // - 4, and the lowest floor lies corner + 3 steps below it, which leaves just the rounded-up 6
    // mm.
    bar_ = corner + 7 + static_cast<int>(std::ceil(FromMillimetres(6) / step_));
    cadcam::krTMesh<double> bodies(depot.GetUnits());
    const int count = dice.Pick(2, 3);
    // The level rises by one step at most after each groove, so even the last shoulder stays a
    // step or more below the bar.
    int level = bar_ - 1 - count;
    const auto addShoulder = [&] {
      const double from = length_;
      profile_.AddPoint(length_, GetRadius(level));
      profile_.AddPoint(length_ += shoulder, GetRadius(level));
      shoulders_.push_back({from, GetRadius(level)});
      AddRound("shoulder", from, GetRadius(level), false);
    };
    addShoulder();
    for (int i = 0; i < count; ++i) {
      // Counted from the shoulder before the groove; the one after it is as high or one step
      // higher.
      const int floor = level - 1 - corner - dice.Pick(0, 2);
      if (kind != Kind::TurnMilling && dice.Is(0.5)) {
        AddKeyways(bodies, GetRadius(floor), GetRadius(level - 1), dice);
      } else {
        AddRing(GetRadius(floor), width_ * (dice.Is(0.5) ? 1 : 3));
      }
      level += dice.Pick(0, 1);
      addShoulder();
    }
    part = meshtools::RevolveProfileAroundAxis(profile_, {1, 0, 0}, {}, FromMillimetres(kChord),
                                               depot.GetUnits());
    // Joined only after the revolve, as separate bodies that overlap the shaft, not as one merged
    // surface.
    part->Append(bodies);
  }

  // Takes its floor by value in job units and stores it in mm; the angle stays in radians.
  void AddFloor(Floor floor) {
    for (double* length : {&floor.from, &floor.to, &floor.radius, &floor.width})
      *length = GetMillimetres(*length);
    floors.push_back(floor);
  }

  // Up to the present end, without what the mill's corners leave.
  void AddRound(const char* name, double from, double radius, bool isNarrow) {
    // Reads length_ as the far end, so callers must have moved it on already.
    const double middle = (from + length_) / 2, half = GetFlatHalf(length_ - from);
    AddFloor(
        {.name = name, .from = middle - half, .to = middle + half, .radius = radius, .isNarrow = isNarrow});
  }
  // A ball in a groove of its own width leaves no flat at all, so a tenth of the mill's width is
  // kept on each side: width 8 gives 0.8, not 0.
  double GetFlatHalf(double width) const { return std::max(width / 2 - corner_, width_ / 10); }

  // The corners of a groove's floor, with the mill's own radius.
  void AddCorner(cadcam::kr2dPolyLine<double>& outline, const PlanePoint& center, double fromDegrees) const {
    // A sharp corner is its own centre, and the division by corner_ below would fail.
    if (corner_ == 0) return outline.AddPoint(center);
    // The widest angle whose chord stays within kChord of the arc. A corner of 2 mm gives about
    // 0.141 radians, so the quarter circle takes 12 steps and 13 points.
    const double chord = 2 * std::acos(1 - FromMillimetres(kChord) / corner_);
    const int steps = static_cast<int>(std::ceil(std::numbers::pi / 2 / chord));
    for (int i = 0; i <= steps; ++i) {
      const double angle = (fromDegrees + 90.0 * i / steps) * std::numbers::pi / 180;
      outline.AddPoint(center + PlanePoint(std::cos(angle), std::sin(angle)) * corner_);
    }
  }

  void AddRing(double floor, double width) {
    const double from = length_;
    length_ += width;
    // From 180 to 270 degrees the arc leads from the wall down to the floor, and from 270 to 360
    // up to the other wall. The straight walls appear by joining these ends to the neighbouring
    // shoulders.
    AddCorner(profile_, {from + corner_, floor + corner_}, 180);
    AddCorner(profile_, {length_ - corner_, floor + corner_}, 270);
    // Exact comparison holds here, because the caller multiplies width_ by 1 or 3.
    const bool isNarrow = width == width_;
    AddRound(!isNarrow ? "recess" : corner_ > 0 ? "hollow" : "groove", from, floor, isNarrow);
  }

  // As wide as the mill, in a section a little lower than the shoulders at both ends: no face lies on
  // another.
  void AddKeyways(cadcam::krTMesh<double>& bodies, double floor, double outside, Dice& dice) {
    const double over = FromMillimetres(0.5), from = length_, half = width_ / 2;
    const int count = dice.Pick(1, 3);
    // Some were drawn in the other units, and their places rounded.
    const double beside = corner_ > 0 || dice.Is(0.5) ? 0 : FromMillimetres(dice.Get(-0.01, 0.01));
    length_ += width_ * dice.Pick(3, 5);
    for (const double x : {from, length_}) profile_.AddPoint(x, floor - 2 * over);
    cadcam::kr2dPolyLine<double> outline;
    for (int i = 0; i < count; ++i) {
      const double middle = 2 * std::numbers::pi * i / count;
      cadcam::kr2dPolyLine<double> keyway;  // to the side, and away from the axis
      // Height of the outer circle at this distance to the side, so the keyway's walls end on it.
      // The root is real since outside exceeds 6 mm and half a mill is 5 mm at most.
      const auto getHeight = [&](double side) { return std::sqrt(outside * outside - side * side); };
      keyway.AddPoint(beside - half, getHeight(beside - half));
      AddCorner(keyway, {beside - half + corner_, floor + corner_}, 180);
      AddCorner(keyway, {beside + half - corner_, floor + corner_}, 270);
      keyway.AddPoint(beside + half, getHeight(beside + half));
      // Turns the keyway to its angle: out points away from the axis, aside a quarter turn further
      // on, so the outline runs one way round.
      const PlanePoint out(std::cos(middle), std::sin(middle)), aside(-out.y, out.x);
      for (const PlanePoint& p : keyway.GetPoints()) outline.AddPoint(aside * p.x + out * p.y);
      const double first = middle + std::asin((beside + half) / outside);
      // The near edge of the next keyway. With a single keyway this is its own other edge, almost
      // a full turn later.
      const double last = middle + 2 * std::numbers::pi / count + std::asin((beside - half) / outside);
      const int steps = static_cast<int>(std::ceil((last - first) / 0.05));
      // Leaves out both ends of the arc, which the keyways' own edge points already supply.
      for (int k = 1; k < steps; ++k) {
        const double angle = first + (last - first) * k / steps;
        outline.AddPoint(outside * std::cos(angle), outside * std::sin(angle));
      }
      AddFloor({.name = corner_ > 0 ? "flute" : "keyway",
                .from = from + half,
                .to = length_ - half,
                .radius = floor,
                .width = 2 * GetFlatHalf(width_),
                .angle = middle,
                .isNarrow = true});
    }
    outline.AddPoint(outline.GetPoints().front());
    const cadcam::krExtrudedSolidDefinition prism(
        {.contours = {cadcam::kr2dContour<double>(outline)}, .planeOffset = from - over},
        {0, 0, length_ - from + 2 * over}, depot.GetUnits());
    bodies.Append(*cadcam::CreateExtrudedSolidMesh(prism, 0, FromMillimetres(kChord), 2));
  }

  void HandInMill() {
    mill = {.radius = width_ / 2,
            .corner = corner_,
            .taper = 0,
            .flute = FromMillimetres(25),
            .shank = FromMillimetres(45),
            .holderRadius = FromMillimetres(20),
            .holderLength = FromMillimetres(80)};
    depot.SetToolInfo(MakeTool(mill, depot.GetUnits()));
  }

  void SetParameters(Dice& dice) {
    using Rotary = krRotaryMachiningBasedTpCalcParams;
    using TurnMilling = krTurnMillingBasedTpCalcParams;
    kr5axParams& params = depot.GetMachParam();
    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    params.SetCutTolerance(FromMillimetres(tolerance));
    // The ratio is exactly 1 or 0.5, whereas turning the stepover back from mm could miss width_
    // by a rounding error.
    params.SetMaxStepoverDistance(width_ * (stepover / diameter));  // to the last bit
    Rotary& rotary = GetRotaryParams();
    rotary.SetRotationAxisDirection({1, 0, 0});
    rotary.GetMachiningAreaRoughingParams().SetDepthStep(step_);
    if (kind == Kind::TurnMilling) {
      methods.SetMethod(krTpCalcMethodsParams::Method::TcmTurnMillingBased);
      methods.GetTurnMillingBasedTpCalcParams().SetPartType(TurnMilling::PD_PartType::PdPtGenericMesh);
      params.SetResearchProjectSettings(L"turnMillPreventExitChattering=false");
      // Turn milling leaves before the draw for flatland detection; the depth step above is set
      // for it too.
      return;
    }
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmRotaryMachiningBased);
    if (kind == Kind::Spiral) rotary.SetPatternType(Rotary::PatternType::RmbPtOffsetSpiral);
    if (kind == Kind::Finishing) {
      rotary.SetMachiningType(Rotary::MachiningType::RmbMtFinishing);
      rotary.SetMachiningAreaMode(Rotary::MachiningAreaMode::RmbMamWallAndHub);
    }
    if (dice.Is(0.4)) rotary.SetDepthStepMode(Rotary::DepthStepMode::DsmFlatlandDetectionMode);
  }

  // At shoulders, and at the faces beside them.
  void SetLimits(Dice& dice) {
    krRotaryMachiningBasedTpCalcParams& rotary = GetRotaryParams();
    double from = 0;
    if (dice.Is(0.5)) {
      // There are at least three shoulders, so the second exists.
      if (dice.Is(0.5)) from = shoulders_[1].x;
      rotary.SetAxialLimitFlg(true);
      rotary.SetAxialLimitStart(from);
      rotary.SetAxialLimitEnd(length_);
      axialLimits = {GetMillimetres(from), GetMillimetres(length_)};
    }
    if (kind == Kind::TurnMilling || dice.Is(0.5)) return;
    const double lowest = shoulders_[dice.Pick(0, static_cast<int>(shoulders_.size()) - 1)].y;
    rotary.SetRadialLimitFlg(true);
    rotary.SetRadialLimitStart(lowest);
    rotary.SetRadialLimitEnd(GetRadius(bar_));
    // Floors below the radial limit are not to be reached, so they are no longer expected. The
    // small margin keeps a floor that lies on the limit.
    std::erase_if(floors, [&](const Floor& floor) { return floor.radius < GetMillimetres(lowest) - 1e-6; });
  }

  // Files hold single precision: 7.2 comes as 7.1999998.
  void MakeStock(Dice& dice) {
    const double more = dice.Is(0.5) ? 0 : FromMillimetres(2);
    stock = meshtools::RevolveProfileAroundAxis({{-more, GetRadius(bar_)}, {length_ + more, GetRadius(bar_)}},
                                                {1, 0, 0}, {}, FromMillimetres(kChord), depot.GetUnits());
    for (const Solid& mesh : {part, stock}) {
      for (auto& p : mesh->GetPointsForChange()) {
        for (int i = 0; i < 3; ++i) p[i] = static_cast<float>(p[i]);
      }
    }
    // Rounding has to come before this, in job units, and the change to mm after it, so that the
    // job is handed in with its own units.
    HandInGeometry(true);
    for (const Solid& mesh : {part, stock}) mesh->ChangeUnits(measures::krUnitsFactory::Metric);
  }

  static constexpr double kChord = 0.005;  // mm, how far chords lie beside their circle

  // In job units; diameter, cornerRadius and depthStep hold the same measures in mm.
  double width_ = 0, corner_ = 0, step_ = 0;  // of the mill, and between layers
  int bar_ = 0;                               // its radius, in steps
  // The end reached so far while the part is built, and the whole length from then on.
  double length_ = 0;
  cadcam::kr2dPolyLine<double> profile_;
  std::vector<PlanePoint> shoulders_;  // where they begin, and their radius
};

// The options for bored shafts and handles matter only to the plain random shaft. Resizing is
// passed the depot and the mill, and is skipped at size 1.
inline std::unique_ptr<RandomShaft> MakeShaft(uint64_t seed, const JobOptions& options) {
  std::unique_ptr<RandomShaft> made =
      options.isWhole ? std::make_unique<WholeShaft>(seed)
                      : std::make_unique<RandomShaft>(seed, options.isBored, options.isHandle);
  if (options.size != 1) Resize(made->depot, made->mill, options.size);
  return made;
}

}  // namespace trials
