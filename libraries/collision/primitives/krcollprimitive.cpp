/*
 * Turns a piece into the solid that the contact engine works with, and measures its box. The
 * constructor builds the outer element from the shape and, if there is a bore, a second cone and
 * the hollow body made of both. Heights move into the tool's frame on the way, so that a tool
 * position alone places the solid, as GetBox shows.
 */
#include "collision/primitives/krcollprimitive.h"

#include <algorithm>
#include <cmath>

#include "collision/contact/kugel.h"
#include "collision/contact/linse.h"
#include "collision/contact/torus.h"
#include "collision/primitives/krcontactfailure.h"

namespace cc {

namespace {

double Floor(double length) {
  return std::max(length, prof::kLaenge);
}

krElement MakeElement(const krCollPiece& piece) {
  const double z = piece.GetFrameHeight();
  if (const auto* cylinder = piece.As<krCollCylinder>()) {
    const double radius = Floor(cylinder->radius);
    return CreateConeElement(Floor(cylinder->height), radius, radius, z);
  }
  if (const auto* mesh = piece.As<krCollMesh>()) {
    const double radius = Floor(mesh->GetReach());
    return CreateConeElement(Floor(mesh->height), radius, radius, z);
  }
  if (const auto* cone = piece.As<krCollCone>()) {
    // A negative height stays as it is, so that CreateConeElement refuses it instead of getting a
    // thin disc.
    const double height = cone->height < 0 ? cone->height : Floor(cone->height);
    return CreateConeElement(height, cone->bottomRadius, cone->topRadius, z);
  }
  if (const auto* lens = piece.As<krCollLens>()) {
    return misc::MakeAutoPointer<prof::Linse_flach>(lens->GetHeight(), lens->diameter, lens->flatRadius, z);
  }
  if (!piece.cut) {
    if (const auto* sphere = piece.As<krCollSphere>()) {
      return misc::MakeAutoPointer<prof::Kugel>(sphere->radius, z);
    }
    if (const auto* torus = piece.As<krCollTorus>()) {
      return misc::MakeAutoPointer<prof::Torus>(torus->ringRadius, torus->tubeRadius, z);
    }
  }
  // Barrels arrive here, and cut balls and tori. Arc and range both count from the bottom of the
  // full shape, so both move by the frame height.
  const auto [centreRadius, centreHeight, radius] = *piece.GetArc();
  const auto [lower, upper] = piece.GetRange();
  return CreateBarrelElement({centreRadius, centreHeight + z, radius}, {lower + z, upper + z});
}

}  // namespace

krCollPrimitive::krCollPrimitive(const krCollPiece& piece)
    : piece_(piece), top_(piece.GetTop()), maxRadius_(piece.GetMaxRadius()) {
  CallContactEngine([&] {
    element_ = MakeElement(piece);
    if (!piece.bore) return;
    // The bore is as high as what the cut leaves, so it starts at piece.z and not at the frame
    // height.
    bore_ = CreateConeElement(Floor(piece.GetHeight()), Floor(piece.bore->bottomRadius),
                              Floor(piece.bore->topRadius), piece.z);
    hollow_ = misc::MakeAutoPointer<prof::HohlWerkzeug>(*element_, *bore_);
  });
}

cadcam::kr3dBoundingBox<double> krCollPrimitive::GetBox(const krStaticPos& position) const {
  using Point = krStaticPos::Point;
  // Splits a direction into its parts along and across the tool axis: for an upright tool z gives
  // {1, 0} and x gives {0, 1}. Rounding can push the first part past 1, hence the max under the
  // root.
  const auto getReach = [&](double along) {
    return element_->Reichweite({along, std::sqrt(std::max(0.0, 1 - along * along))});
  };
  const Point& axis = position.axis;
  return {position.point - Point(getReach(-axis.x), getReach(-axis.y), getReach(-axis.z)),
          position.point + Point(getReach(axis.x), getReach(axis.y), getReach(axis.z))};
}

}  // namespace cc
