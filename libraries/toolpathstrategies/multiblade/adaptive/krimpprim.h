// Curves on a layer, as the tool follows them when it clears a channel.
//
// Their coordinates are those of tool positions: a is the length along the layer's profile, b the angle about
// the part. Curves are made once and shared.
#pragma once

#include <memory>
#include <vector>

#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

class krImpPrim;
using krImpPrimPtr = std::shared_ptr<const krImpPrim>;

class krImpPrim {
 public:
  struct Place {
    double a, b;
    double da, db;  // their change with the length
  };

  virtual ~krImpPrim() = default;
  // Beyond both ends the curve goes on in the same way.
  virtual Place Evaluate(double length) const = 0;
  virtual double GetLength() const = 0;
  // The lengths at which the curve may have corners.
  virtual std::vector<double> GetJoints() const { return {}; }
  // It ends at an end of the profile, or goes all round the part.
  virtual bool IsTerminal() const { return false; }
  // The first part, and the same curve backwards.
  virtual krImpPrimPtr Trim(double length) const = 0;
  virtual krImpPrimPtr Reverse() const = 0;

  Place GetEnd() const { return Evaluate(GetLength()); }
};

// A circle on the layer, unrolled.
class krImpPrimArc : public krImpPrim {
 public:
  struct Data {
    misc::krAutoPointer<krCachedContour> profile;
    double a = 0, b = 0;  // the centre
    double radius = 0;
    double startAngle = 0;   // pi / 2 points to larger a, 0 to larger b
    bool isPositive = true;  // the angle grows
    double length = 0;
  };
  explicit krImpPrimArc(const Data& data) : data_(data) {}

  Place Evaluate(double length) const override;
  double GetLength() const override { return data_.length; }
  krImpPrimPtr Trim(double length) const override;
  krImpPrimPtr Reverse() const override;

 private:
  Data data_;
};

// Straight in a and b: on a cylinder, or so short that their scale hardly changes on the way.
class krImpPrimLine : public krImpPrim {
 public:
  krImpPrimLine(const Place& start, double length, bool isTerminal = false)
      : start_(start), length_(length), isTerminal_(isTerminal) {}
  // Nothing when both points are one.
  static krImpPrimPtr Create(const krCachedContour& profile, double aStart, double bStart, double aEnd,
                             double bEnd);

  Place Evaluate(double length) const override;
  double GetLength() const override { return length_; }
  bool IsTerminal() const override { return isTerminal_; }
  krImpPrimPtr Trim(double length) const override;
  krImpPrimPtr Reverse() const override;

 private:
  Place start_;
  double length_;
  bool isTerminal_;
};

// The shortest way on a cone: straight where it is unrolled into a plane, with its apex at the origin.
class krImpPrimConeGeodesic : public krImpPrim {
 public:
  struct Data {
    double x = 0, y = 0, dx = 0, dy = 0;
    double aApex = 0, aScale = 1;   // a of the apex; -1 where a falls with the distance from it
    double bStart = 0, bScale = 1;  // b on the x axis, and its change with the plane's angle
    double length = 0;
    bool isTerminal = false;
  };
  explicit krImpPrimConeGeodesic(const Data& data) : data_(data) {}

  Place Evaluate(double length) const override;
  double GetLength() const override { return data_.length; }
  bool IsTerminal() const override { return data_.isTerminal; }
  krImpPrimPtr Trim(double length) const override;
  krImpPrimPtr Reverse() const override;

 private:
  Data data_;
};

// One curve after the other; holds at least one.
class krImpPrimSequence : public krImpPrim {
 public:
  // Takes the curves of sequences, and leaves missing ones out. Nothing when none is left.
  static krImpPrimPtr Create(const std::vector<krImpPrimPtr>& curves);

  Place Evaluate(double length) const override;
  double GetLength() const override { return elements_.back().end; }
  std::vector<double> GetJoints() const override;
  bool IsTerminal() const override { return elements_.back().curve->IsTerminal(); }
  krImpPrimPtr Trim(double length) const override;
  krImpPrimPtr Reverse() const override;

 private:
  struct Element {
    krImpPrimPtr curve;
    double end;  // length of the sequence up to there
  };
  void Append(const krImpPrimPtr& curve);

  std::vector<Element> elements_;
};

}  // namespace RotConfSpace
