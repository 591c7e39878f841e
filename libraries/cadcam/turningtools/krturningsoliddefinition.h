// The holder of a turning tool, given by its form and up to nine dimensions.
#pragma once

#include <array>

#include "cadcam/toolparts/krtoolpartdefinition.h"

namespace cadcam {

enum class krShankKind : uint32_t { Rectangular, Cylindrical };  // the second is reserved and refused
enum class krToolHand : uint32_t { Left, Right };

// What both kinds of turning holders have.
class KR_EXPORT krTypedExtrudedSolidDefinition : public krSolidDefinition {
 public:
  // Of the holder's body, measured across the insert.
  double GetDepth() const { return depth_; }
  krShankKind GetShankKind() const { return shankKind_; }
  krToolHand GetHand() const { return hand_; }
  // The extent in y; an empty solid raises.
  double GetHeight() const override { return GetBoundingBox().GetSizeY(); }
  void Scale(Units units, const double& factor) override;

 protected:
  explicit krTypedExtrudedSolidDefinition(Units units)
      : krSolidDefinition(units), depth_(units == measures::krUnitsFactory::Inch ? 0.393 : 10.0) {}
  // Wrong values raise 2266 (hand), 2259 and 2265 (shank) and 2036 (depth).
  krTypedExtrudedSolidDefinition(double depth, krShankKind shankKind, krToolHand hand, Units units);

 private:
  double depth_;
  krShankKind shankKind_ = krShankKind::Rectangular;
  krToolHand hand_ = krToolHand::Right;
};

enum class krInsertType : uint32_t {
  Triangle,
  Diamond,
  Parallelogram,
  Square,
  Octagonal,
  Pentagonal,
  Round,
  Hexagonal,
  Groove
};
enum class krHolderType : uint32_t {
  GenericA,
  GenericB,
  GenericC,
  GenericD,
  GenericE,
  GenericF,
  GenericG,
  None,  // no holder has this form
  BoreA,
  BoreB,
  BoreC
};

struct KR_EXPORT krTurningSolidDefinitionParameters {
  using Units = measures::krUnitsFactory::Units;

  // The usual dimensions of the holder for the insert. Forms that don't go with it raise 2264 or 2267.
  explicit krTurningSolidDefinitionParameters(Units units, krInsertType insertType = krInsertType::Triangle,
                                              krHolderType holderType = krHolderType::GenericA);
  // Raises the code of the first rule that is broken. Dimensions that the form doesn't have must be 0.
  void Validate() const;
  // Which of the dimensions are lengths; the others are angles in degrees.
  bool IsLength(char dimension) const;

  // The dimensions are called A to I. In most forms A is the length, B that of the head, C the shank's width
  // and D the head's; the others shape the head. krTypedExtrudedToolConverter::ConvertHolder draws it.
  double& operator[](char dimension) { return dimensions[dimension - 'A']; }
  double operator[](char dimension) const { return dimensions[dimension - 'A']; }

  krInsertType insertType;
  krHolderType holderType;
  krShankKind shankKind = krShankKind::Rectangular;
  krToolHand hand = krToolHand::Right;
  double depth;
  std::array<double, 9> dimensions{};
  Units units;
};

class KR_EXPORT krTurningSolidDefinition : public krTypedExtrudedSolidDefinition {
 public:
  explicit krTurningSolidDefinition(const krTurningSolidDefinitionParameters& parameters);

  krInsertType GetInsertType() const { return parameters_.insertType; }
  krHolderType GetHolderType() const { return parameters_.holderType; }
  double GetParameter(char dimension) const { return parameters_[dimension]; }

  void Scale(Units units, const double& factor) override;
  // Diamond, parallelogram and square inserts in the bores A and C have no box: they raise.
  Box GetBoundingBox() const override;
  void AcceptVisitor(krSolidDefinitionVisitorGetter& visitor) const override { visitor.Visit(*this); }
  misc::krAutoPointer<krSolidDefinition> Clone() const override;

  static krHolderDefinition CreateDefaultHolder(krInsertType insertType, Units units);

 private:
  krTurningSolidDefinitionParameters parameters_;
};

}  // namespace cadcam
