// Dumps of a job that has something in every role, and of jobs with something wrong in them.
#include "shapedepot/dump/krgeosaver.h"

#include <gtest/gtest.h>

#include <chrono>

#include "cadcam/tools/krsawingtool.h"
#include "cadcam/tools/tests/everytool.h"
#include "cadcam/turningtools/krturningtools.h"
#include "misc/files/krfstream.h"
#include "misc/tests/getexception.h"
#include "misc/tests/getfailure.h"
#include "misc/tests/scratchfolder.h"
#include "params/kradditiveparams.h"
#include "params/kradditiveslmparams.h"
#include "params/kradditiveslmpartparams.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krsurfedgehandlingparams.h"
#include "shapedepot/jobfile/tests/fulljob.h"
#include "shapedepot/krcadtranslators.h"

namespace {

constexpr auto kMetric = measures::krUnitsFactory::Metric;
using krGeoSaver::Names;

// Each call builds a job of its own, so a test may change what it got without touching another's.
// A test that dumps several times and compares the results has to keep one job in a variable.
krGeoSaver::Job MakeJob() {
  return krGeoSaver::Job(new test::FullJob(kMetric));
}

// The whole file comes back as one wide text, line breaks included, so tests can search for one
// file's content inside another's.
std::wstring ReadText(const ScratchFolder& folder, const char* name) {
  misc::krIFStream file(folder.Path(name));
  return {std::istreambuf_iterator<wchar_t>(file), {}};
}

// Looks only at entries directly in the folder. The extension includes its dot and must match
// exactly, as in ".igs".
size_t CountFiles(const ScratchFolder& folder, const std::string& extension) {
  size_t count = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder.At("")))
    count += file.path().extension() == extension;
  return count;
}

// Entries must match whole. A series of numbered files can stand in the list as a bare stem such
// as FixtureSurface_, without number or extension.
bool Has(const Names& names, const misc::krstring& name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

// The place of a text, which must be there.
size_t Find(const std::wstring& text, const std::wstring& part, size_t from = 0) {
  // A missing part is reported but doesn't end the test. The caller then gets npos, so a
  // comparison of two places may report a second failure after the first.
  const size_t place = text.find(part, from);
  EXPECT_NE(text.npos, place) << misc::ToNarrowString(part);
  return place;
}

TEST(krGeoSaver, IgesFilesHoldCurvesPointsAndSurfaces) {
  const ScratchFolder folder;
  Names names;
  krGeoSaver::SaveIGESFiles(MakeJob(), folder.Path(""), kMetric, names, true);
  // 46 roles, three research lists with one record each, and a name for two pocket groups.
  EXPECT_EQ(50u, names.size());
  // The two pocket groups share a name but have a file each: 46 + 3 + 2 files, and the full log
  // makes 52.
  EXPECT_EQ(52u, CountFiles(folder, ".igs"));  // and the one for all
  EXPECT_EQ(L"SurfDrive.igs", names.front());
  EXPECT_EQ(L"PocketBossDriveCurvesGroup", names.back());
  // The groups' numbering gives a file with 2 but none with 1, unlike the workpieces further down,
  // whose numbers begin at 1.
  EXPECT_TRUE(std::filesystem::exists(folder.At("PocketBossDriveCurvesGroup2.igs")));
  EXPECT_FALSE(std::filesystem::exists(folder.At("PocketBossDriveCurvesGroup1.igs")));
  EXPECT_TRUE(Has(names, L"ResearchCurves_1_Curves.igs"));
  EXPECT_TRUE(Has(names, L"ExistingToolpathDroppingSurfaces.igs"));

  // Reads a dump back and returns the numbers of surfaces, curves and points, in this order. The
  // arrays are new for each call, so nothing adds up between files.
  const auto read = [&](const char* name) {
    krSurfArray surfaces;
    krCurvArray curves;
    krIGESTranslator::Points points;
    krIGESTranslator::IGESRead(folder.Path(name), surfaces, curves, points, nullptr, nullptr);
    return std::array{surfaces.Size(), curves.Size(), points.size()};
  };
  // The extra parentheses keep the commas between the template arguments and the values from
  // splitting the macro's arguments.
  EXPECT_EQ((std::array<size_t, 3>{0, 1, 0}), read("EdgeCurves.igs"));
  const auto all = read("Full_IGES_log.igs");
  EXPECT_EQ(16u, all[0]);
  EXPECT_EQ(5u, all[2]);
}

TEST(krGeoSaver, StlFilesHoldMeshes) {
  const ScratchFolder folder;
  const krGeoSaver::Job job = MakeJob();
  Names names;
  krGeoSaver::SaveSTLFiles(false, job, folder.Path(""), names, false, true);
  EXPECT_TRUE(Has(names, L"CurveLowEdge.stl"));
  EXPECT_TRUE(Has(names, L"FixtureSurface_"));
  // A role without a mesh still gets its file, which stays empty; it isn't left out.
  EXPECT_EQ(0u, std::filesystem::file_size(folder.At("SurfDrive.stl")));  // its surface has no mesh
  // A binary STL file has a header of 80 bytes and a count of 4, then 50 bytes for each triangle.
  // One triangle makes 134 bytes.
  EXPECT_EQ(84u + 50, std::filesystem::file_size(folder.At("SurfCheck1.stl")));
  // A binary header shouldn't begin with "solid", because readers take that word for the sign of
  // the text form. The full log below is in the text form and does begin with it.
  EXPECT_EQ("STL File ", folder.Stored("SurfCheck1.stl").substr(0, 9));
  const auto mesh = krStlTranslator::StlRead(folder.Path("SurfCheck1.stl"), kMetric);
  // The largest x must be the number that belongs to CheckSurfArray1, which ties the file to its
  // role.
  EXPECT_EQ(test::GetNumber("CheckSurfArray1"), mesh->GetBoundingBox().max.x);
  // Each role has one triangle.
  const auto all = krStlTranslator::StlRead(folder.Path("Full_STL_log.stl"), kMetric);
  // A size of 134 bytes marks a file with exactly one triangle, so empty files add nothing. The
  // sum must equal the number of triangles in the full log.
  size_t triangles = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder.At("")))
    triangles += file.file_size() == 134;
  EXPECT_EQ(triangles, all->GetNumberOfTriangles());
  EXPECT_EQ("solid", folder.Stored("Full_STL_log.stl").substr(0, 5));

  // With true as the first argument, _aftercalc enters the names, ahead of a number where one
  // follows, as in FixtureSurface_aftercalc_2.stl.
  krGeoSaver::SaveSTLFiles(true, job, folder.Path(""), names, true, false);
  for (const char* name : {"SurfCheck1_aftercalc.stl", "SurfaceUpEdge1.stl", "FixtureSurface_aftercalc_2.stl",
                           "ResearchMeshes_aftercalc_1_Meshes.stl"})
    EXPECT_TRUE(std::filesystem::exists(folder.At(name))) << name;
}

TEST(krGeoSaver, MeshesKeepTheirLengthsWhateverTheyAreMarkedWith) {
  krMeshArray meshes;
  for (const auto units : {kMetric, measures::krUnitsFactory::Inch}) {
    // Size is read before the mesh is added: 0 for the metric mesh, which lies at z = 0, and 1 for
    // the inch mesh, which lies at z = 5. The two also differ in precision.
    const double z = 5.0 * static_cast<double>(meshes.Size());
    const double precision = z == 0 ? 0.001 : 1e-6;
    meshes.AddMesh(krMeshArray::Mesh({{0, 0, z}, {10, 0, z}, {0, 10, z}}, {{0, 1, 2}}, units, precision));
  }
  const ScratchFolder folder;
  const krGeoSaver::Job job(new krShapeDepot(kMetric));
  job->SetCheckSurfArray1(meshes);
  Names names;
  krGeoSaver::SaveSTLFiles(false, job, folder.Path(""), names, false, true);
  const auto mesh = krStlTranslator::StlRead(folder.Path("Full_STL_log.stl"), kMetric);
  EXPECT_EQ(2u, mesh->GetNumberOfTriangles());
  // Had the inch mesh been converted to millimetres, the corner would be at (254, 254, 127) and
  // not at (10, 10, 5).
  EXPECT_EQ((cadcam::krTPoint3d<double>(10, 10, 5)), mesh->GetBoundingBox().max);
}

// Parts from CAD files have a mesh for each face. Merged one after the other, they take minutes.
TEST(krGeoSaver, StlFilesOfManyMeshesAreWrittenAtOnce) {
  using Clock = std::chrono::steady_clock;
  // A strip of 15 points has 13 triangles, so 2000 strips have 26000.
  constexpr uint32_t kMeshes = 2000, kPoints = 15;
  krMeshArray strips;
  for (uint32_t i = 0; i < kMeshes; ++i) {
    krMeshArray::Mesh::Points points;
    krMeshArray::Mesh::Triangles triangles;
    for (uint32_t j = 0; j < kPoints; ++j) {
      // Strip i lies in the plane x = i and zigzags between z = 0 and z = 1, so no two strips
      // share a point.
      points.emplace_back(i, j, j % 2);
      // From the third point on, each point closes a triangle with the two before it. The
      // condition also keeps the unsigned j - 2 from wrapping around.
      if (j > 1) triangles.push_back({j - 2, j - 1, j});
    }
    strips.AddMesh(krMeshArray::Mesh(points, triangles, kMetric));
  }
  const ScratchFolder folder;
  const krGeoSaver::Job job(new krShapeDepot(kMetric));
  job->SetCheckSurfArray1(strips);
  Names names;
  const Clock::time_point start = Clock::now();
  krGeoSaver::SaveSTLFiles(false, job, folder.Path(""), names, true, true);
  const Clock::time_point middle = Clock::now();
  // Merging the strips one by one is the yardstick. It is timed in the same run, right after the
  // dump.
  krMeshArray::Mesh merged(kMetric);
  for (const auto& strip : strips) merged.Merge(*strip);
  // The dump must take less than half the time of the merging. A ratio suits slow and fast
  // machines alike, which a limit in seconds would not.
  EXPECT_LT(middle - start, (Clock::now() - middle) / 2);
  // 84 + 50 * 2000 * 13 makes 1300084 bytes, so no triangle was lost on the way.
  EXPECT_EQ(84u + 50 * kMeshes * (kPoints - 2), std::filesystem::file_size(folder.At("SurfCheck1.stl")));
}

TEST(krGeoSaver, TextsHoldAllRolesInTheirOrder) {
  const ScratchFolder folder;
  Names names;
  krGeoSaver::SaveTextLogs(MakeJob(), folder.Path(""), names, true);
  EXPECT_EQ(75u, names.size());
  const std::wstring all = ReadText(folder, "Full_TXT_log.txt");
  // The full log must begin with the very text of SurfDrive.txt, and the later roles must stand in
  // it unchanged too. Find reports a text that isn't there.
  EXPECT_EQ(0u, Find(all, ReadText(folder, "SurfDrive.txt")));
  EXPECT_LT(Find(all, ReadText(folder, "CurveUpEdge.txt")),
            Find(all, ReadText(folder, "PocketBossDriveCurvesGroup2.txt")));
  EXPECT_EQ(L" Logging points from point array. For debugging purposes only\n" + std::wstring(70, L'-') +
                L"\n 1 point\n" + std::wstring(70, L'-') + L"\n Point #0\nx = " +
                std::to_wstring(test::GetNumber("DrillPoints")) + L", y = 0, z = 0\n",
            ReadText(folder, "DrillPoints.txt"));
}

// The second of three workpieces has no meshes. Only STL files count it.
TEST(krGeoSaver, WorkpiecesAreNumbered) {
  const ScratchFolder folder;
  const krGeoSaver::Job job = MakeJob();
  // This is a reference into the job, so the settings made through it reach the dumps below.
  krTpCalcMethodsParams& methods = job->GetMachParam().GetTpCalculationMethodsParams();
  methods.SetMethod(krTpCalcMethodsParams::Method::TcmAdditive);
  methods.GetAdditiveParams().SetProcess(krAdditiveParams::Process::ProcessSlm);
  methods.GetAdditiveParams().GetSLMParams().SetPartParams(
      std::vector<krAdditiveSLMPartParams>(3, krAdditiveSLMPartParams(kMetric)));
  Names names;
  krGeoSaver::SaveSTLFiles(false, job, folder.Path(""), names, true, true);
  // Two files are written, but their common stem is listed once. The count has to come before the
  // text dump, which gets the same list.
  EXPECT_EQ(1, std::count(names.begin(), names.end(), L"AdditiveWorkpiece_"));
  krGeoSaver::SaveTextLogs(job, folder.Path(""), names, false);
  // The STL dump skips the workpiece without meshes but uses up its number, which gives 1 and 3.
  // The text dump numbers without a gap, 1 and 2.
  for (const char* name : {"AdditiveWorkpiece_1.stl", "AdditiveWorkpiece_3.stl", "AdditiveWorkpiece_1.txt",
                           "AdditiveWorkpiece_2.txt"})
    EXPECT_TRUE(std::filesystem::exists(folder.At(name))) << name;
  EXPECT_FALSE(std::filesystem::exists(folder.At("AdditiveWorkpiece_2.stl")));
}

// Hosts may name a file in another folder.
TEST(krGeoSaver, ToolPathsGoWhereTheirNameSays) {
  // The folder "missing" is never made, so the dump can succeed only if the full name in the last
  // argument wins over it.
  const ScratchFolder folder;
  Names names;
  // The first run takes the plain name, and the second must find a free one, own1.asc. The
  // temporary job lives until the end of the call, so its tool path stays valid that long.
  for (int i = 0; i < 2; ++i)
    krGeoSaver::SaveToolPath(false, MakeJob()->GetToolPath(), folder.Path("missing"), names, false,
                             folder.Path("own.asc"));
  EXPECT_TRUE(std::filesystem::exists(folder.At("own1.asc")));
}

// An emptied entry, an empty curve and a saw cost no other file.
TEST(krGeoSaver, DamagedJobsLeaveWhatIsSound) {
  const ScratchFolder folder;
  const krGeoSaver::Job job = MakeJob();
  // The curve object exists but has nothing inside, so the failure comes only when a dump asks for
  // its native structure.
  job->SetUpperEdgeCurve(krCurve(krCurveInt()));
  // ToolWriter has no function of its own for a chain saw, so its text ends in the "Not
  // implemented!" failure expected below.
  job->SetToolInfo(misc::MakeAutoPointer<cadcam::krChainSawTool>());
  Names names;
  const misc::krstring path = folder.Path("");
  krGeoSaver::SaveIGESFiles(job, path, kMetric, names, true);
  // As many files as for the undamaged job.
  EXPECT_EQ(52u, CountFiles(folder, ".igs"));
  // The failure does reach the caller, as its code followed by its message. Still,
  // ContouringSurface.txt must be in the list.
  EXPECT_EQ("2084 Cannot get handle to native NL_CURVE structure",
            GetFailure([&] { krGeoSaver::SaveTextLogs(job, path, names, true); }));
  EXPECT_TRUE(Has(names, L"ContouringSurface.txt"));
  EXPECT_EQ("0 krToolLoggerVisitor: Not implemented!",
            GetFailure([&] { krGeoSaver::SaveToolAndParamInfo(job, path, names, true); }));
  // Called only for the check inside Find: the part about the geometry must be written although
  // the tool's text failed.
  Find(ReadText(folder, "ToolAndParamInfo.txt"), L"========== GeoSet: ==========");
}

TEST(krGeoSaver, HintsGoOnInOneFile) {
  const ScratchFolder folder;
  const krGeoSaver::Job job = MakeJob();
  Names names;
  // A mesh without triangles, but not an empty array, so the role still has something to be
  // written about.
  krMeshArray empty;
  empty.AddMesh(krMeshArray::Mesh(kMetric));
  job->SetCheckSurfArray2(empty);
  job->GetMachParam().GetTpCalculationMethodsParams().SetMethod(
      krTpCalcMethodsParams::Method::TcmSurfaceBased);
  // Both runs use the same list and folder. The name must be listed once, and the second run must
  // add to the file.
  for (int i = 0; i < 2; ++i) krGeoSaver::SaveGeosHints(job, folder.Path(""), names, true);
  EXPECT_EQ(Names{L"GeosHints.txt"}, names);
  const std::wstring text = ReadText(folder, "GeosHints.txt"),
                     header = std::wstring(50, L'=') + L"SurfCheck2 hints " + std::wstring(43, L'=') + L"\n";
  // The search starts one character past the first header, so only a second one satisfies it. If
  // the first is missing, npos + 1 wraps to 0 and the search starts at the front again.
  Find(text, header, Find(text, header) + 1);
  // A second run that wrote its own byte order mark would leave it in the middle of the text.
  EXPECT_EQ(text.npos, text.find(L'\uFEFF'));
}

TEST(krGeoSaver, HintsAboutCurvesNeedNoTool) {
  const krGeoSaver::Job job(new krShapeDepot(measures::krUnitsFactory::Inch));
  job->GetMachParam().GetTpCalculationMethodsParams().SetMethod(
      krTpCalcMethodsParams::Method::TcmSurfaceBased);
  krPercentOrValueParameter& distance = job->GetMachParam().GetSurfEdgeHandlingParams().GetMergeDistance();
  distance.SetIsPercent(true);
  distance.SetPercent(10);
  // The line is 0.05 inches long, because the job is in inches. Hints are due once the merge
  // distance is larger than that.
  job->SetLeadCurve(krCurve(krCurveInt(kit::MakeLine({0, 0, 0}, {0.05, 0, 0}), krCurveSpace::euclidean3d)));
  // Each call has a new folder and a new list, so hints from an earlier call can't be taken for
  // new ones.
  const auto hasHints = [&] {
    const ScratchFolder folder;
    Names names;
    krGeoSaver::SaveGeosHints(job, folder.Path(""), names, true);
    return !names.empty();
  };
  // Without a tool there is no diameter to take the percentage of. That must give neither hints
  // nor a failure.
  EXPECT_FALSE(hasHints());
  // A tenth of the mill's diameter, in the units of the job.
  for (const double diameter : {10, 20}) {
    job->SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krEndMill::Dimensions{
        kMetric, diameter, 20, 30, cadcam::krHolderDefinition(kMetric), cadcam::krArborDefinition(kMetric)}));
    // 10 mm are 0.394 inches, and a tenth of that, 0.039, is below 0.05. For 20 mm it is 0.079,
    // which is above. The limit lies at half an inch, 12.7 mm.
    EXPECT_EQ(diameter > 12.7, hasHints());
  }
}

TEST(krGeoSaver, ParametersToolsAndToolPathsHaveTheirFiles) {
  const ScratchFolder folder;
  const krGeoSaver::Job job = MakeJob();
  Names names;
  const misc::krstring path = folder.Path("");
  // Saved twice on purpose: the second run must leave the first file alone and write
  // 5axParams1.xml, while the list gets the plain name both times.
  krGeoSaver::ParametersSaver(job, path, names, true);
  krGeoSaver::ParametersSaver(job, path, names, true);
  krGeoSaver::SaveDynParamStores(job, path, names, false);
  // The folder "none" doesn't exist, so the file can't be opened. Neither this call nor the one
  // before leaves an entry in the list compared below.
  const auto failure =
      misc::GetException([&] { krGeoSaver::SaveDynParamStores(job, folder.Path("none"), names, true); });
  EXPECT_EQ(0u, failure.GetErrorCode());
  EXPECT_TRUE(failure.GetMessage().Wide().ends_with(L": cannot open file"));
  krGeoSaver::SaveSourceToolPath(job, path, names, true);
  krGeoSaver::SaveToolPath(true, job->GetToolPath(), path, names, true, {});
  krGeoSaver::SaveToolContourProfile(job, path, names, true);
  // The tool goes only after its contour profile is written. The next dump must then put a message
  // into the list and write its file all the same.
  job->ClearToolInfo();
  krGeoSaver::SaveToolAndParamInfo(job, path, names, true);
  // The list holds messages as well as file names. SourceToolpathGeometry.txt, read further down,
  // is written without being listed.
  EXPECT_EQ((Names{L"5axParams.xml", L"5axParams.xml", L"SourceToolPath.asc",
                   L"offsetted_along_orientation_toolpath.asc", L"ToolProfile2d.txt",
                   L"MSG: No tool is currently set.", L"ToolAndParamInfo.txt"}),
            names);
  EXPECT_TRUE(std::filesystem::exists(folder.At("5axParams1.xml")));
  EXPECT_EQ(0u,
            Find(ReadText(folder, "SourceToolPath.asc"), L"1.000000000000 0.000000000000 0.000000000000\n"));
  Find(ReadText(folder, "offsetted_along_orientation_toolpath.asc"), L"2.000000 1.000000 1.000000\n");
  const std::wstring drawing = ReadText(folder, "SourceToolpathGeometry.txt");
  EXPECT_EQ(0u, Find(drawing, L"_Setredrawoff\n"));
  Find(drawing,
       L"_enter\n;surf-normals\n-Layer new surf-normals Current surf-normals r surf-normals 255,215,0\n");
  const std::wstring outline = ReadText(folder, "ToolProfile2d.txt");
  Find(outline, L"_enter\n_Polyline _Point 0.000000,0.000000,0\n");
  EXPECT_TRUE(outline.ends_with(L",0\n_enter"));
}

TEST(krGeoSaver, TurningToolsHaveTheirOutlines) {
  const ScratchFolder folder;
  const krGeoSaver::Job job(new krShapeDepot(kMetric));
  // If several tools match, the last one stays. The job gets a clone, because the tools in the
  // list are gone after the loop.
  for (const auto& tool : cadcam::test::MakeEveryTool())
    if (dynamic_cast<const cadcam::krContourTurningTool*>(tool.Get())) job->SetToolInfo(tool->Clone());
  Names names;
  // The dump is asked for in inches, yet the units read back from the outline must be metric.
  krGeoSaver::SaveIGESFiles(job, folder.Path(""), measures::krUnitsFactory::Inch, names, true);
  EXPECT_EQ((Names{L"insertProfile.igs", L"holderProfile.igs"}), names);
  EXPECT_GT(std::filesystem::file_size(folder.At("insertProfile.igs")), 500u);
  // The tool's lengths are its own, whatever the units of the job.
  krSurfArray surfaces;
  krCurvArray curves;
  krIGESTranslator::Points points;
  measures::krUnitsFactory::Units units{};
  krIGESTranslator::IGESRead(folder.Path("insertProfile.igs"), surfaces, curves, points, &units, nullptr);
  EXPECT_EQ(kMetric, units);
}

}  // namespace
