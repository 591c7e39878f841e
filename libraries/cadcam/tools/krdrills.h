// Drills, taps, boring and grinding tools that are given by a few dimensions.
//
// Constructors are as those of the mills. Angles are in degrees; tip angles are measured across the tip.
#pragma once

#include "cadcam/tools/krtypedrevolvedtool.h"

namespace cadcam {

class KR_EXPORT krDrill : public krToolOf<krDrill, krTypedRevolvedTool> {
 public:
  krDrill();
  krDrill(const Dimensions& dimensions, double tipAngle);
  double GetTipAngle() const { return tipAngle_; }

 private:
  double tipAngle_;
};

class KR_EXPORT krSpotDrill : public krToolOf<krSpotDrill, krTypedRevolvedTool> {
 public:
  krSpotDrill();
  krSpotDrill(const Dimensions& dimensions, double tipAngle);
  double GetTipAngle() const { return tipAngle_; }

 private:
  double tipAngle_;
};

// A centre drill: a thin tip below a conical shoulder.
class KR_EXPORT krCtrDrill : public krToolOf<krCtrDrill, krTypedRevolvedTool> {
 public:
  struct Shape {
    double tipAngle;
    double shoulderAngle;
    // Left out: two thirds and one half of the tool diameter.
    std::optional<double> tipDiameter = {};
    std::optional<double> tipLength = {};
  };
  krCtrDrill();
  krCtrDrill(const Dimensions& dimensions, const Shape& shape);

  double GetTipAngle() const { return tipAngle_; }
  double GetShoulderAngle() const { return shoulderAngle_; }
  double GetTipDiameter() const { return tipDiameter_; }
  double GetTipLength() const { return tipLength_; }

 private:
  void ScaleShape(double factor) override;
  double tipAngle_, shoulderAngle_, tipDiameter_, tipLength_;
};

// A countersink.
class KR_EXPORT krCSink : public krToolOf<krCSink, krRoundedTool> {
 public:
  struct Shape {
    double tipAngle;
    double cornerRadius = 0;
    krCornerRadiusType cornerRadiusType = krCornerRadiusType::Corner;
    double bottomDiameter = 0;  // of the flat; only without corner radius
  };
  krCSink();
  krCSink(const Dimensions& dimensions, const Shape& shape);

  double GetTipAngle() const { return tipAngle_; }
  double GetBottomDiameter() const { return bottomDiameter_; }

 private:
  void ScaleShape(double factor) override;
  double tipAngle_, bottomDiameter_;
};

// A counterbore.
class KR_EXPORT krCntrBore : public krToolOf<krCntrBore, krTypedRevolvedTool> {
 public:
  krCntrBore();
  explicit krCntrBore(const Dimensions& dimensions);
};

class KR_EXPORT krReamer : public krToolOf<krReamer, krTypedRevolvedTool> {
 public:
  krReamer();
  // The factor isn't checked.
  krReamer(const Dimensions& dimensions, double chamferFactor);
  // The share of the radius that the chamfer at the tip takes.
  double GetChamferFactor() const { return chamferFactor_; }

 private:
  double chamferFactor_;
};

class KR_EXPORT krTap : public krRoundedTool {
 public:
  struct Shape {
    double tipAngle;
    double cornerRadius = 0;
    krCornerRadiusType cornerRadiusType = krCornerRadiusType::Corner;
    int32_t threadsNumber = 0;
  };
  double GetTipAngle() const { return tipAngle_; }
  int32_t GetThreadsNumber() const { return threadsNumber_; }

 protected:
  krTap(const Dimensions& dimensions, const Shape& shape, int failureCode);

 private:
  double tipAngle_;
  int32_t threadsNumber_;
};

class KR_EXPORT krTapRH : public krToolOf<krTapRH, krTap> {
 public:
  krTapRH();
  krTapRH(const Dimensions& dimensions, const Shape& shape) : krToolOf(dimensions, shape, 2120) {}
};
class KR_EXPORT krTapLH : public krToolOf<krTapLH, krTap> {
 public:
  krTapLH();
  krTapLH(const Dimensions& dimensions, const Shape& shape) : krToolOf(dimensions, shape, 2119) {}
};

class KR_EXPORT krThreadTapTool : public krToolOf<krThreadTapTool, krTypedRevolvedTool> {
 public:
  krThreadTapTool();
  // A pitch up to 1e-12 raises 3467.
  krThreadTapTool(const Dimensions& dimensions, double pitch);

  // In mm on a metric tool, in threads per inch on the other.
  double GetPitchTPI() const { return pitch_; }
  // From thread to thread, in the tool's units.
  double GetPitchLength() const;

 private:
  void ScaleShape(double factor) override;
  double pitch_;
};

// Narrows upwards from the tool diameter.
class KR_EXPORT krBoreBar : public krToolOf<krBoreBar, krTaperedTool> {
 public:
  krBoreBar();
  krBoreBar(const Dimensions& dimensions, const Taper& taper);
};

// A cup that is open downwards.
class KR_EXPORT krPotGrinderTool : public krToolOf<krPotGrinderTool, krTypedRevolvedTool> {
 public:
  struct Cup {
    double backThickness;  // from the top of the flutes down to the cup's floor
    double rimWidth;
    double wallThickness;
    double rimHeight;
  };
  krPotGrinderTool();
  // Has no shank: what the dimensions say of it doesn't count. The cup isn't checked.
  krPotGrinderTool(const Dimensions& dimensions, const Cup& cup);
  const Cup& GetCup() const { return cup_; }

 private:
  void ScaleShape(double factor) override;
  Cup cup_;
};

}  // namespace cadcam
