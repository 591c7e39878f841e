/*
 * Collects the paths of files whose names fit wildcard patterns, from one folder or its whole
 * tree. FindFiles lists the start folder, lets a second finder gather the sub-folders, lists those
 * too if recursive, and sorts at the end. Results are appended, so a second call adds to those of
 * the first. Names are simply added to the folder text, which therefore has to be empty or end
 * with a backslash.
 */
#include "misc/files/krfilefinder.h"

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <functional>

#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/krexception.h"
#include "platform/os/paths.h"

namespace misc {
namespace {

namespace fs = std::filesystem;

struct Entry {
  krstring path;
  std::wstring name;
  bool isFolder;
};

// By name, so that the result doesn't depend on the file system. What can't be read has no entries.
std::vector<Entry> ListFolder(const krstring& folder) {
  std::vector<Entry> entries;
  std::error_code error;
  const std::string native = os::ToNativePath(folder.Wide());
  for (fs::directory_iterator i(native.empty() ? "." : native, error), end; !error && i != end;
       i.increment(error)) {
    std::error_code unknown;
    const std::wstring name = os::FromNativePath(i->path().filename().string());
    // A link to a folder counts as a folder, as is_directory follows links; a link without a
    // target counts as a file.
    entries.push_back({folder + name, name, i->is_directory(unknown)});
  }
  std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.name < b.name; });
  return entries;
}

// Links are resolved, so that two ways to the same folder compare equal. The result is empty on
// failure.
fs::path Locate(const krstring& folder) {
  std::error_code error;
  const std::string native = os::ToNativePath(folder.Wide());
  return fs::canonical(native.empty() ? "." : native, error);
}

// Visits every sub-folder, each before its own. A link that leads back to a folder on the way is left out.
void VisitFolders(const krstring& folder, bool recursive, std::vector<fs::path>& way,
                  const std::function<void(const krstring&)>& visit) {
  way.push_back(Locate(folder));
  for (const Entry& entry : ListFolder(folder)) {
    // The way holds only the folders from the start down to this one. A link in a/b that leads to
    // a is skipped, but one that leads to a/c is followed, so the files of a/c can be listed
    // twice.
    if (!entry.isFolder || std::find(way.begin(), way.end(), Locate(entry.path)) != way.end()) continue;
    visit(entry.path);
    if (recursive) VisitFolders(krFileName::NormalizeFolder(entry.path), true, way, visit);
  }
  way.pop_back();
}

// * stands for any characters, ? for one; both texts are in the same case.
bool FitsWildcards(std::wstring_view text, std::wstring_view pattern) {
  // Only the last star is remembered: on a mismatch it takes one more character and the comparison
  // resumes behind it. With "aab" and "*ab" the star first takes nothing and "b" fails against the
  // second "a"; then it takes one "a" and the rest fits.
  size_t t = 0, p = 0, star = std::wstring_view::npos, behindStar = 0;
  while (t < text.size()) {
    if (p < pattern.size() && pattern[p] == L'*') {
      star = p++;
      behindStar = t;
    } else if (p < pattern.size() && (pattern[p] == L'?' || pattern[p] == text[t])) {
      ++p, ++t;
    } else if (star != std::wstring_view::npos) {
      p = star + 1;
      t = ++behindStar;
    } else {
      return false;
    }
  }
  // The text is used up, so only stars may be left of the pattern.
  return pattern.find_first_not_of(L'*', p) == std::wstring_view::npos;
}

void AddMatches(const krstring& folder, const std::vector<krstring>& patterns, std::vector<krstring>& files) {
  const std::vector<Entry> entries = ListFolder(folder);
  for (krstring pattern : patterns) {
    pattern.ToLower();
    for (const Entry& entry : entries) {
      krstring name = entry.name;
      name.ToLower();
      // As a wildcard pattern *.* would miss the names without a dot.
      if (!entry.isFolder && (pattern == L"*.*" || FitsWildcards(name.Wide(), pattern.Wide())))
        files.push_back(entry.path);
    }
  }
}

int64_t GetSortKey(const krstring& path, unsigned int mode) {
  if (mode == krFileFinder::ByCreationTime) return krFileUtils::GetCreationTime(path);
  // A link without a target is listed as a file but has no size, so sorting by size raises for it.
  const int64_t size = krFileUtils::GetFileSize64(path);
  if (size < 0) throw krException(0, L"krFileFinder::SortFiles -> Cannot read the size of " + path);
  return size;
}

void RequireSortMode(unsigned int mode) {
  if (mode < krFileFinder::ByPath || mode > krFileFinder::ByCreationTime)
    throw krException(0, L"krFileFinder::SortFiles -> Unknown sort mode");
}

}  // namespace

krFileFinder::krFileFinder(const krstring& folder) : folder_(krFileName::NormalizeFolder(folder)) {}
krFileFinder::krFileFinder(const krstring& folder, const krstring& pattern) : krFileFinder(folder) {
  AddPattern(pattern);
}
krFileFinder::~krFileFinder() = default;

bool krFileFinder::FindFiles(bool recursive, unsigned int mode) {
  // Checked before anything is listed, so that an unknown mode leaves the lists as they were.
  RequireSortMode(mode);
  if (patterns_.empty()) AddPattern(L"*");
  AddMatches(folder_, patterns_, files_);

  // A finder of its own, because folders_ may hold the results of earlier calls, which would be
  // searched again.
  krFileFinder subfolders(folder_);
  subfolders.FindFolders(recursive);
  if (recursive) {
    for (const krstring& folder : subfolders.folders_) {
      AddMatches(krFileName::NormalizeFolder(folder), patterns_, files_);
    }
  }
  SortFiles(mode);

  folders_.insert(folders_.end(), subfolders.folders_.begin(), subfolders.folders_.end());
  std::stable_sort(folders_.begin(), folders_.end());
  return !files_.empty();
}

bool krFileFinder::FindFolders(bool recursive) {
  std::vector<fs::path> way;
  VisitFolders(folder_, recursive, way, [&](const krstring& folder) { folders_.push_back(folder); });
  return !folders_.empty();
}

void krFileFinder::SortFiles(unsigned int mode) {
  RequireSortMode(mode);
  if (mode == ByPath) {
    std::stable_sort(files_.begin(), files_.end());
    return;
  }
  // The system is asked once a file.
  std::vector<std::pair<int64_t, krstring>> keyed;
  for (const krstring& path : files_) keyed.emplace_back(GetSortKey(path, mode), path);
  std::stable_sort(keyed.begin(), keyed.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
  std::transform(keyed.begin(), keyed.end(), files_.begin(), [](const auto& entry) { return entry.second; });
}

bool krFileFinder::MatchPattern(const krstring& text, const krstring& pattern) {
  const std::wstring& wide = pattern.Wide();
  // "a*b" splits at its star into "a" and "b". "a*b*" splits at the last one, so the text must
  // begin with a literal "a*b"; "*a*" splits at the first, so it must end with a literal "a*".
  const size_t star = !wide.starts_with(L'*') && wide.ends_with(L'*') ? wide.size() - 1 : wide.find(L'*');
  if (star == std::wstring::npos) return text == pattern;
  return text.Wide().starts_with(wide.substr(0, star)) && text.Wide().ends_with(wide.substr(star + 1));
}

bool krFileFinder::Matches(const krstring& name) const {
  const krFileName file(name);
  return std::any_of(patterns_.begin(), patterns_.end(), [&](const krstring& text) {
    const krFileName pattern(text);
    if (pattern.GetName() == L"*" && pattern.GetExtension().IsEmpty()) return true;
    const bool fitsExtension = pattern.GetExtension() == L"*"
                                   ? !file.GetExtension().IsEmpty()
                                   : MatchPattern(file.GetExtension(), pattern.GetExtension());
    return fitsExtension && MatchPattern(file.GetName(), pattern.GetName());
  });
}

}  // namespace misc
