// Cache files inside a job file: their bytes stand one behind the other, right before the checksum. Failures
// raise misc::krException with code 0. Records of size 0 have no file.
#pragma once

#include <vector>

#include "engine/job/krcachinginfo.h"

struct krCachingBinFileUtils {
  using Records = std::vector<krCachedOperationInfo>;

  // Appends the cache files to a job file that has no checksum yet. One that lies outside the cache folder,
  // or whose size isn't that of its record, raises.
  static void SaveCachingToBin(const misc::krstring& binFile, const Records& records);
  // Copies the cache files of a whole job file into the cache folder. The result are their records, the last
  // one first, with the names of the copies.
  static void LoadCachingFromBin(const misc::krstring& binFile, const Records& records, Records& restored);
  // For jobs that were opened, perhaps on another machine: a record whose cache file is gone takes the
  // restored copy. Where that is gone, too, the record goes.
  static void DropLostFiles(Records& records, const Records& restored);
  // The name of such a copy, made from that of the job file and the run index.
  static misc::krstring GetCacheFileName(const misc::krstring& binFile, const krCachedOperationInfo& record);
};
