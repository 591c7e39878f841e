// Dumps a job into a folder of files that people can look into.
//
// No file is replaced: a name that is taken gets a number. With addToList the names are added to the list:
// without these numbers and "_aftercalc", one for all entries of a list of geometry, and none for the files
// for all roles. "MSG: ..." among them tells what the job lacks. What can't be dumped costs only its own
// file; the first such failure is raised at the end. Files that can't be created are passed over.
#pragma once

#include "shapedepot/krshapedepot.h"

namespace krGeoSaver {

using Job = misc::krAutoPointer<krShapeDepot>;
using Names = std::vector<misc::krstring>;

// The parameters as XML.
KR_EXPORT void ParametersSaver(const Job& job, const misc::krstring& folder, Names& names, bool addToList);
// The parametric surfaces of optics as JSON, if there are any.
KR_EXPORT void SaveDynParamStores(const Job& job, const misc::krstring& folder, Names& names, bool addToList);

// Curves, points and NURBS surfaces, a file for each role and one for all. The units say how lengths are to
// be read.
KR_EXPORT void SaveIGESFiles(const Job& job, const misc::krstring& folder,
                             const measures::krUnitsFactory::Units& units, Names& names, bool addToList);
// Meshes, also those of surfaces. After a calculation the files have names of their own. Binary is the form
// of the file for all roles; the others are binary.
KR_EXPORT void SaveSTLFiles(bool isAfterCalculation, const Job& job, const misc::krstring& folder,
                            Names& names, bool isBinary, bool addToList);
// All geometry as text.
KR_EXPORT void SaveTextLogs(const Job& job, const misc::krstring& folder, Names& names, bool addToList);
// What in the geometry may make a surface based calculation fail. Further dumps go on in the same file.
KR_EXPORT void SaveGeosHints(const Job& job, const misc::krstring& folder, Names& names, bool addToList);
// Tool, parameters and a summary of the toolpath as text.
KR_EXPORT void SaveToolAndParamInfo(const Job& job, const misc::krstring& folder, Names& names,
                                    bool addToList);

// The positions of all moves, a line for each; alongOrientation moves them by one along the tool axis.
// Without a name the file gets the usual one.
KR_EXPORT void SaveToolPath(bool alongOrientation, const cadcam::krToolPath& toolPath,
                            const misc::krstring& folder, Names& names, bool addToList,
                            misc::krstring fileName);
// The toolpath as commands that draw it in a CAD program.
KR_EXPORT void SaveToolPathGeometry(const cadcam::krToolPath& toolPath, const misc::krstring& folder,
                                    const misc::krstring& fileName);
// The job's original toolpath in both forms.
KR_EXPORT void SaveSourceToolPath(const Job& job, const misc::krstring& folder, Names& names, bool addToList);
// The outline of the tool as drawing commands.
KR_EXPORT void SaveToolContourProfile(const Job& job, const misc::krstring& folder, Names& names,
                                      bool addToList);

}  // namespace krGeoSaver
