// The base of every cutting tool.
//
// A tool is a stack of parts along its axis, which is +z with the tip at z = 0: cutting part, non-cutting
// part, arbor and holder. Tools are values: constructors refuse what can't be a tool.
#pragma once

#include "cadcam/toolparts/krtoolvisitor.h"
#include "mathdef/krboundingbox.h"
#include "mathdef/krunits.h"

namespace cadcam {

class krArborDefinition;
class krHolderDefinition;

// Parts are chosen by adding up their bits.
enum krToolPart : int {
  CuttingPart = 1,
  NonCuttingPart = 2,
  ArborPart = 4,
  HolderPart = 8,
  FluteParts = CuttingPart,
  ShoulderParts = FluteParts | NonCuttingPart,
  OverallParts = ShoulderParts | ArborPart,
  AllParts = OverallParts | HolderPart
};

class KR_EXPORT krTool : public measures::krMeasurable {
 public:
  using Box = kr3dBoundingBox<double>;
  using Units = measures::krUnitsFactory::Units;
  using krMeasurable::krMeasurable;

  virtual const krHolderDefinition& GetHolder() const = 0;  // wires and generic tools raise in both
  virtual const krArborDefinition& GetArbor() const = 0;
  // The box of the chosen parts, each where it stands on the tool; empty without any. Tools that are given by
  // dimensions count as cylinders of their main diameters, and some are wider, such as face mills and thread
  // taps: the box of krToolMeshCreator::GetMesh is exact.
  virtual Box GetBoundingBox(int parts) const = 0;
  virtual void Accept(krToolBranchVisitor& visitor) const = 0;
  virtual void Accept(krToolVisitor& visitor) const = 0;
  virtual misc::krAutoPointer<krTool> Clone() const = 0;

  // Heights of the cutting part, with the non-cutting part, and with the arbor too.
  virtual double GetShoulderLength() const { return GetPartsLength(ShoulderParts); }
  virtual double GetOverallLength() const { return GetPartsLength(OverallParts); }
  virtual double GetFluteLength() const { return GetPartsLength(FluteParts); }
  // 0 when the parts have no box.
  double GetPartsLength(int parts) const;

 protected:
  // Stacks the boxes of the parts, from the cutting part up, and unites those that are asked for. Each box is
  // given in the part's own frame.
  class PartStack {
   public:
    explicit PartStack(int parts) : parts_(parts) {}
    void Add(krToolPart part, const Box& box);
    const Box& GetResult() const { return result_; }

   private:
    int parts_;
    Box all_, result_;
  };
};

// Gives a concrete tool its places among the visitors' operations, and its clone.
template <class Tool, class Base>
class krToolOf : public Base {
 public:
  void Accept(krToolBranchVisitor& visitor) const override { visitor.Visit(static_cast<const Tool&>(*this)); }
  void Accept(krToolVisitor& visitor) const override { visitor.Visit(static_cast<const Tool&>(*this)); }
  misc::krAutoPointer<krTool> Clone() const override {
    return misc::MakeAutoPointer<Tool>(static_cast<const Tool&>(*this));
  }

 protected:
  using Base::Base;
};

}  // namespace cadcam
