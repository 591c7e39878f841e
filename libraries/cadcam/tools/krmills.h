// The mills that are given by a few dimensions. From the tip up these are flutes, shank, arbor and holder:
//
//   constexpr auto mm = measures::krUnitsFactory::Metric;
//   job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(
//       cadcam::krBullMill::Dimensions{.units = mm, .diameter = 6, .fluteLength = 20, .shoulderLength = 30,
//                                      .holder = cadcam::CreateCylindricalHolder(40, 30, mm),
//                                      .arbor = cadcam::CreateCylindricalArbor(25, 10, mm)},
//       1.5));  // the corner's radius
//
// Each has a constructor that makes a metric tool of usual size. The others raise "Couldn't construct ..." on
// top of the cause for a shape that can't be; what is wrong with the dimensions stands by itself.
#pragma once

#include "cadcam/tools/krtypedrevolvedtool.h"

namespace cadcam {

class KR_EXPORT krEndMill : public krToolOf<krEndMill, krTypedRevolvedTool> {
 public:
  krEndMill();
  explicit krEndMill(const Dimensions& dimensions);
};

class KR_EXPORT krBullMill : public krToolOf<krBullMill, krRoundedTool> {
 public:
  krBullMill();
  krBullMill(const Dimensions& dimensions, double cornerRadius);
};

class KR_EXPORT krRadMill : public krToolOf<krRadMill, krRoundedTool> {
 public:
  krRadMill();
  // The corner radius isn't checked.
  krRadMill(const Dimensions& dimensions, double cornerRadius);
};

// Its corner radius is that of the ball.
class KR_EXPORT krSpherMill : public krToolOf<krSpherMill, krRoundedTool> {
 public:
  krSpherMill();
  explicit krSpherMill(const Dimensions& dimensions);
};

// A ball on a thinner neck.
class KR_EXPORT krLolMill : public krToolOf<krLolMill, krRoundedTool> {
 public:
  krLolMill();
  // The neck is as wide as the arbor begins; an arbor without profile raises 2138.
  explicit krLolMill(const Dimensions& dimensions);
  krLolMill(const Dimensions& dimensions, double outsideDiameter);

  // Of the neck.
  double GetOutsideDiameter() const { return outsideDiameter_; }
  double GetUpperDiameter() const override { return outsideDiameter_; }

 private:
  void ScaleShape(double factor) override;
  double outsideDiameter_;
};

// Widens upwards from the tool diameter.
class KR_EXPORT krTaperMill : public krToolOf<krTaperMill, krTaperedTool> {
 public:
  krTaperMill();
  // A shank that is left out goes on widening.
  krTaperMill(const Dimensions& dimensions, const Taper& taper);

  double GetUpperDiameter() const override;
  // A corner radius may keep short flutes narrower than the tool diameter.
  double GetWidestDiameter() const override { return GetUpperDiameter(); }
  // Whether the taper ends below the shoulder length.
  bool HasShoulderExtension() const override;

 private:
  static Dimensions CompleteShank(const Dimensions& dimensions, const Taper& taper);
};

// A cone from the tool diameter to the outside diameter.
class KR_EXPORT krChamferMill : public krToolOf<krChamferMill, krTaperedTool> {
 public:
  krChamferMill();
  // A cone longer than the shoulder length raises 3423.
  krChamferMill(const Dimensions& dimensions, const Taper& taper, double outsideDiameter);

  double GetOutsideDiameter() const { return outsideDiameter_; }
  double GetUpperDiameter() const override { return outsideDiameter_; }

 private:
  static Dimensions CompleteShank(const Dimensions& dimensions, const Taper& taper, double outsideDiameter);
  void ScaleShape(double factor) override;
  double outsideDiameter_;
};

// A disc as thick as the flute length.
class KR_EXPORT krSlotMill : public krToolOf<krSlotMill, krRoundedTool> {
 public:
  struct Corners {
    double radius;
    double upperRadius;
    krCornerRadiusType type = krCornerRadiusType::Corner;
  };
  krSlotMill();
  // Without a shoulder the disc sits on the arbor, whatever the shoulder length.
  krSlotMill(const Dimensions& dimensions, const Corners& corners);

  double GetUpperCornerRadius() const { return upperCornerRadius_; }

 private:
  void ScaleShape(double factor) override;
  double upperCornerRadius_;
};

class KR_EXPORT krFaceMill : public krToolOf<krFaceMill, krTaperedTool> {
 public:
  krFaceMill();
  krFaceMill(const Dimensions& dimensions, const Taper& taper, double outsideDiameter);

  double GetOutsideDiameter() const { return outsideDiameter_; }

 private:
  void ScaleShape(double factor) override;
  double outsideDiameter_;
};

// Narrows upwards from the tool diameter.
class KR_EXPORT krDoveMill : public krToolOf<krDoveMill, krTaperedTool> {
 public:
  krDoveMill();
  krDoveMill(const Dimensions& dimensions, const Taper& taper);

  double GetUpperDiameter() const override;

 private:
  static Dimensions CompleteShank(const Dimensions& dimensions, const Taper& taper);
};

}  // namespace cadcam
