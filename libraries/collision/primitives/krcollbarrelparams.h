// The collision primitives whose side is an arc.
#pragma once

#include "collision/primitives/krcollprimitivegeoparams.h"
#include "collision/primitives/krcreateelement.h"

namespace cc {

// The largest radius is reached at the height of the arc's centre. Dimensions that give no barrel raise
// prof::WerkzeugFehler.
class KR_EXPORT krCollBarrelParams : public krCollPrimitiveGeoParams {
 public:
  struct Shape {
    double height;
    double topRadius;
    double maxRadius;
    double centreOffset;  // of the arc's centre beyond the axis
  };
  krCollBarrelParams(const Shape& shape, double z, const krTolerance& tolerance);

  const Shape& GetShape() const { return shape_; }
  const prof::Werkzeug& GetElement() const { return *element_; }
  // Heights count from the bottom.
  double GetCentreHeight() const { return shape_.height - GetCentreToTop(); }
  double GetCentreToTop() const;
  double GetBottomRadius() const;
  double GetProfileRadius() const { return shape_.centreOffset + shape_.maxRadius; }

 private:
  Shape shape_;
  krElement element_;
};

// The same with the arc's centre given by its place on the profile's side of the axis.
class KR_EXPORT krCollBarrelAdvancedParams : public krCollPrimitiveGeoParams {
 public:
  struct Shape {
    double height;
    double topRadius;
    double maxRadius;
    double centreRadius;
    double centreHeight;
  };
  krCollBarrelAdvancedParams(const Shape& shape, double z, const krTolerance& tolerance);

  const Shape& GetShape() const { return shape_; }
  const prof::Werkzeug& GetElement() const { return *element_; }
  double GetBottomRadius() const;
  double GetProfileRadius() const { return shape_.maxRadius - shape_.centreRadius; }
  // 0 where the arc ends below its centre.
  double GetTopAboveCentre() const;

 private:
  Shape shape_;
  krElement element_;
};

}  // namespace cc
