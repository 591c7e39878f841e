// Toolpaths and the tool's outline, as points and as drawing commands.
#include <iomanip>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/toolpath/krsrctoolpathlogger.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "shapedepot/dump/dumpfolder.h"
#include "shapedepot/dump/krgeosaver.h"

using misc::krOFStream;
using misc::krstring;
using Point2 = cadcam::krTPoint2d<double>;

namespace {

void WriteLayer(std::wostream& stream, const cadcam::krToolPath& toolPath, const std::wstring& name,
                const wchar_t* color, const wchar_t* command, cadcam::krSrcToolpathLogger::Layer layer) {
  // The layer is created, made current and given its color under the same name. The first _enter
  // ends a command that the layer before may have left waiting for more points, since this
  // function doesn't close its own.
  stream << L"_enter\n;" << name << L"\n-Layer new " << name << L" Current " << name << L" r " << name << L' '
         << color << L"\n_enter\n"
         << command;
  // The logger picks what belongs to its layer from each move, so each layer takes a full pass
  // over the toolpath.
  cadcam::krSrcToolpathLogger logger(stream, layer);
  for (const auto& move : toolPath) logger.Write(*move);
}

// A closed outline from the half on one side of the axis. Points that repeat the one before are left out.
std::vector<Point2> Mirror(const std::vector<Point2>& half) {
  std::vector<Point2> outline = half;
  // Going backwards makes the outline return along the other side. The half (0,0), (5,0), (0,20)
  // gets (-5,0) and (0,0) added: the mirror image of (0,20) is the same point and is left out. The
  // outline comes back to its start because the half begins on the axis. An empty half gives an
  // empty outline, as back() is then never called.
  for (auto point = half.rbegin(); point != half.rend(); ++point) {
    const Point2 mirrored(-point->x, point->y);
    // The squared distance is compared, so points closer than 1e-12 count as the same.
    if (SquaredDistance(outline.back(), mirrored) > 1e-24) outline.push_back(mirrored);
  }
  return outline;
}

void WriteOutline(std::wostream& stream, const std::vector<Point2>& points, const std::wstring& layer) {
  const auto write = [&](const Point2& p) {
    stream << L"_Point " << misc::ToString(p.x).Wide() << L',' << misc::ToString(p.y).Wide() << L",0\n";
  };
  stream << L';' << layer << L"\n-Layer new " << layer << L" Current " << layer << L" r " << layer
         << L" 0,0,0\n_enter\n";
  // Each pair of neighbors becomes its own polyline: five points give four. Starting at 1 also
  // covers an empty list, for which size() - 1 would wrap around.
  for (size_t i = 1; i < points.size(); ++i) {
    stream << L"_Polyline ";
    write(points[i - 1]);
    write(points[i]);
  }
  stream << L"_enter";
}

}  // namespace

void krGeoSaver::SaveToolPath(bool alongOrientation, const cadcam::krToolPath& toolPath,
                              const krstring& folderName, Names& names, bool addToList, krstring fileName) {
  // The default name depends on the mode, so the two kinds of output don't share one.
  if (fileName.IsEmpty())
    fileName = alongOrientation ? L"offsetted_along_orientation_toolpath.asc" : L"toolpath.asc";
  DumpFolder folder(folderName, names, addToList);
  krOFStream stream(folder.GetUniquePath(fileName));
  for (const auto& move : toolPath) {
    cadcam::krTPoint3d<double> point = move->GetPosition();
    // Shifts the point by the orientation vector as it is: (1,2,3) with the orientation (0,0,1)
    // becomes (1,2,4).
    if (alongOrientation) point += cadcam::krTPoint3d<double>(move->GetToolOrientation());
    const int precision = alongOrientation ? 6 : 12;
    stream << misc::ToString(point.x, precision).Wide() << L' ' << misc::ToString(point.y, precision).Wide()
           << L' ' << misc::ToString(point.z, precision).Wide() << L'\n';
  }
  // A toolpath without moves still gives a file, an empty one, and it is reported too.
  folder.Report(fileName);
}

void krGeoSaver::SaveToolPathGeometry(const cadcam::krToolPath& toolPath, const krstring& folder,
                                      const krstring& fileName) {
  using Layer = cadcam::krSrcToolpathLogger::Layer;
  constexpr const wchar_t *kToolColor = L"0,255,255", *kContactColor = L"255,215,0";
  const krstring name = fileName.IsEmpty() ? L"SourceToolpathGeometry.txt" : fileName;
  // The static function needs no list of names, and accordingly this file isn't reported to the
  // host.
  krOFStream stream(DumpFolder::GetUniquePath(folder, name));
  stream << L"_Setredrawoff\n" << std::wstring(15, L'\n');
  // Points get a command that takes them one after another. The layers of axes and normals get
  // none and rely on what the logger writes.
  WriteLayer(stream, toolPath, L"toolpath-points", kToolColor, L"_Polyline\n", Layer::ToolPoints);
  WriteLayer(stream, toolPath, L"toolpath-normals", kToolColor, L"", Layer::ToolAxes);
  WriteLayer(stream, toolPath, L"surf-contact-points", kContactColor, L"_Points\n", Layer::ContactPoints);
  WriteLayer(stream, toolPath, L"surf-normals", kContactColor, L"", Layer::ContactNormals);
  stream << L"_Setredrawon\n";
}

void krGeoSaver::SaveSourceToolPath(const Job& job, const krstring& folder, Names& names, bool addToList) {
  if (!job->HasOriginalToolPathSet()) {
    // The missing path is told to the host as a message, and no file is made.
    DumpFolder(folder, names, addToList).Report(L"MSG: There is no source path.");
    return;
  }
  // Both writers below use this one copy. Only the point file is reported, by SaveToolPath.
  const cadcam::krToolPath toolPath = job->GetOriginalToolPath();
  SaveToolPath(false, toolPath, folder, names, addToList, L"SourceToolPath.asc");
  SaveToolPathGeometry(toolPath, folder, L"SourceToolpathGeometry.txt");
}

void krGeoSaver::SaveToolContourProfile(const Job& job, const krstring& folderName, Names& names,
                                        bool addToList) {
  constexpr const wchar_t* kName = L"ToolProfile2d.txt";
  constexpr double kTolerance = 0.0001;
  DumpFolder folder(folderName, names, addToList);
  if (!job->GetToolInfo()) return folder.Report(L"MSG: No tool is currently set.");
  const auto contour = cadcam::krToolProfileContourExtractor::GetContour(*job->GetToolInfo());
  // Curves become chords that stay within the tolerance, as WriteOutline can only draw straight
  // pieces.
  const auto half = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(*contour, kTolerance);
  // Opened only once the points are there, so a contour that can't be extracted leaves no empty
  // file.
  krOFStream stream(folder.GetUniquePath(kName));
  WriteOutline(stream, Mirror(half.GetPoints()), L"tool_profile_2d");
  folder.Report(kName);
}
