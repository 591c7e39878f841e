// The pieces of which a tool is made for collision checks: solids of revolution about the tool axis, and
// meshes.
//
// A piece is a plain record while a tool is taken apart, grown, clipped and stretched. The contact element of
// a finished one is made by krCollPrimitive (krcollprimitive.h).
#pragma once

#include <optional>
#include <variant>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/spatial/krtriangletree.h"
#include "collision/primitives/krtolerance.h"

namespace cc {

// The arc that is the side of a piece. Heights count from the bottom of the full shape; a centre beyond the
// axis has a negative radius.
struct krCollArc {
  double centreRadius, centreHeight, radius;

  // Of the outer side; 0 beyond the axis, and above and below the arc the radius of its centre.
  KR_EXPORT double GetRadiusAt(double height) const;
};

struct krCollCylinder {
  double radius, height;
};
struct krCollCone {
  double bottomRadius, topRadius, height;
};
struct krCollSphere {
  double radius;
};
struct krCollTorus {
  double ringRadius, tubeRadius;

  double GetOuterRadius() const { return ringRadius + tubeRadius; }
};
// Two caps of a ball that meet in a sharp rim, with a flat middle if the flat radius isn't 0.
struct krCollLens {
  double capRadius, diameter, flatRadius = 0;
  // How far it can shrink: by the corner radius with unchanged slope at the rim, by the depth at all.
  double cornerRadius = 0, depth = 0;

  // Sizes that make no lens raise a krException.
  KR_EXPORT double GetHeight() const;
};
// The side is an arc that is widest at the height of its centre, which lies so far beyond the axis.
struct krCollBarrel {
  double height, topRadius, maxRadius, centreOffset;
};
// The same with the centre given by its place.
struct krCollBarrelAdvanced {
  double height, topRadius, maxRadius, centreRadius, centreHeight;
};

// Any surface. As a piece it is as high and as wide as its box, with the clearance on all sides.
struct krCollMesh {
  // The z axis is the tool axis; the lowest point lies at 0.
  misc::krAutoPointer<const cadcam::krTriangleTree> triangles;
  double height, radius;
  double clearance;  // it collides with what comes so near
  krTolerance tolerance;

  // Of the enclosing cylinder.
  double GetReach() const;
};

using krCollShape = std::variant<krCollCylinder, krCollCone, krCollSphere, krCollTorus, krCollLens,
                                 krCollBarrel, krCollBarrelAdvanced, krCollMesh>;

// What of the full shape is left: between two heights above its bottom.
struct krCollCut {
  double lower, upper;
};

// What is missing inside: a cone as high as the piece.
struct krCollBore {
  double bottomRadius, topRadius;
};

// Which faces are free and which touch a neighbour: this decides how a piece grows.
enum class krCollOrigin {
  AllSides,
  Side,  // both faces touch, or grow at their rims only
};

struct KR_EXPORT krCollPiece {
  krCollShape shape;
  double z = 0;  // the height of the bottom above the tool tip; of a cut piece, of the lower cut
  krCollOrigin origin = krCollOrigin::AllSides;
  std::optional<krCollCut> cut = {};    // only where the side is an arc, and not of lenses
  std::optional<krCollBore> bore = {};  // not of whole balls, tori and lenses
  // Set where the side of the tool bends inwards: there it grows round. When the tool shrinks the piece loses
  // so much of its height there for each millimetre.
  std::optional<double> bottomRim = {}, topRim = {};

  // Null if the shape is another one.
  template <class Shape>
  const Shape* As() const {
    return std::get_if<Shape>(&shape);
  }

  // The side of spheres, tori and barrels, and the lower cap of lenses.
  std::optional<krCollArc> GetArc() const;
  // The whole shape without a cut.
  krCollCut GetRange() const;

  double GetHeight() const;
  double GetTop() const { return z + GetHeight(); }
  // Where the bottom of the full shape would lie.
  double GetFrameHeight() const { return cut ? z - cut->lower : z; }

  // The radii at the ends. Full spheres, tori and lenses, which end in a point or a smaller face, answer
  // their largest one.
  double GetBottomRadius() const;
  double GetTopRadius() const;
  double GetMaxRadius() const;
};

// A mesh whose frame stands at a height above the tool tip. It is converted to the tolerance's units. The
// mesh must have triangles.
KR_EXPORT krCollPiece CreateMeshPiece(const cadcam::krTMesh<double>& mesh, double z,
                                      const krTolerance& tolerance, double clearance = 0);

// Raises for a mesh: the message names who can't handle it.
void RefuseMesh(const krCollPiece& piece, const wchar_t* message);

}  // namespace cc
