/*
 * Finds free file names in a dump folder and keeps a shared name from being listed twice.
 */
#include "shapedepot/dump/dumpfolder.h"

#include <algorithm>

#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"

misc::krstring DumpFolder::GetUniquePath(const misc::krstring& folder, const misc::krstring& name) {
  const misc::krFileName parts(name);
  for (uint64_t i = 0;; ++i) {
    misc::krFileName candidate = parts;
    if (i > 0) candidate.AppendToName(misc::ToString(i));
    const misc::krstring path = misc::krFileUtils::JoinPath(folder, candidate.GetFullName());
    // Nothing is created here, so a second call before the caller writes the file returns the same
    // path.
    if (!misc::krFileUtils::FileExists(path)) return path;
  }
}

void DumpFolder::ReportOnce(const misc::krstring& name) {
  if (names_ && std::find(names_->begin(), names_->end(), name) == names_->end()) names_->push_back(name);
}
