// Questions about files and folders, and safe ways to create, replace and remove them.
#pragma once

#include <cstdint>

#include "misc/krstring.h"
#include "platform/os/krexport.h"

namespace misc {

// Paths have backslashes or slashes; results have backslashes. Unless said otherwise a failure is the
// result false.
class KR_EXPORT krFileUtils {
 public:
  krFileUtils() = delete;

  // True for anything but a folder.
  static bool FileExists(const krstring& path) { return GetFileSize64(path) >= 0; }
  static bool FolderExists(const krstring& path);
  // False for pipes and devices, too, which may never end.
  static bool IsOrdinaryFile(const krstring& path);
  // The path of the file itself, else of one whose folders and name differ from it only in the case of
  // letters. Empty without any. Pipes and devices aren't found: who asks has the name from a file.
  static krstring FindIgnoringCase(const krstring& path);
  // In bytes; -1 for a missing file and for a folder.
  static int64_t GetFileSize64(const krstring& path);
  // In seconds since 1970-01-01 UTC, 0 for a missing file. Where the file system keeps no creation time, the
  // time of the last change.
  static int64_t GetCreationTime(const krstring& path);
  // The file exists and may be opened for writing; it isn't changed.
  static bool IsFileWritable(const krstring& path);

  static bool IsAbsolutePath(const krstring& path);
  // The name is added as it is, with its slashes; an absolute one is returned unchanged.
  static krstring JoinPath(const krstring& folder, const krstring& name);

  // The user's own temporary folder, with a backslash at the end. Raises "Cannot get temp folder".
  static krstring GetTempFolder();
  // A path that is free now; nothing is created.
  static krstring GetUniqueTempFileName(const krstring& folder, const krstring& extension,
                                        const krstring& prefix);
  // Creates an empty file in the temporary folder that only the user may read, or raises.
  static krstring CreateUniqueTempFile(const krstring& extension = {});

  // Creates a folder for the user alone; its name begins with the prefix. Returns it with a backslash at the
  // end, or an empty text.
  static krstring CreateUniqueFolder(const krstring& folder, const krstring& prefix);
  // The text as the name of a file: "_" stands for what some system allows in none, such as separators.
  static krstring MakeFileName(const krstring& text);
  // The start of a name that leaves no room for a number and an extension: file systems take 255 bytes.
  static krstring Shorten(const krstring& name);

  // Creates what is missing of the path, except the first level of a relative one.
  static bool CreateFolders(const krstring& path);
  static bool DeleteFile(const krstring& path);
  // Removes the folder with all that is in it. Of a link only the link is removed.
  static bool DeleteFolder(const krstring& path);
  // The target is replaced in one step, so that it is whole at any time. It keeps its permissions; a new one
  // gets the usual ones. When false is returned the target is as it was.
  static bool MoveFile(const krstring& source, const krstring& target, bool failIfExists = false);
};

// Replaces a file only when the new one is complete: a full disk or an error never costs the old file.
//
//   krFileReplacement file(path);
//   krStdOutputStream stream(file.GetPath());
//   ...
//   stream.Close();
//   file.Commit();
class KR_EXPORT krFileReplacement {
 public:
  explicit krFileReplacement(const krstring& target);
  krFileReplacement(const krFileReplacement&) = delete;
  krFileReplacement& operator=(const krFileReplacement&) = delete;
  // Without Commit the new file is removed.
  ~krFileReplacement();

  // Where to write the new file: beside the target.
  const krstring& GetPath() const { return path_; }
  // Call it when the new file is closed. Raises when the target can't be replaced.
  void Commit();

 private:
  krstring target_, path_;
};

// The same where a stream writes all of it. Calls write(stream).
template <class Stream, class Write>
void ReplaceFile(const krstring& path, const Write& write) {
  krFileReplacement file(path);
  Stream stream(file.GetPath());
  write(stream);
  stream.Close();
  file.Commit();
}

}  // namespace misc
