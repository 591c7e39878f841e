/*
 * Defines a turning holder by its insert, form and dimensions: a table supplies usual values and
 * tells lengths from angles, and rules refuse dimensions that don't fit together. The insert is
 * first mapped to a family, and family and form then select the table row and the rules, so a new
 * form needs a row as well as its place in a validator. Parameters are validated when they are
 * filled from the table and again when a solid is built from them, because their fields can be
 * changed in between.
 */
#include "cadcam/turningtools/krturningsoliddefinition.h"

#include <string_view>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/toolparts/krtoolchecks.h"
#include "cadcam/turningtools/krtypedextrudedtool.h"

namespace cadcam {

namespace {

using Parameters = krTurningSolidDefinitionParameters;
using Insert = krInsertType;
using Holder = krHolderType;

// Inserts that share their rules.
enum class Family { Triangle, Rhomboid, RoundLike, Groove };

Family GetFamily(Insert insert) {
  switch (insert) {
    case Insert::Triangle:
      return Family::Triangle;
    case Insert::Diamond:
    case Insert::Parallelogram:
    case Insert::Square:
      return Family::Rhomboid;
    case Insert::Octagonal:
    case Insert::Pentagonal:
    case Insert::Round:
    case Insert::Hexagonal:
      return Family::RoundLike;
    case Insert::Groove:
      return Family::Groove;
  }
  throw krcadcamException(2264);
}

// What one holder form has: usual values in mm or degrees, and which of them are lengths.
struct HolderForm {
  Family family;
  Holder holder;
  // Values left out of a row are 0, which is what validation demands of dimensions that the form
  // doesn't have. A nonzero value whose letter isn't in lengths is an angle, such as E = 60 in the
  // triangle's GenericB.
  std::array<double, 9> values;  // A to I
  std::string_view lengths;
};

constexpr HolderForm kForms[] = {
    {Family::Triangle, Holder::GenericA, {100, 30, 26, 30, 10, 10}, "ABCDEF"},
    {Family::Triangle, Holder::GenericB, {100, 30, 26, 30, 60}, "ABCD"},
    {Family::Triangle, Holder::GenericC, {100, 30, 26}, "ABC"},
    {Family::Triangle, Holder::GenericD, {100, 30, 26, 30, 60, 30}, "ABCD"},
    {Family::Triangle, Holder::BoreA, {100, 70, 26, 30, 10, 10, 10}, "ABCDEFG"},
    {Family::Rhomboid, Holder::GenericA, {100, 30, 26, 30, 55, 35}, "ABCD"},
    {Family::Rhomboid, Holder::GenericB, {100, 30, 26, 30, 20, 20, 35}, "ABCDEF"},
    {Family::Rhomboid, Holder::GenericC, {100, 30, 26, 30, 60, 30}, "ABCD"},
    {Family::Rhomboid, Holder::GenericD, {100, 30, 26, 30, 20, 20, 30}, "ABCDEF"},
    {Family::Rhomboid, Holder::GenericE, {100, 30, 30}, "ABC"},
    {Family::Rhomboid, Holder::GenericF, {100, 30, 30, 60}, "ABC"},
    {Family::Rhomboid, Holder::GenericG, {100, 30, 26, 30, 50}, "ABCD"},
    {Family::Rhomboid, Holder::BoreA, {100, 30, 26, 30, 20, 20}, "ABCEF"},
    {Family::Rhomboid, Holder::BoreB, {100, 30, 26, 30, 20, 20, 30}, "ABCDEF"},
    {Family::Rhomboid, Holder::BoreC, {100, 30, 26, 30, 20, 20}, "ABCDEF"},
    {Family::RoundLike, Holder::GenericA, {100, 30, 30, 8, 45}, "ABCD"},
    {Family::RoundLike, Holder::GenericB, {100, 30, 30, 8, 45, 26}, "ABCDF"},
    {Family::RoundLike, Holder::BoreA, {100, 70, 26, 30, 20, 20, 3, 3, 20}, "ABCDEFGH"},
    {Family::Groove, Holder::GenericA, {100, 30, 26, 6, 45}, "ABCD"},
    {Family::Groove, Holder::GenericB, {100, 30, 26, 6, 45}, "ABCD"},
    {Family::Groove, Holder::GenericC, {100, 10, 20, 6}, "ABCD"},
};

// The insert is judged first, so an unknown one raises 2264 whatever the holder; a form without a
// row, None included, raises 2267. The reference points into kForms and stays valid.
const HolderForm& FindForm(Insert insert, Holder holder) {
  const Family family = GetFamily(insert);
  for (const HolderForm& form : kForms)
    if (form.family == family && form.holder == holder) return form;
  throw krcadcamException(2267);
}

// The rules that the dimensions of the forms are made of. Numbers that aren't finite break all of them.
class Rules {
 public:
  explicit Rules(const Parameters& parameters) : p_(parameters) {}

  void Positive(std::string_view dimensions) const {
    for (const char d : dimensions) Require(p_[d] > kSlack && std::isfinite(p_[d]), 2268);
  }
  void Zero(std::string_view dimensions) const {
    for (const char d : dimensions) Require(std::abs(p_[d]) <= kSlack, 2040);
  }
  // 0 is refused and 90 accepted because the outlines divide by the tangent of these angles:
  // towards 0 an edge would fall without end, at 90 it is flat.
  void Acute(char d, int code) const { Require(p_[d] - kSlack > 0 && p_[d] <= 90 + kSlack, code); }
  void Turn(char d, int code) const { Require(p_[d] + kSlack >= 0 && p_[d] <= 360 + kSlack, code); }
  // The code depends on the pair, and a new pair would get the last code of its larger letter. An
  // infinite larger value would pass here, so each use comes after Positive has tested that
  // letter.
  void Greater(char larger, char smaller) const {
    const int code = larger == 'A'   ? (smaller == 'B' ? 2271 : 2273)
                     : larger == 'B' ? 2274
                     : larger == 'C' ? (smaller == 'F' ? 2044 : 2272)
                                     : 2046;
    Require(p_[larger] > p_[smaller] + kSlack, code);
  }

 private:
  // Not a copy: the parameters must outlive the rules.
  const Parameters& p_;
};

void ValidateTriangle(const Parameters& p, const Rules& rules) {
  rules.Positive("ABC");
  rules.Zero("HI");
  rules.Greater('A', 'B');
  switch (p.holderType) {
    case Holder::GenericA:
      rules.Positive("DEF");
      rules.Zero("G");
      break;
    case Holder::GenericB:
      rules.Positive("D");
      rules.Acute('E', 2269);
      rules.Zero("FG");
      break;
    case Holder::GenericC:
      // D has to be 0 in this form, so it returns before D is compared with C.
      return rules.Zero("DEFG");
    case Holder::GenericD:
      rules.Positive("D");
      rules.Acute('E', 2269);
      rules.Turn('F', 2270);
      rules.Zero("G");
      break;
    default:
      rules.Positive("DEFG");
  }
  rules.Greater('D', 'C');
  if (p.holderType != Holder::GenericA && p.holderType != Holder::BoreA) return;
  rules.Greater('C', 'F');
  rules.Greater('B', 'E');
  if (p.holderType == Holder::GenericA) return;
  // B is measured from the shank's end in BoreA, so the head is A - B long and both E and G have
  // to end within it: A = 100 and B = 70 leave 30.
  Require(p['E'] < p['A'] - p['B'] - kSlack, 2047);
  Require(p['G'] < p['A'] - p['B'] - kSlack, 2048);
}

void ValidateRhomboid(const Parameters& p, const Rules& rules) {
  rules.Positive("ABC");
  rules.Greater('A', 'B');
  bool hasStep = true;
  switch (p.holderType) {
    case Holder::GenericA:
    case Holder::GenericC:
      rules.Positive("D");
      rules.Acute('E', 2269);
      rules.Turn('F', 2270);
      rules.Zero("GHI");
      hasStep = false;
      break;
    case Holder::GenericB:
    case Holder::GenericD:
    case Holder::BoreB:
      rules.Positive("DEF");
      rules.Turn('G', 2056);
      rules.Zero("HI");
      break;
    case Holder::GenericE:
      return rules.Zero("DEFGHI");
    case Holder::GenericF:
      rules.Acute('D', 2275);
      return rules.Zero("EFGHI");
    case Holder::GenericG:
      rules.Positive("D");
      rules.Acute('E', 2269);
      rules.Zero("FGHI");
      hasStep = false;
      break;
    case Holder::BoreA:
      rules.Positive("FE");
      rules.Turn('D', 2055);
      rules.Zero("GHI");
      break;
    default:
      rules.Positive("DEF");
      rules.Zero("GHI");
  }
  // D is an angle in BoreA and can't be compared with the width C; GenericE and GenericF have
  // returned by now.
  if (p.holderType != Holder::BoreA) rules.Greater('D', 'C');
  if (!hasStep) return;
  rules.Greater('C', 'F');
  rules.Greater('B', 'E');
}

void ValidateRoundLike(const Parameters& p, const Rules& rules) {
  rules.Positive("ABCD");
  rules.Greater('A', 'B');
  switch (p.holderType) {
    case Holder::GenericA:
      rules.Acute('E', 2269);
      rules.Zero("FGHI");
      Require(p['C'] / 2 > p['D'] / 2 + kSlack, 2272);
      break;
    case Holder::GenericB:
      rules.Acute('E', 2269);
      rules.Positive("F");
      rules.Zero("GHI");
      rules.Greater('C', 'D');
      // The shank's width F lies between the head's D and the full width C, as in 8 < 26 < 30.
      Require(p['F'] - kSlack > p['D'] && p['C'] - kSlack > p['F'], 2049);
      break;
    default:
      rules.Positive("EFGH");
      rules.Acute('I', 2054);
      rules.Greater('D', 'C');
      rules.Greater('C', 'F');
      Require(p['E'] < p['A'] - p['B'] - kSlack, 2047);
  }
}

void ValidateGroove(const Parameters& p, const Rules& rules) {
  rules.Positive("ABCD");
  rules.Zero("FGHI");
  // The shank's length A is measured from the top of the arm, which is D high, so it has to exceed
  // D to come out below it.
  if (p.holderType == Holder::GenericC) {
    rules.Zero("E");
    return rules.Greater('A', 'D');
  }
  rules.Acute('E', 2269);
  rules.Greater('A', 'B');
  // GenericA widens by half the difference on each side and GenericB by all of it on one side, and
  // that widening has to exceed the slack: C = 26 and D = 6 give 10 and 20.
  const double share = p.holderType == Holder::GenericA ? 0.5 : 1.0;
  Require(p['C'] * share > p['D'] * share + kSlack, 2272);
}

// Catalogues give inches with two decimals.
double ToUnits(double millimetres, measures::krUnitsFactory::Units units) {
  // 30 mm are 118.11 hundredths of an inch and become 1.18; with units other than Inch the
  // millimetres are kept.
  return units == measures::krUnitsFactory::Inch ? std::round(millimetres / 25.4 * 100) / 100 : millimetres;
}

}  // namespace

krTypedExtrudedSolidDefinition::krTypedExtrudedSolidDefinition(double depth, krShankKind shankKind,
                                                               krToolHand hand, Units units)
    : krSolidDefinition(units), depth_(depth), shankKind_(shankKind), hand_(hand) {
  Require(hand <= krToolHand::Right, 2266);
  // Tested before the general check so that Cylindrical gets its own code; the next line then
  // catches numbers outside the enum.
  Require(shankKind != krShankKind::Cylindrical, 2259);
  Require(shankKind == krShankKind::Rectangular, 2265);
  Require(depth > kSlack && std::isfinite(depth), 2036);
}

// The units aren't used here, so the factor alone has to carry a conversion.
void krTypedExtrudedSolidDefinition::Scale(Units, const double& factor) {
  depth_ *= factor;
}

// The member units is declared last and so is set after depth, which is why the depth is converted
// with the argument. The insert and holder are set before the body runs, as IsLength needs them.
// Validation comes last and sees the rounded values.
krTurningSolidDefinitionParameters::krTurningSolidDefinitionParameters(Units definitionUnits, Insert insert,
                                                                       Holder holder)
    : insertType(insert), holderType(holder), depth(ToUnits(10, definitionUnits)), units(definitionUnits) {
  const HolderForm& form = FindForm(insert, holder);
  for (char d = 'A'; d <= 'I'; ++d) {
    const double value = form.values[d - 'A'];
    (*this)[d] = IsLength(d) ? ToUnits(value, units) : value;
  }
  Validate();
}

bool krTurningSolidDefinitionParameters::IsLength(char dimension) const {
  return FindForm(insertType, holderType).lengths.find(dimension) != std::string_view::npos;
}

void krTurningSolidDefinitionParameters::Validate() const {
  // Called only for its exceptions. The default branches of the validators rely on it: they take
  // whatever form is left to be one with a row.
  FindForm(insertType, holderType);
  const Rules rules(*this);
  switch (GetFamily(insertType)) {
    case Family::Triangle:
      return ValidateTriangle(*this, rules);
    case Family::Rhomboid:
      return ValidateRhomboid(*this, rules);
    case Family::RoundLike:
      return ValidateRoundLike(*this, rules);
    case Family::Groove:
      return ValidateGroove(*this, rules);
  }
}

// The base checks hand, shank and depth, which Validate doesn't look at, and does so first; their
// codes therefore come before those of the dimensions.
krTurningSolidDefinition::krTurningSolidDefinition(const Parameters& parameters)
    : krTypedExtrudedSolidDefinition(parameters.depth, parameters.shankKind, parameters.hand,
                                     parameters.units),
      parameters_(parameters) {
  parameters_.Validate();
}

void krTurningSolidDefinition::Scale(Units units, const double& factor) {
  krTypedExtrudedSolidDefinition::Scale(units, factor);
  // Angles have to stay as they are: 60 degrees times 25.4 would be 1524. GetDepth reads the
  // base's own depth, which the call above has scaled.
  for (char d = 'A'; d <= 'I'; ++d)
    if (parameters_.IsLength(d)) parameters_[d] *= factor;
}

krSolidDefinition::Box krTurningSolidDefinition::GetBoundingBox() const {
  const Parameters& p = parameters_;
  const Family family = GetFamily(p.insertType);
  kr2dBoundingBox<double> outline;
  if (family == Family::Groove && p.holderType == Holder::GenericC) {
    outline.SetFromCorners({0, 0}, {p['B'] + p['C'], -p['A']});
  } else if (family == Family::Rhomboid && (p.holderType == Holder::BoreA || p.holderType == Holder::BoreC)) {
    // The width of these outlines depends on the insert's sides and angle, which the parameters
    // don't hold.
    throw misc::krException(
        0, L"cadcam::krTurningSolidDefinitionHelper::Get2dBoundingBox: Unsupported insert and type!");
  } else {
    // D is an angle in GenericF, so 60 degrees must not count as a width of 60; C alone decides
    // there.
    const bool isAngle = family == Family::Rhomboid && p.holderType == Holder::GenericF;
    outline.SetFromCorners({0, 0}, {std::max(p['C'], isAngle ? 0 : p['D']), -p['A']});
  }
  const kr2dContour<double> sides(kr2dPolyLineUtils::CreateFromBoundingBox(outline));
  return ExtrudeHolderOutline(sides, *this, 0.0).GetBoundingBox();
}

misc::krAutoPointer<krSolidDefinition> krTurningSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krTurningSolidDefinition>(*this);
}

// No holder form is passed, so GenericA applies. Each family has a row for it, and a known insert
// therefore can't raise 2267.
krHolderDefinition krTurningSolidDefinition::CreateDefaultHolder(Insert insertType, Units units) {
  return krHolderDefinition(krTurningSolidDefinition(Parameters(units, insertType)));
}

}  // namespace cadcam
