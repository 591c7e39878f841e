// What a host does before a calculation: fills a job from an STL file, asks what is wrong with it, saves it,
// and lists the geometry of the saved job.
//
//   job part.stl part.job
#include <iostream>

#include "cadcam/tools/krmills.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "shapedepot/krshapedepot.h"

namespace {

constexpr auto kUnits = measures::krUnitsFactory::Metric;

krMeshArray ReadPart(const char* path) {
  krMeshArray part;
  part.AddMesh(*krStlTranslator::StlRead(path, kUnits));
  return part;
}

void SetParameters(kr5axParams& params) {
  // Has to be a reference, as has the parameter: a copy would take the settings and leave the job
  // as it was.
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  methods.SetMethod(krTpCalcMethodsParams::Method::TcmTurnMillingBased);
  methods.GetTurnMillingBasedTpCalcParams().SetPartType(
      krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
}

void PrintProblems(const krShapeDepot& job) {
  // Problems come back as a list of exception objects instead of being thrown, so one call can
  // report several, and an empty list means that nothing was found.
  const auto problems = job.BatchValidation();
  for (const misc::krException& problem : problems)
    std::cout << "  " << problem.GetErrorCode() << ": " << misc::ToNarrowString(problem.GetMessage()) << "\n";
  if (problems.empty()) std::cout << "  nothing\n";
}

void Print(const char* role, const krMeshArray& meshes) {
  size_t triangles = 0;
  for (const auto& mesh : meshes) triangles += mesh->GetNumberOfTriangles();
  std::cout << "  " << role << ": " << meshes.Size() << " meshes with " << triangles << " triangles\n";
}
// Overload resolution takes the function above for a krMeshArray and this template for other
// types, which show just their role. Both must stand before the PrintGeometry functions, whose
// expanded macros call them.
template <class Geometry>
void Print(const char* role, const Geometry&) {
  std::cout << "  " << role << "\n";
}

// The tables of roles serve such loops over all geometry.
#define KR_PRINT(Role, Type, IsPresent) \
  if (owner.IsPresent()) Print(#Role, *owner.Get##Role());
// The parameter must be called owner, because KR_PRINT uses that name. For a role X the table's
// entry becomes a test of its presence, then Print("X", *owner.GetX()), so absent geometry is
// neither fetched nor printed.
void PrintGeometry(const krShapeDepot& owner) {
  KR_GEOMETRY_ROLES(KR_PRINT)
}
void PrintGeometry(const krRotaryMachiningGeos& owner) {
  KR_ROTARY_MACHINING_ROLES(KR_PRINT)
}

}  // namespace

int main(int argumentCount, char** arguments) try {
  if (argumentCount != 3) {
    std::cerr << "Usage: job part.stl part.job\n";
    return 2;
  }
  const krMeshArray part = ReadPart(arguments[1]);
  krRotaryMachiningGeos shaft;
  // The same mesh serves as the walls and, below, as the stock.
  shaft.SetWallSurfaces(part);
  krShapeDepot job(kUnits);
  job.SetRotaryMachiningGeos(shaft);
  job.SetStockDefinition(part);
  SetParameters(job.GetMachParam());
  std::cout << "What a job still lacks that has a part and parameters:\n";
  PrintProblems(job);

  job.SetToolInfo(cadcam::krEndMill().Clone());
  interact::krUpdateHandlerGeneric handler;
  job.SetUpdateHandler(handler);
  std::cout << "What it lacks with a tool and an update handler:\n";
  PrintProblems(job);

  job.Serialize(arguments[2]);
  // A second, fresh job reads the file, so the list below shows what was stored and not what the
  // first job holds in memory.
  krShapeDepot saved(kUnits);
  saved.Deserialize(arguments[2]);
  std::cout << "Geometry of the saved job:\n";
  PrintGeometry(saved);
  PrintGeometry(saved.GetRotaryMachiningGeos());
  // The first job decides the result, after tool and handler were set: 1 if it still has problems,
  // the same code as for an exception, while wrong usage gives 2.
  return job.BatchValidation().empty() ? 0 : 1;
} catch (const misc::krException& exception) {
  std::cerr << misc::ToNarrowString(exception.GetMessageWithHistory()) << "\n";
  return 1;
}
