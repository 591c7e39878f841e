// What a job holds besides its geometry, and hints about its geometry.
#include "cadcam/tools/krtypedrevolvedtool.h"
#include "misc/files/krfilename.h"
#include "misc/streams/krtxtoutputstream.h"
#include "params/kr5axparamshelper.h"
#include "params/kr5axparamsxmlserializer.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krsurfedgehandlingparams.h"
#include "shapedepot/dump/dumpfolder.h"
#include "shapedepot/dump/dumproles.h"
#include "shapedepot/dump/krgeosaver.h"
#include "shapedepot/dump/parameterstext.h"
#include "shapedepot/dump/tooltext.h"
#include "shapedepot/krdynparamtranslator.h"
#include "shapedepot/krgeoanalyzer.h"

using misc::krOFStream;
using misc::krstring;

namespace {

// What counts as equal in curves can be a part of the tool's diameter, in the job's units. The usual
// tolerance holds where there is none.
void SetCurveTolerance(krGeoAnalyzer::AnalysisParams& params, const krShapeDepot& job) {
  const auto& distance = job.GetMachParam().GetSurfEdgeHandlingParams().GetMergeDistance();
  const auto* tool = dynamic_cast<const cadcam::krRevolvedTool*>(job.GetToolInfo().Get());
  // A percentage means nothing without a diameter, so params keeps its preset tolerance. An
  // absolute distance needs no tool and goes on with a diameter of 0.
  if (!tool && distance.IsPercent()) return;
  // The diameter is converted from the tool's units to the job's before the percentage is taken:
  // 0.5 inch counts as 12.7 in a job in millimetres.
  const double diameter = tool ? tool->GetToolDiameter() * measures::krUnitsFactory::GetScaleFactor(
                                                               tool->GetUnits(), job.GetUnits())
                               : 0;
  params.SetTolerance(distance.GetSyncronizedValue(diameter));
}

krGeoAnalyzer::Hints Analyze(const krShapeDepot& job, const DumpedGeometry& geometry) {
  krGeoAnalyzer::AnalysisParams params;
  params.SetUnits(job.GetUnits());
  return std::visit(
      [&](const auto& role) -> krGeoAnalyzer::Hints {
        using Role = std::decay_t<decltype(*role)>;
        // Only curves take the merge distance; other roles are analyzed with the preset tolerance.
        if constexpr (std::is_same_v<Role, krCurve> || std::is_same_v<Role, krCurvArray>)
          SetCurveTolerance(params, job);
        // A role that the analyzer has no overload for gives no hints, which SaveGeosHints treats
        // like a geometry without findings.
        if constexpr (requires { krGeoAnalyzer::Analyze(*role, params); })
          return krGeoAnalyzer::Analyze(*role, params);
        else
          return {};
      },
      geometry.geometry);
}

std::wstring GetUnits(const measures::krMeasurable& object) {
  // Whatever isn't Metric is written as inch.
  return object.GetUnits() == measures::krUnitsFactory::Metric ? L"Units = METRIC\n" : L"Units = INCH\n";
}

}  // namespace

void krGeoSaver::ParametersSaver(const Job& job, const krstring& folderName, Names& names, bool addToList) {
  constexpr const wchar_t* kName = L"5axParams.xml";
  DumpFolder folder(folderName, names, addToList);
  krOFStream stream(folder.GetUniquePath(kName));
  kr5axParamsXmlSerializer::Serialize(stream, job->GetMachParam());
  // Comes after the serializer, so parameters that fail to serialize are not reported as a file.
  folder.Report(kName);
}

void krGeoSaver::SaveDynParamStores(const Job& job, const krstring& folderName, Names& names,
                                    bool addToList) {
  constexpr const wchar_t* kName = L"OpticParametricSurfaces.json";
  const auto surfaces = job->GetOpticGeos().GetParametricSurfaces();
  // Leaves before the folder is used, so a job without such surfaces neither writes nor reports
  // anything.
  if (!surfaces) return;
  DumpFolder folder(folderName, names, addToList);
  krDynParamTranslator::WriteDynParamStoreArray(folder.GetUniquePath(kName), *surfaces);
  folder.Report(kName);
}

void krGeoSaver::SaveGeosHints(const Job& job, const krstring& folderName, Names& names, bool addToList) {
  constexpr const wchar_t* kName = L"GeosHints.txt";
  // The job is tested first because the second condition already dereferences it.
  if (!job || !kr5axParamsHelper::IsSurfaceBased(job->GetMachParam())) return;
  DumpFolder folder(folderName, names, addToList);
  // A fixed path instead of a unique one: the callback opens the file again for each geometry with
  // hints, and all of them must land in the same file.
  const krstring path = misc::krFileName::NormalizeFolder(folderName) + kName;
  DumpParts parts;
  DumpGeometry(*job, JobDump::Hints, parts, [&](const DumpedGeometry& geometry) {
    if (geometry.IsEmpty()) return;
    const krGeoAnalyzer::Hints hints = Analyze(*job, geometry);
    // The file is opened only below this point, so it isn't created when no geometry has hints.
    if (hints.empty()) return;
    // Appending keeps the sections of earlier geometries. It also keeps what a file of this name
    // held before the call.
    krOFStream stream(path, std::ios_base::out | std::ios_base::app);
    stream << std::wstring(50, L'=') << geometry.GetFileName().Wide() << L" hints " << std::wstring(43, L'=')
           << L'\n';
    for (const krGeoAnalyzer::Hint& hint : hints) stream << hint.message.Wide() << L'\n';
    // The callback can get here many times for the one file, hence ReportOnce.
    folder.ReportOnce(kName);
  });
  parts.Finish();
}

void krGeoSaver::SaveToolAndParamInfo(const Job& job, const krstring& folderName, Names& names,
                                      bool addToList) {
  constexpr const wchar_t* kName = L"ToolAndParamInfo.txt";
  DumpFolder folder(folderName, names, addToList);
  DumpParts parts;
  krOFStream stream(folder.GetUniquePath(kName));
  // This writer works on the same stream, and is declared after it so that it is destroyed first.
  // Headings go directly to the stream and the toolpath goes through the writer, so the order of
  // the statements is the order in the file.
  misc::krAutoPointer<misc::krTxtOutputStream> text =
      misc::MakeAutoPointer<misc::krStdTxtOutputStream>(&stream);
  stream << L"========== Start logging one and all. ==========\nkrShapeDepot version: "
         << job->GetVersionInfo().Wide() << L'\n' << GetUnits(job->GetMachParam())
         << L"========== Tool Info: ==========\n";
  if (const auto& tool = job->GetToolInfo()) {
    stream << GetUnits(*tool);
    parts.Run([&] { WriteToolText(stream, *tool); });
  } else {
    stream << L"No tool is currently set.\n";
    // The host gets the message as well, since the file alone would be easy to overlook.
    folder.Report(L"MSG: No tool is currently set.");
  }
  stream << L"========== 5axis parameters: ==========\n" << GetUnits(job->GetMachParam());
  parts.Run([&] { SaveParametersText(stream, job->GetMachParam()); });
  // The parameters end without a line break, so this heading has to start with one.
  stream << L"\n========== ToolPath: ==========\n";
  parts.Run([&] { text << job->GetToolPath(); });
  stream << L"========== GeoSet: ==========\n";
  // Reported before Finish, so the host knows of the file whatever Finish does.
  folder.Report(kName);
  parts.Finish();
}
