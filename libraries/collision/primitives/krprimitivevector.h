// The pieces of one stretch of a tool, from the tip upwards, and the tolerance that they share.
#pragma once

#include <vector>

#include "cadcam/toolparts/krsoliddefinition.h"
#include "collision/primitives/krcollpiece.h"
#include "collision/primitives/krtolerance.h"

namespace cc {

// A solid of a tool and the height above the tip at which it stands.
struct krPlacedSolid {
  misc::krAutoPointer<const cadcam::krSolidDefinition> solid;
  double z;
};

class KR_EXPORT krPrimitiveVector {
 public:
  explicit krPrimitiveVector(const krTolerance& tolerance) : tolerance_(tolerance) {}

  const krTolerance& GetTolerance() const { return tolerance_; }
  const std::vector<krCollPiece>& GetPieces() const { return pieces_; }
  std::vector<krCollPiece>& GetPieces() { return pieces_; }
  bool IsEmpty() const { return pieces_.empty(); }

  // The solid that the pieces stand for; none where the tool is given by dimensions.
  const std::optional<krPlacedSolid>& GetSolid() const { return solid_; }
  void SetSolid(const krPlacedSolid& solid) { solid_ = solid; }

  // The first of the lowest and of the highest ones; null for an empty list.
  const krCollPiece* GetBottomPrimitive() const;
  const krCollPiece* GetTopPrimitive() const;

  void Add(const krCollPiece& piece) { pieces_.push_back(piece); }
  // Lists of different tolerances raise.
  void Append(const krPrimitiveVector& other);

  // Heights z are those of the bottom above the tool tip; of cut pieces, of the lower cut. Cylinders and
  // cones of no height are left out.
  void AddCylinder(double radius, double height, double z, krCollOrigin origin);
  // Radii up to 1e-6 apart give a cylinder.
  void AddCone(double bottomRadius, double topRadius, double height, double z, krCollOrigin origin);
  void AddSphere(double radius, double z);
  // The outer radius counts; one below the tube's raises 7003.
  void AddSphereOrTorus(double outerRadius, double tubeRadius, double z);
  // What a whole circle passes through as it turns about the axis: a torus, a ball, or, where its centre lies
  // beyond the axis, a body that is pointed at both ends.
  void AddTurnedCircle(double centreRadius, double radius, double z);
  void AddLens(const krCollLens& lens, double z);
  void AddBarrel(const krCollBarrel& barrel, double z);
  void AddBarrelAdvanced(const krCollBarrelAdvanced& barrel, double z);
  void AddTruncatedSphere(double radius, double z, const krCollCut& cut, krCollOrigin origin);
  void AddTruncatedBarrel(const krCollBarrel& barrel, double z, const krCollCut& cut, krCollOrigin origin);
  void AddTruncatedBarrelAdvanced(const krCollBarrelAdvanced& barrel, double z, const krCollCut& cut,
                                  krCollOrigin origin);
  // A piece of an arc that reaches out to the outer radius; the cut counts from the lowest point of its
  // circle. An outer radius below the arc's gives a barrel, whose centre lies beyond the axis.
  void AddTruncatedPrimitive(double outerRadius, double arcRadius, double z, const krCollCut& cut,
                             krCollOrigin origin);

  // Bores the list from its top downwards. The radii are those at the lower and the upper end of the bore.
  // Pieces other than cylinders and cones raise; a depth beyond the lowest piece is cut off.
  void AddInteriorCone(double bottomRadius, double topRadius, double depth);

  // Lengthens the narrower one of the two pieces that meet where another list stands on this one, so that
  // they overlap a little.
  void Stretch(krPrimitiveVector& above);
  // The same for two pieces, given by their numbers. Both may be of the same list.
  void Stretch(size_t lower, krPrimitiveVector& above, size_t upper);
  // The same between all neighbours of the list, which is sorted by height.
  void CloseGaps();

 private:
  std::vector<krCollPiece> pieces_;
  krTolerance tolerance_;
  std::optional<krPlacedSolid> solid_;
};

}  // namespace cc
