/*
 * Works out the cache settings and keeps the cache folder within its size. Each public method
 * builds a new Configuration, which combines stored values with defaults and may create the
 * default folder. LimitSize passes the folder and limit on to DeleteOldFiles; the time of the last
 * cleaning is the only state kept here between calls, and threads share it.
 */
#include "misc/settings/krcachingsettings.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <vector>

#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/krexception.h"
#include "misc/settings/krlibrarysettings.h"
#include "platform/os/paths.h"

namespace misc {

namespace {

namespace fs = std::filesystem;

krstring GetProgramFolder() {
  // If the link can't be read, the path is empty and the result comes from "/" alone.
  std::error_code ignored;
  const fs::path program = fs::read_symlink("/proc/self/exe", ignored);
  return os::FromNativePath(program.parent_path().native() + "/");
}

krstring GetBaseFolder() {
  try {
    return krFileUtils::GetTempFolder();
  } catch (const krException&) {
    return GetProgramFolder();
  }
}

krstring GetDefaultFolder() {
  return krFileName::NormalizeFolder(GetBaseFolder() + L"caching");
}

// 5 % of the free space in MB, rounded up; 0 for a folder that isn't there.
double GetDefaultSize(const krstring& folder) {
  std::error_code error;
  const fs::space_info space = fs::space(os::ToNativePath(folder.Wide()), error);
  if (error) return 0;
  // 1010 MB free give 50.5 and so 51. The small deduction keeps a product just above a whole
  // number from being rounded up to the next.
  const double size = std::ceil(0.05 * (static_cast<double>(space.available) / 1048576) - 1e-12);
  return size > 0 ? size : 0;
}

// The configuration, with the defaults in place of what is missing. A host's own storage gets a cache that
// is off and has no folder.
struct Configuration {
  Configuration() {
    const bool isCustom = HasCustomParamStorage();
    const krstring defaultFolder = isCustom ? krstring() : GetDefaultFolder();
    // Custom storage skips the disk entirely; otherwise the folder is created when it isn't there.
    const bool hasDefaultFolder =
        isCustom || krFileUtils::FolderExists(defaultFolder) || krFileUtils::CreateFolders(defaultFolder);
    krLibrarySettings settings(L"tpengine", L"Caching");
    const auto isSet = [&](const krstring& name, int32_t defaultValue) {
      // Numbers other than 1 count as off.
      return settings.GetOrStore(name, -1, defaultValue) == 1;
    };
    isEnabled = isSet(L"Enabled", isCustom ? 0 : 1);
    folder = settings.GetOrStore<krstring>(L"Path", L"", defaultFolder);
    sizeInMb = settings.GetOrStore(L"MaxSizeInMb", 0.0, isCustom ? 0 : GetDefaultSize(defaultFolder));
    cleaningInterval = std::chrono::seconds(settings.GetOrStore(L"CacheCleanerRunIntervalInSeconds", 0, 300));
    isSet(L"!InternalParam!_IgnoreExistingCache", 0);
    isDebugCache = isSet(L"!InternalParam!_DebugCache", 0);
    // Size 0 makes LimitSize return early, so this has to follow the reading of the size.
    if (!isSet(L"!InternalParam!_UseCacheCleaner", 1)) sizeInMb = 0;
    // Comes last to overrule the stored switch. A missing default folder matters only while it is
    // the one in use.
    if (!settings.AreReadable() || (!hasDefaultFolder && folder == defaultFolder)) isEnabled = false;
  }

  bool isEnabled, isDebugCache;
  krstring folder;
  double sizeInMb;  // 0 for any
  std::chrono::seconds cleaningInterval;
};

// Looks at the folder itself, not at subfolders. The extension includes the dot. With files of 60,
// 30 and 40 bytes from old to new and a limit of 100, only the first goes, which leaves 70.
void DeleteOldFiles(const fs::path& folder, const std::string& extension, double sizeLimit) {
  struct File {
    fs::file_time_type time;
    fs::path path;
    double size;
  };
  std::vector<File> files;
  double total = 0;
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder, error)) {
    if (entry.path().extension() != extension || !entry.is_regular_file(error)) continue;
    const File file{entry.last_write_time(error), entry.path(), static_cast<double>(entry.file_size(error))};
    if (error) continue;
    files.push_back(file);
    total += file.size;
  }
  std::ranges::sort(files, {}, &File::time);
  for (const File& file : files) {
    if (total <= sizeLimit) break;
    // A file that can't be removed still counts, so newer ones go in its place.
    if (fs::remove(file.path, error)) total -= file.size;
  }
}

}  // namespace

krstring krCachingSettings::GetCachePath() {
  return Configuration().folder;
}

bool krCachingSettings::IsEnabled() {
  return Configuration().isEnabled;
}

bool krCachingSettings::IsDebugCache() {
  return Configuration().isDebugCache;
}

void krCachingSettings::LimitSize(const krstring& extension) {
  using Clock = std::chrono::steady_clock;
  static std::atomic<Clock::time_point> lastTime{Clock::time_point::min()};
  const Configuration configuration;
  const Clock::time_point now = Clock::now();
  Clock::time_point last = lastTime;
  // The smallest time point means that no cleaning has run yet. It is tested first because
  // subtracting it from now would overflow.
  const bool isDue = last == Clock::time_point::min() || now - last >= configuration.cleaningInterval;
  // Of several threads that find a cleaning due, the one that exchanges the time does it and the
  // others return. The size is tested before, so a call without a limit doesn't use up the
  // interval.
  if (configuration.sizeInMb <= 0 || !isDue || !lastTime.compare_exchange_strong(last, now)) return;
  DeleteOldFiles(os::ToNativePath(configuration.folder.Wide()), "." + ToNarrowString(extension),
                 1048576 * configuration.sizeInMb);
}

}  // namespace misc
