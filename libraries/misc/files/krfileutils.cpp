/*
 * Answers questions about files and replaces them through system calls, converting each path to
 * native form on the way in and back on the way out. A replacement runs through several layers:
 * krFileReplacement creates an empty file beside the target, the caller fills it, and Commit hands
 * it to MoveFile. That tries a plain rename first and falls back to copying only when source and
 * target are on different file systems. Failures travel through errno between the helpers, so no
 * other system call may come between a failure and its check.
 */
#include "misc/files/krfileutils.h"

#include <fcntl.h>
#include <omp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "misc/files/krfilename.h"
#include "misc/krexception.h"
#include "platform/os/environment.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"

namespace misc {
namespace {

namespace fs = std::filesystem;

std::string Native(const krstring& path) {
  return os::ToNativePath(path.Wide());
}

bool GetStatus(const std::string& path, struct stat& status) {
  return stat(path.c_str(), &status) == 0;
}

// A folder in /tmp that belongs to the user alone: files are read back from it.
std::string PrivateTempFolder() {
  const std::string path = P_tmpdir "/kr-" + std::to_string(geteuid());
  // The result is ignored, since the folder usually exists already; the checks below decide. lstat
  // doesn't follow links, so a link in this place isn't taken for a folder.
  mkdir(path.c_str(), 0700);
  struct stat status;
  const bool isOurs = lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
                      status.st_uid == geteuid() && (status.st_mode & 0022) == 0;
  return isOurs ? path : std::string();
}

// Asking umask() would change it for a moment in all threads.
mode_t GetCreationMask() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    // The value is octal and follows the six characters of the label: "0022" gives 18, the same as
    // 0022 in the code.
    if (line.starts_with("Umask:")) return static_cast<mode_t>(std::strtoul(line.c_str() + 6, nullptr, 8));
  }
  return 0022;
}

krstring ToLowerCase(const fs::path& name) {
  krstring text = name.native();
  text.ToLower();
  return text;
}

// The entry with its folder; empty when the folder has none of that name.
fs::path FindEntryIgnoringCase(const fs::path& folder, const fs::path& name) {
  std::error_code error;
  // An exact match wins over others and saves reading the folder.
  if (fs::exists(folder / name, error)) return folder / name;
  const krstring wanted = ToLowerCase(name);
  fs::path found;
  for (fs::directory_iterator i(folder.empty() ? "." : folder, error), end; !error && i != end;
       i.increment(error)) {
    const fs::path entry = i->path().filename();
    // The first of several, so that it doesn't depend on the file system.
    if (ToLowerCase(entry) == wanted && (found.empty() || entry < found)) found = entry;
  }
  return found.empty() ? found : folder / found;
}

bool Rename(const std::string& from, const std::string& to, bool failIfExists) {
  if (!failIfExists) return rename(from.c_str(), to.c_str()) == 0;
  // The check for an existing target and the rename are one step here, so no file that appears in
  // between can be overwritten.
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  // Some file systems lack the flag; a hard link never replaces anything either.
  if (errno != EINVAL || link(from.c_str(), to.c_str()) != 0) return false;
  // For a moment the file has both names. If the old one can't be removed, the new one is taken
  // back, so that the file isn't left under two names.
  if (unlink(from.c_str()) == 0) return true;
  unlink(to.c_str());
  return false;
}

std::string GetUniqueNameBeside(const std::string& path) {
  const krstring folder = krFileName(os::FromNativePath(path)).GetFolder();
  return Native(krFileUtils::GetUniqueTempFileName(folder, L"tmp", L".kr"));
}

// Across file systems: a copy beside the target first, so that the target is still replaced in one step. Just
// before that the source is renamed: where this fails, it couldn't be deleted afterwards.
bool CopyAndRename(const std::string& from, const std::string& to, mode_t mode, bool failIfExists) {
  const std::string copy = GetUniqueNameBeside(to), aside = GetUniqueNameBeside(from);
  std::error_code error;
  // The order matters: the target is touched only after the copy is complete, has its permissions
  // and the source has proved to be movable. If a step fails, the source gets its name back and
  // the copy is removed.
  const bool canMove = fs::copy_file(from, copy, error) && chmod(copy.c_str(), mode) == 0 &&
                       rename(from.c_str(), aside.c_str()) == 0;
  if (canMove && Rename(copy, to, failIfExists)) return unlink(aside.c_str()) == 0;
  if (canMove) rename(aside.c_str(), from.c_str());
  unlink(copy.c_str());
  return false;
}

// The file that a path names in the end, when links lead to it.
std::string FollowLinks(const std::string& path) {
  std::error_code error;
  if (!fs::is_symlink(path, error)) return path;
  // canonical needs an existing target, so a link that leads nowhere yields its own path.
  const fs::path target = fs::canonical(path, error);
  return error ? path : target.string();
}

// Creates an empty file that only the user may read. False leaves the reason in errno.
bool CreateUniqueFile(const krstring& folder, const krstring& extension, const krstring& prefix,
                      krstring& path) {
  int file;
  do {
    path = krFileUtils::GetUniqueTempFileName(folder, extension, prefix);
    // O_EXCL makes the system refuse a name that was taken since it was chosen; the loop then
    // picks another. Any other error ends it, with errno kept for the caller.
    file = open(Native(path).c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
  } while (file < 0 && errno == EEXIST);
  if (file < 0) return false;
  close(file);
  return true;
}

}  // namespace

bool krFileUtils::FolderExists(const krstring& path) {
  struct stat status;
  return GetStatus(Native(path), status) && S_ISDIR(status.st_mode);
}

int64_t krFileUtils::GetFileSize64(const krstring& path) {
  struct stat status;
  // An existing pipe or device has a size of 0 or more, so FileExists is true for it.
  return GetStatus(Native(path), status) && !S_ISDIR(status.st_mode) ? status.st_size : -1;
}

int64_t krFileUtils::GetCreationTime(const krstring& path) {
  struct statx status;
  if (statx(AT_FDCWD, Native(path).c_str(), 0, STATX_BTIME | STATX_MTIME, &status) != 0) return 0;
  // The mask tells which times the file system really delivered.
  return status.stx_mask & STATX_BTIME ? status.stx_btime.tv_sec : status.stx_mtime.tv_sec;
}

bool krFileUtils::IsFileWritable(const krstring& path) {
  return FileExists(path) && faccessat(AT_FDCWD, Native(path).c_str(), W_OK, AT_EACCESS) == 0;
}

bool krFileUtils::IsOrdinaryFile(const krstring& path) {
  struct stat status;
  return GetStatus(Native(path), status) && S_ISREG(status.st_mode);
}

krstring krFileUtils::FindIgnoringCase(const krstring& path) {
  if (IsOrdinaryFile(path)) return path;
  fs::path found;
  // Each part is looked up in the folder found so far. "/Data/a.nc" goes through "/", then perhaps
  // "/data", then "/data/A.nc"; a relative path starts in the current folder.
  for (const fs::path& part : fs::path(Native(path))) {
    found = FindEntryIgnoringCase(found, part);
    if (found.empty()) return {};
  }
  const krstring result = os::FromNativePath(found.native());
  return IsOrdinaryFile(result) ? result : krstring();
}

bool krFileUtils::IsAbsolutePath(const krstring& path) {
  return path.Wide().starts_with(L'\\') || path.Wide().starts_with(L'/');
}

krstring krFileUtils::JoinPath(const krstring& folder, const krstring& name) {
  if (name.IsEmpty()) return folder;
  return IsAbsolutePath(name) ? name : krFileName::NormalizeFolder(folder) + name;
}

krstring krFileUtils::GetTempFolder() {
  const std::string chosen = os::GetEnvironmentVariable("TMPDIR").value_or("");
  const std::string path = chosen.empty() ? PrivateTempFolder() : chosen;
  if (path.empty()) throw krException(0, L"Cannot get temp folder");
  return krFileName::NormalizeFolder(os::FromNativePath(path));
}

krstring krFileUtils::GetUniqueTempFileName(const krstring& folder, const krstring& extension,
                                            const krstring& prefix) {
  using namespace std::chrono;
  constexpr sys_days kEpoch = 1400y / January / 1;
  const auto now = (floor<milliseconds>(system_clock::now()) - kEpoch).count();
  // Time, process and thread keep simultaneous callers apart. Should the name be taken all the
  // same, a number is added before the extension: first 0, then 1.
  const krstring base = krFileName::NormalizeFolder(folder) + prefix + ToString(now) + L"_" +
                        ToString(getpid()) + L"_" + ToString(gettid()) + L"_" +
                        ToString(omp_get_thread_num());
  const krstring dot = extension.IsEmpty() || extension.Wide().starts_with(L'.') ? L"" : L".";
  krstring path = base + dot + extension;
  for (unsigned int i = 0; FileExists(path) || FolderExists(path); ++i) {
    path = base + ToString(i) + dot + extension;
  }
  return path;
}

krstring krFileUtils::CreateUniqueTempFile(const krstring& extension) {
  krstring path;
  if (!CreateUniqueFile(GetTempFolder(), extension, {}, path))
    throw krException(0, L"Cannot create temp file " + path + L": " + krstring(os::ErrorText(errno)));
  return path;
}

krstring krFileUtils::CreateUniqueFolder(const krstring& folder, const krstring& prefix) {
  // mkdtemp writes the letters it chose over the six X in the buffer, so path holds the real name
  // afterwards.
  std::string path = Native(JoinPath(folder, prefix + L"XXXXXX"));
  return mkdtemp(path.data()) ? os::FromNativePath(path + "/") : krstring();
}

krstring krFileUtils::MakeFileName(const krstring& text) {
  std::wstring name = text.Wide();
  std::replace_if(
      name.begin(), name.end(),
      [](wchar_t c) {
        return c < L' ' || std::wstring_view(L"\\/:*?\"<>|").find(c) != std::wstring_view::npos;
      },
      L'_');
  return name;
}

krstring krFileUtils::Shorten(const krstring& name) {
  // A character takes at most four bytes in UTF-8, so 60 characters fit into 240 bytes whatever
  // they are. A name of exactly 240 bytes stays whole.
  constexpr size_t kMostBytes = 240;
  return Native(name).size() > kMostBytes ? krstring(name.Wide().substr(0, kMostBytes / 4)) : name;
}

bool krFileUtils::CreateFolders(const krstring& path) {
  const std::string native = Native(path);
  // An absolute path has its first slash at 0 and passes. For "jobs/a/b" the folder "jobs" must
  // exist already; for "jobs" alone it is the whole path.
  const size_t firstLevel = native.find('/');
  if (firstLevel != 0 && !FolderExists(os::FromNativePath(native.substr(0, firstLevel)))) return false;
  std::error_code error;
  fs::create_directories(native, error);
  // Asked anew, because create_directories also returns false when the folder was there before.
  return FolderExists(path);
}

bool krFileUtils::DeleteFile(const krstring& path) {
  return unlink(Native(path).c_str()) == 0;
}

bool krFileUtils::DeleteFolder(const krstring& path) {
  if (!FolderExists(path)) return false;
  // With a slash at the end a link would stand for its target.
  std::string native = Native(path);
  // "/" becomes empty here and is refused below.
  native.erase(native.find_last_not_of('/') + 1);
  std::error_code error;
  return !native.empty() && fs::remove_all(native, error) > 0 && !error;
}

bool krFileUtils::MoveFile(const krstring& source, const krstring& target, bool failIfExists) {
  // The target's links are followed, so that the file behind a link is replaced and the link
  // stays.
  const std::string from = Native(source), to = FollowLinks(Native(target));
  struct stat old, replaced;
  if (!GetStatus(from, old) || S_ISDIR(old.st_mode)) return false;
  const bool exists = GetStatus(to, replaced);
  // A rename needs write permission only for the folder, so a write-protected target has to be
  // refused here.
  if (exists && (failIfExists || !S_ISREG(replaced.st_mode) || !IsFileWritable(target))) return false;

  // With a mask of 022 a new target gets 0644. The mode is set before the rename, so that the file
  // never appears under its final name with other permissions.
  const mode_t mode = exists ? replaced.st_mode & 0777 : 0666 & ~GetCreationMask();
  chmod(from.c_str(), mode);
  if (Rename(from, to, failIfExists)) return true;
  const bool moved = errno == EXDEV && CopyAndRename(from, to, mode, failIfExists);
  // The source stays where it was, so it gets its old permissions back.
  if (!moved) chmod(from.c_str(), old.st_mode & 0777);
  return moved;
}

namespace {

// Devices and pipes can't be replaced, nor can a file whose folder takes no new ones.
bool CanReplace(const krstring& target) {
  struct stat status;
  if (!GetStatus(Native(target), status)) return true;
  const krstring folder = krFileName(target).GetFolder();
  return S_ISREG(status.st_mode) &&
         faccessat(AT_FDCWD, folder.IsEmpty() ? "." : Native(folder).c_str(), W_OK, AT_EACCESS) == 0;
}

}  // namespace

// While path_ equals target_ there is no separate file: the writer goes straight to the target,
// and Commit and the destructor do nothing. That holds for devices, pipes and folders that take no
// new files.
krFileReplacement::krFileReplacement(const krstring& target)
    : target_(os::FromNativePath(FollowLinks(Native(target)))), path_(target_) {
  if (!CanReplace(target_)) return;
  const bool isCreated = CreateUniqueFile(krFileName(target_).GetFolder(), L"tmp", L".kr", path_);
  // Its writer will fail to open the file and say so: of a new one by the name that the user knows.
  if (!isCreated && !krFileUtils::FileExists(target_)) path_ = target_;
}

krFileReplacement::~krFileReplacement() {
  if (path_ != target_) krFileUtils::DeleteFile(path_);
}

void krFileReplacement::Commit() {
  if (path_ == target_) return;
  if (!krFileUtils::MoveFile(path_, target_))
    throw krException(0, L"File: " + target_ + L" couldn't be replaced.");
  // Marks the work as done: the destructor has nothing to delete, and a second Commit returns at
  // once.
  path_ = target_;
}

}  // namespace misc
