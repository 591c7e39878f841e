// The geometry of a job in IGES, STL and text files.
#include <set>

#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/turningtools/krturningtools.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/opencascade/cadmodel.h"
#include "platform/os/paths.h"
#include "shapedepot/dump/dumpfolder.h"
#include "shapedepot/dump/dumproles.h"
#include "shapedepot/dump/krgeologger.h"
#include "shapedepot/dump/krgeosaver.h"
#include "shapedepot/dump/krigeslogger.h"
#include "shapedepot/dump/krstllogger.h"

using misc::krOFStream;
using misc::krstring;

namespace {

// Tells the host of a file. All entries of a list have one name.
class Reporter {
 public:
  explicit Reporter(DumpFolder& folder) : folder_(folder) {}
  void Report(const DumpedGeometry& geometry, const wchar_t* extension) {
    // A geometry without a prefix is reported by file name and extension. Entries of a list share
    // a prefix, and insert() succeeds only for the first of them: three entries with the prefix
    // Walls lead to one report, Walls, without an extension.
    if (geometry.prefix.IsEmpty())
      folder_.Report(geometry.GetFileName() + extension);
    else if (reported_.insert(geometry.prefix).second)
      folder_.Report(geometry.prefix);
  }

 private:
  DumpFolder& folder_;
  std::set<krstring> reported_;
};

krstring GetName(const DumpedGeometry& geometry, const wchar_t* extension, bool isAfterCalculation = false) {
  return geometry.GetFileName(isAfterCalculation) + extension;
}

// Lines and arcs follow each other in the plane z = 0.
kit::exchange::CurveChain MakeChain(const cadcam::kr2dContour<double>& contour) {
  const auto lift = [](const cadcam::krTPoint2d<double>& p) { return kit::Point(p.x, p.y, 0); };
  kit::exchange::CurveChain chain;
  for (const auto& element : contour.GetElements()) {
    // The overload for the base class gets what is neither line, arc nor contour. It raises,
    // because skipping an element would leave a gap in the chain.
    cadcam::VisitWith(
        *element,
        cadcam::krOverloaded{
            [&](const cadcam::kr2dLine<double>& line) {
              chain.push_back({kit::MakeLine(lift(line.GetStartPoint()), lift(line.GetEndPoint())),
                               kit::exchange::CurveKind::Line});
            },
            [&](const cadcam::kr2dArc<double>& arc) {
              // The sign of the sweep gives the direction. An arc with start 2 and sweep -0.5 runs
              // to 1.5 and gets the axis (0, 0, -1); a positive sweep gets (0, 0, 1). Both radii
              // are the same, which makes the elliptic arc a circle.
              const double start = arc.GetStartAngle(), sweep = arc.GetSweepAngle();
              chain.push_back({kit::MakeEllipticArc({lift(arc.GetCenter())}, arc.GetRadius(), arc.GetRadius(),
                                                    start, start + sweep)
                                   .value,
                               kit::exchange::CurveKind::Circle,
                               lift(arc.GetCenter()),
                               {0, 0, sweep < 0 ? -1. : 1.}});
            },
            [&](const cadcam::kr2dContour<double>& inner) {
              // A nested contour is flattened at its place, so the curves keep their order along
              // the outline.
              for (auto& curve : MakeChain(inner)) chain.push_back(std::move(curve));
            },
            [](const cadcam::kr2dGeometry<double>&) { throw misc::krException(0, L"Not implemented"); }});
  }
  return chain;
}

void SaveOutline(const cadcam::kr2dContour<double>& outline, measures::krUnitsFactory::Units units,
                 const krstring& path) {
  kit::exchange::CadModel model;
  // The coordinates are not converted. The model carries the factor from their units to metric
  // instead.
  model.unit = measures::krUnitsFactory::GetScaleFactor(units, measures::krUnitsFactory::Metric);
  model.curves.push_back(MakeChain(outline));
  if (kit::exchange::WriteIges(os::ToNativePath(path.Wide()), model) != kit::Status::Success)
    throw misc::krException(0,
                            L"krGeoSaver::SaveIgesFromCadcam: SaveIgesFromCadcam(): Error writing the file");
}

void SaveToolOutlines(const krShapeDepot& job, DumpFolder& folder) {
  // The cast gives null for a job without a tool as well as for other kinds of tools, and then
  // there are no outlines to save.
  const auto* tool = dynamic_cast<const cadcam::krContourTurningTool*>(job.GetToolInfo().Get());
  if (!tool) return;
  // Both contours are made before the first file is written, so a tool whose holder can't be
  // converted leaves no insert file either.
  const auto insert = cadcam::krTypedExtrudedToolConverter::GetCuttingPartContour(*tool),
             holder = cadcam::krTypedExtrudedToolConverter::ConvertHolder(*tool);
  SaveOutline(insert, tool->GetUnits(), folder.GetUniquePath(L"insertProfile.igs"));
  SaveOutline(holder, tool->GetUnits(), folder.GetUniquePath(L"holderProfile.igs"));
  folder.Report(L"insertProfile.igs");
  folder.Report(L"holderProfile.igs");
}

}  // namespace

void krGeoSaver::SaveIGESFiles(const Job& job, const krstring& folderName,
                               const measures::krUnitsFactory::Units& units, Names& names, bool addToList) {
  DumpFolder folder(folderName, names, addToList);
  Reporter reporter(folder);
  DumpParts parts;
  {
    // krIGESLogger writes its file on destruction. The inner scope makes that happen before Finish
    // is called.
    krIGESLogger all(folder.GetUniquePath(L"Full_IGES_log.igs"), units);
    DumpGeometry(*job, JobDump::Iges, parts, [&](const DumpedGeometry& geometry) {
      // One logger for each geometry; its file is written when the callback returns.
      krIGESLogger own(folder.GetUniquePath(GetName(geometry, L".igs")), units);
      std::visit(
          [&](const auto& role) {
            // Decided at compile time for each type of role: one that krIGESLogger has no operator
            // for adds nothing to either file.
            if constexpr (requires { own << *role; }) {
              own << *role;
              all << *role;
            }
          },
          geometry.geometry);
      reporter.Report(geometry, L".igs");
    });
    // Runs inside the scope of the full log but adds nothing to it; the outlines go into two files
    // of their own.
    parts.Run([&] { SaveToolOutlines(*job, folder); });
  }
  parts.Finish();
}

void krGeoSaver::SaveSTLFiles(bool isAfterCalculation, const Job& job, const krstring& folderName,
                              Names& names, bool isBinary, bool addToList) {
  DumpFolder folder(folderName, names, addToList);
  Reporter reporter(folder);
  DumpParts parts;
  // Surfaces without a mesh are left out.
  const auto log = [](const auto& role, krSTLLogger& logger) {
    // Surface arrays must be tested first. The logger accepts them as a whole too, but raises at
    // the first surface without a mesh. Taken one by one, such surfaces can be passed over. Types
    // that match neither test add nothing.
    if constexpr (requires { role->GetSurface(0); }) {
      for (size_t i = 0; i < role->Size(); ++i)
        if (role->GetSurface(i).HasMesh()) logger << role->GetSurface(i);
    } else if constexpr (requires { logger << *role; }) {
      logger << *role;
    }
  };
  {
    // The stream is declared before the logger, so it is destroyed after it and is still open when
    // the logger writes. Binary mode keeps bytes that look like line breaks from being changed on
    // Windows.
    krOFStream allStream(
        folder.GetUniquePath(isAfterCalculation ? L"Full_STL_log_aftercalc.stl" : L"Full_STL_log.stl"),
        std::ios_base::out | std::ios_base::binary);
    krSTLLogger all(allStream);
    all.SetBinary(isBinary);
    DumpGeometry(*job, JobDump::Stl, parts, [&](const DumpedGeometry& geometry) {
      // An empty geometry is passed over only if it stands alone. An empty entry of a list goes on
      // and gets its file, so the numbering of a list has no holes.
      if (geometry.IsEmpty() && geometry.prefix.IsEmpty()) return;
      krOFStream stream(folder.GetUniquePath(GetName(geometry, L".stl", isAfterCalculation)),
                        std::ios_base::out | std::ios_base::binary);
      krSTLLogger own(stream);
      std::visit([&](const auto& role) { log(role, own), log(role, all); }, geometry.geometry);
      reporter.Report(geometry, L".stl");
    });
  }
  parts.Finish();
}

void krGeoSaver::SaveTextLogs(const Job& job, const krstring& folderName, Names& names, bool addToList) {
  DumpFolder folder(folderName, names, addToList);
  Reporter reporter(folder);
  DumpParts parts;
  krOFStream allStream(folder.GetUniquePath(L"Full_TXT_log.txt"));
  DumpGeometry(*job, JobDump::Text, parts, [&](const DumpedGeometry& geometry) {
    // The same rule as for STL: only an empty geometry without a prefix is passed over.
    if (geometry.IsEmpty() && geometry.prefix.IsEmpty()) return;
    krOFStream stream(folder.GetUniquePath(GetName(geometry, L".txt")));
    // Reported before the content is written, so the host hears of the file even if logging raises
    // afterwards.
    reporter.Report(geometry, L".txt");
    std::visit(
        [&](const auto& role) {
          // There is no test for a fitting operator here, so each type of role that DumpGeometry
          // can pass must have one in krGeoLogger, or this doesn't compile.
          krGeoLogger(stream) << *role;
          krGeoLogger(allStream) << *role;
        },
        geometry.geometry);
  });
  parts.Finish();
}
