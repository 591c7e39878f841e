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
  if (const auto* cylinder = piece.As<krCollCylinder>()) {
    const double radius = Floor(cylinder->radius);
    return CreateConeElement(Floor(cylinder->height), radius, radius, 0);
  }
  if (const auto* cone = piece.As<krCollCone>()) {
    const double height = cone->height < 0 ? cone->height : Floor(cone->height);
    return CreateConeElement(height, cone->bottomRadius, cone->topRadius, 0);
  }
  if (const auto* lens = piece.As<krCollLens>()) {
    return misc::MakeAutoPointer<prof::Linse_flach>(lens->GetHeight(), lens->diameter, lens->flatRadius, 0.0);
  }
  if (!piece.cut) {
    if (const auto* sphere = piece.As<krCollSphere>()) {
      return misc::MakeAutoPointer<prof::Kugel>(sphere->radius, 0.0);
    }
    if (const auto* torus = piece.As<krCollTorus>()) {
      return misc::MakeAutoPointer<prof::Torus>(torus->ringRadius, torus->tubeRadius, 0.0);
    }
  }
  return CreateBarrelElement(*piece.GetArc(), piece.GetRange());
}

}  // namespace

krCollPrimitive::krCollPrimitive(const krCollPiece& piece)
    : piece_(piece), frameHeight_(piece.GetFrameHeight()), range_(piece.GetRange()) {
  CallContactEngine([&] {
    element_ = MakeElement(piece);
    if (!piece.bore) return;
    bore_ = CreateConeElement(Floor(piece.GetHeight()), Floor(piece.bore->bottomRadius),
                              Floor(piece.bore->topRadius), 0);
    hollow_ = misc::MakeAutoPointer<prof::HohlWerkzeug>(*element_, *bore_);
  });
}

cadcam::kr3dBoundingBox<double> krCollPrimitive::GetBox(const krStaticPos& position) const {
  using Point = krStaticPos::Point;
  const Point origin = position.point + position.axis * frameHeight_;
  const auto getReach = [&](double along) {
    return element_->Reichweite({along, std::sqrt(std::max(0.0, 1 - along * along))});
  };
  const Point& axis = position.axis;
  return {origin - Point(getReach(-axis.x), getReach(-axis.y), getReach(-axis.z)),
          origin + Point(getReach(axis.x), getReach(axis.y), getReach(axis.z))};
}

}  // namespace cc
