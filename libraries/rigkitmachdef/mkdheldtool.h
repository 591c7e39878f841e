// The tool that a machine holds.
#pragma once

#include "rigkitmachdef/mkdgeometry.h"

namespace cadcam {
class krTool;
}

namespace rigkit {

struct krHeldToolLook {
  mmedia::krAppearance holder, arbor, nonCuttingPart, cuttingPart;
};

// It has no mesh before it is given one.
class KR_EXPORT mkdHeldTool : public mkdObjectOf<mkdHeldTool, mkdPolygonalGeometry> {
 public:
  // The mesh lies within the tolerance of the tool.
  mkdHeldTool(const misc::krstring& name, const cadcam::krTool& tool, double tolerance,
              const misc::krstring& fileName, const krHeldToolLook& look, Units units);

  // What the machine's file says of the look of the parts.
  const mmedia::krAppearance& GetDefinedHolderAppearance() const { return look_.holder; }
  const mmedia::krAppearance& GetDefinedArborAppearance() const { return look_.arbor; }
  const mmedia::krAppearance& GetDefinedNonCuttingAppearance() const { return look_.nonCuttingPart; }
  const mmedia::krAppearance& GetDefinedCuttingAppearance() const { return look_.cuttingPart; }

 protected:
  void DropGeometry() override;

 private:
  misc::krAutoPointer<const cadcam::krTool> tool_;
  double tolerance_;
  krHeldToolLook look_;
};

}  // namespace rigkit
