#include "misc/settings/krcachingsettings.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <optional>
#include <vector>

#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/krexception.h"
#include "misc/settings/krwinregorcustomparamstorage.h"
#include "platform/os/debugoutput.h"
#include "platform/os/paths.h"

namespace misc {

namespace {

namespace fs = std::filesystem;

krstring GetProgramFolder() {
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
  const double size = std::ceil(0.05 * (static_cast<double>(space.available) / 1048576) - 1e-12);
  return size > 0 ? size : 0;
}

// The configuration, with the defaults in place of what was missing. A host's own storage gets a cache that
// is off and has no folder.
class Configuration : public krWinRegOrCustomParamStorage {
 public:
  Configuration() : krWinRegOrCustomParamStorage(L"KR", L"tpengine", L"Caching") {
    const bool isCustom = HasCustomParamStorage();
    if (!isCustom) PrepareDefaultFolder();
    RequireInt(L"Enabled", -1, isCustom ? 0 : 1);
    if (ReadString(L"Path", L"").IsEmpty()) WriteString(L"Path", defaultFolder_);
    if (ReadDouble(L"MaxSizeInMb", 0) == 0)
      WriteDouble(L"MaxSizeInMb", isCustom ? 0 : GetDefaultSize(defaultFolder_));
    RequireInt(L"CacheCleanerRunIntervalInSeconds", 0, 300);
    RequireInt(L"!InternalParam!_IgnoreExistingCache", -1, 0);
    RequireInt(L"!InternalParam!_DebugCache", -1, 0);
    RequireInt(L"!InternalParam!_UseCacheCleaner", -1, 1);
  }

  krstring GetFolder() { return ReadString(L"Path", defaultFolder_); }
  bool IsSet(const krstring& name) { return ReadInt(name, -1) == 1; }
  // In bytes; 0 for none.
  double GetSizeLimit() {
    return IsSet(L"!InternalParam!_UseCacheCleaner") ? 1048576 * ReadDouble(L"MaxSizeInMb", 0) : 0;
  }
  std::chrono::seconds GetCleaningInterval() {
    return std::chrono::seconds(ReadInt(L"CacheCleanerRunIntervalInSeconds", 300));
  }
  bool LacksFolder() {
    return !defaultFolder_.IsEmpty() && !hasDefaultFolder_ && GetFolder() == defaultFolder_;
  }

 private:
  void PrepareDefaultFolder() {
    defaultFolder_ = GetDefaultFolder();
    hasDefaultFolder_ =
        krFileUtils::FolderExists(defaultFolder_) || krFileUtils::CreateFolders(defaultFolder_);
  }

  void RequireInt(const krstring& name, int32_t unset, int32_t defaultValue) {
    if (ReadInt(name, unset) == unset) WriteInt(name, defaultValue);
  }

  krstring defaultFolder_;
  bool hasDefaultFolder_ = false;
};

// Calculations go on without a configuration, and without a cache.
template <class Question>
auto Ask(Question question) -> std::optional<std::invoke_result_t<Question, Configuration&>> {
  try {
    Configuration configuration;
    return question(configuration);
  } catch (const krParamStorageException& exception) {
    os::WriteDebugOutputOnce(L"krCachingSettings: " + exception.GetMessage().Wide() + L"\n");
    return std::nullopt;
  }
}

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
    if (fs::remove(file.path, error)) total -= file.size;
  }
}

}  // namespace

krstring krCachingSettings::GetCachePath() {
  const auto folder = Ask([](Configuration& configuration) { return configuration.GetFolder(); });
  return folder ? *folder : GetDefaultFolder();
}

bool krCachingSettings::IsEnabled() {
  return Ask([](Configuration& configuration) {
           return configuration.IsSet(L"Enabled") && !configuration.LacksFolder();
         })
      .value_or(false);
}

bool krCachingSettings::IsDebugCache() {
  return Ask([](Configuration& configuration) { return configuration.IsSet(L"!InternalParam!_DebugCache"); })
      .value_or(false);
}

void krCachingSettings::LimitSize(const krstring& extension) {
  using Clock = std::chrono::steady_clock;
  static std::atomic<Clock::time_point> lastTime{Clock::time_point::min()};
  Ask([&](Configuration& configuration) {
    const Clock::time_point now = Clock::now();
    Clock::time_point last = lastTime;
    const double limit = configuration.GetSizeLimit();
    const bool isDue = last == Clock::time_point::min() || now - last >= configuration.GetCleaningInterval();
    if (limit <= 0 || !isDue || !lastTime.compare_exchange_strong(last, now)) return false;
    DeleteOldFiles(os::ToNativePath(configuration.GetFolder().Wide()), "." + ToNarrowString(extension),
                   limit);
    return true;
  });
}

}  // namespace misc
