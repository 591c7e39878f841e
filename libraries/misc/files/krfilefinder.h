// Lists the files of a folder that match name patterns, and its sub-folders.
#pragma once

#include <vector>

#include "misc/krstring.h"
#include "platform/os/krexport.h"

namespace misc {

class KR_EXPORT krFileFinder {
 public:
  enum SortMode : unsigned int {
    ByPath = 1,
    BySize = 2,          // smallest first
    ByCreationTime = 3,  // earliest first
  };

  explicit krFileFinder(const krstring& folder);
  krFileFinder(const krstring& folder, const krstring& pattern);
  virtual ~krFileFinder();
  void AddPattern(const krstring& pattern) { patterns_.push_back(pattern); }

  // Adds the matching files to GetFiles and the sub-folders to GetFolders; true when there are files then.
  // In patterns * stands for any characters and ? for one; case is ignored, and *.* means everything. A file
  // that matches two patterns is listed twice. Links to folders are followed, but never in a circle.
  bool FindFiles(bool recursive, unsigned int mode = ByPath);
  // Adds the sub-folders, each followed by its own; true when there are any.
  bool FindFolders(bool recursive);

  // Equal files keep their order. An unknown mode raises.
  void SortFiles(unsigned int mode);

  // Full paths.
  std::vector<krstring>& GetFiles() { return files_; }
  std::vector<krstring>& GetFolders() { return folders_; }

  // Whether a name fits one of the patterns, name and extension each on its own and case counted: "*.*"
  // wants an extension, "data" wants none.
  virtual bool Matches(const krstring& name) const;
  // One * has a meaning: the first character, else the last one, else the first star.
  static bool MatchPattern(const krstring& text, const krstring& pattern);

 private:
  krstring folder_;
  std::vector<krstring> patterns_, files_, folders_;
};

}  // namespace misc
