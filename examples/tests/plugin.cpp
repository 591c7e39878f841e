// A plugin of some other program. It does what fails easily at the library's border: it uses templates that
// call into the library, catches exceptions by their type, and is unloaded while the library's threads sleep.
#include <atomic>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "mathdef/krtpoint.h"
#include "misc/krexception.h"
#include "misc/streams/krbasictypes.h"
#include "misc/threads/krparallelfor.h"
#include "nurbs/curves/krgeos2nurbs.h"
#include "toolpathstrategies/rotary/createcutsforradius.h"
#include "toolpathstrategies/rotary/cylindricalmesh.h"
#include "toolpathstrategies/rotary/flatlands.h"

namespace {

bool ArraysReturn() {
  const std::vector<cadcam::krTPoint3d<double>> written{{1, 2, 3}, {4, 5, 6}};
  misc::krMemoryIOStream stream;
  misc::krBOBasicTypes(stream).WriteArray<double>(written.data(), written.size());
  stream.SetReadPosition(0);
  std::vector<cadcam::krTPoint3d<double>> read;
  misc::krBIBasicTypes(stream).ReadArray<double>(read, written.size());
  return read == written;
}

bool ExceptionsAreCaught() {
  try {
    misc::krMemoryIOStream().SetReadPosition(1);
  } catch (const misc::krIdxRangeException<size_t>& exception) {
    return exception.GetIndex() == 1;
  }
  return false;
}

bool LoopsRun() {
  std::atomic<int> sum = 0;
  misc::krParallelFor({}, 0, 1000, [&](int32_t i) { sum += i; });
  return sum == 999 * 1000 / 2;
}

bool CurvesHaveLines() {
  const cadcam::kr2dPolyLine<double> corner{{0, 0}, {3, 0}, {3, 4}};
  double length = 0;
  for (auto line = corner.GetLinesBegin(); line != corner.GetLinesEnd(); ++line)
    length += (*line).GetLength();
  using Curves = krGeos2Nurbs<double, geoDef::krTAbstractCoordSystem3d<double>>;
  return length == 7 &&
         Curves::ToNURBSCurve(std::vector<Curves::Vector>{{0, 0, 0}, {1, 2, 3}}).GetKnots().size() == 4;
}

// The steps of a rotary job, for a part without a surface.
bool RotaryStepsRun() {
  const misc::krAutoPointer<const cadcam::krTMesh<double>> part(
      new cadcam::krTMesh<double>(measures::krUnitsFactory::Metric));
  rotary::krRotaryConfig config{};
  config.partMesh = part;
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  const kr::Rotary::StockAndPartSlices slices{kr::Rotary::SlicerResult({}, 10, 0.01), {}, {}};
  return kr::Rotary::CreateCutsForRadius(slices, {}, config, logger, debug, "").cuts.empty() &&
         rotary::CalculateFlatLandsDescending(config).partLands.empty() &&
         rotary::SubdivideCylindricalSurface(*part, {{}, {1, 0, 0}, 1, 0.01, 1}).GetTriangles().empty();
}

}  // namespace

extern "C" bool Run() {
  return ArraysReturn() && ExceptionsAreCaught() && LoopsRun() && CurvesHaveLines() && RotaryStepsRun();
}
