#include "rigkitmachdef/mkdheldtool.h"

#include "cadcam/tools/krtool.h"

namespace rigkit {

mkdHeldTool::mkdHeldTool(const misc::krstring& name, const cadcam::krTool& tool, double tolerance,
                         const misc::krstring& fileName, const krHeldToolLook& look, Units units)
    : mkdObjectOf(name, Mesh(), fileName, units), tool_(tool.Clone()), tolerance_(tolerance), look_(look) {}

void mkdHeldTool::DropGeometry() {
  mkdObjectOf::DropGeometry();
  look_ = {};
}

}  // namespace rigkit
