// Saws: a blade in a holder.
#pragma once

#include "cadcam/toolparts/krrevolvedtool.h"

namespace cadcam {

class KR_EXPORT krSawingTool : public krToolWithHolder {
 public:
  double GetBladeThickness() const { return bladeThickness_; }

  void Scale(Units units, const double& factor) override;

 protected:
  // A wrong holder or thickness raises 2300 on top of the cause.
  krSawingTool(const krHolderDefinition& holder, double bladeThickness, Units units);

 private:
  double bladeThickness_;
};

// A saw of which only the holder and the thickness of the blade are known.
class KR_EXPORT krGenericSawingTool : public krToolOf<krGenericSawingTool, krSawingTool> {
 public:
  krGenericSawingTool();
  krGenericSawingTool(const krHolderDefinition& holder, double bladeThickness, Units units)
      : krToolOf(holder, bladeThickness, units) {}

  // Raises 2685: the blade's size isn't known. So do all lengths.
  Box GetBoundingBox(int parts) const override;
};

class KR_EXPORT krChainSawTool : public krToolOf<krChainSawTool, krSawingTool> {
 public:
  struct Blade {
    double cornerRadius = 20;
    unsigned firstMode = 0;
    unsigned secondMode = 1;  // 0: the straight part is no longer than the blade
    double width = 100;
    double thickness = 5;
    double length = 500;
    double straightLength = 300;
    double upperWidth = 80;
  };

  krChainSawTool();
  // Values up to 1e-12 raise the code that stands for them.
  krChainSawTool(const krHolderDefinition& holder, const Blade& blade, Units units);

  const Blade& GetBlade() const { return blade_; }

  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 private:
  Blade blade_;
};

}  // namespace cadcam
