// The tool that a machine holds.
#pragma once

#include <mutex>

#include "rigkitmachdef/mkdgeometry.h"

namespace cadcam {
class krTool;
}

namespace rigkit {

struct krHeldToolLook {
  mmedia::krAppearance holder, arbor, nonCuttingPart, cuttingPart;
};

// Its mesh is made from the tool when it is first asked for, unless it was given another one.
class KR_EXPORT mkdHeldTool : public mkdObjectOf<mkdHeldTool, mkdPolygonalGeometry> {
 public:
  // The tolerance is that of krToolMeshCreator.
  mkdHeldTool(const misc::krstring& name, const cadcam::krTool& tool, double tolerance,
              const misc::krstring& fileName, const krHeldToolLook& look, Units units);

  void Scale(Units units, const double& factor) override;
  Mesh GetMesh() const override;
  void SetMesh(const Mesh& mesh) override;

  // What the machine's file says of the look of the parts.
  const mmedia::krAppearance& GetDefinedHolderAppearance() const { return look_.holder; }
  const mmedia::krAppearance& GetDefinedArborAppearance() const { return look_.arbor; }
  const mmedia::krAppearance& GetDefinedNonCuttingAppearance() const { return look_.nonCuttingPart; }
  const mmedia::krAppearance& GetDefinedCuttingAppearance() const { return look_.cuttingPart; }

 protected:
  void DropGeometry() override;

 private:
  struct ToolMesh {
    std::once_flag once;
    Mesh mesh;
  };

  misc::krAutoPointer<const cadcam::krTool> tool_;
  double tolerance_;
  krHeldToolLook look_;
  misc::krAutoPointer<ToolMesh> toolMesh_;  // empty when another mesh was given
};

}  // namespace rigkit
