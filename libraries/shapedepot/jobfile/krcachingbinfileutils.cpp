#include "shapedepot/jobfile/krcachingbinfileutils.h"

#include <fstream>
#include <map>
#include <numeric>

#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/krexception.h"
#include "misc/settings/krcachingsettings.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"

using misc::krstring;

namespace {

constexpr uint64_t kChecksumSize = 32;

[[noreturn]] void Fail(const krstring& problem, const wchar_t* operation) {
  throw misc::krException(0, problem + L"Occured in krCachingBinFileUtils::" + operation);
}

// Copies size bytes; false in hasRead or hasWritten tells which side has failed.
void Copy(std::istream& input, std::ostream& output, uint64_t size, bool& hasRead, bool& hasWritten) {
  std::vector<char> block(std::min<uint64_t>(size, 1 << 20));
  hasRead = hasWritten = true;
  while (size > 0 && hasRead && hasWritten) {
    const uint64_t count = std::min<uint64_t>(size, block.size());
    hasRead = static_cast<bool>(input.read(block.data(), static_cast<std::streamsize>(count)));
    if (hasRead)
      hasWritten = static_cast<bool>(output.write(block.data(), static_cast<std::streamsize>(count)));
    size -= count;
  }
  if (hasRead && hasWritten) hasWritten = static_cast<bool>(output.flush());
}

krstring GetCacheFolder() {
  return misc::krFileName::NormalizeFolder(misc::krCachingSettings::GetCachePath());
}

// The records of a job that was opened come from its file, which must not get at other files of the user.
bool IsInFolder(const krstring& folder, const krstring& name) {
  const std::wstring path = misc::krFileName::NormalizePart(name).Wide();
  return !folder.IsEmpty() && path.starts_with(folder.Wide()) && path.find(L"\\..\\") == path.npos;
}

// An empty result has none, nor has one that couldn't be written.
bool HasFile(const krCachedOperationInfo& record) {
  return record.GetCacheFileSize() > 0;
}

bool HasRecordedSize(const krCachedOperationInfo& record) {
  return misc::krFileUtils::GetFileSize64(record.GetCacheFileName()) == record.GetCacheFileSize();
}

void SaveCacheFileToBin(std::ostream& output, const krstring& folder, const krCachedOperationInfo& record) {
  constexpr const wchar_t* kOperation = L"SaveCacheFileToBin";
  const krstring& name = record.GetCacheFileName();
  if (!HasRecordedSize(record))
    Fail(L"File size for cache file: " + name + L"doesn't match the value from cached operation info.\n",
         kOperation);
  std::ifstream input;
  if (!IsInFolder(folder, name) || !os::OpenInput(*input.rdbuf(), name.Wide()))
    Fail(L"Error opening cache file: " + name + L"\n", kOperation);
  bool hasRead, hasWritten;
  Copy(input, output, record.GetCacheFileSize(), hasRead, hasWritten);
  if (!hasRead) Fail(L"Error reading from cache file: " + name + L"\n", kOperation);
  if (!hasWritten) Fail(L"Error writting cache info to .bin file \n", kOperation);
}

krCachedOperationInfo LoadCacheFileFromBin(const krstring& binFile, std::istream& input, uint64_t offset,
                                           const krCachedOperationInfo& record) {
  constexpr const wchar_t* kOperation = L"LoadCacheFileFromBin";
  krCachedOperationInfo restored = record;
  restored.SetCacheFileName(krCachingBinFileUtils::GetCacheFileName(binFile, record));
  const krstring& name = restored.GetCacheFileName();
  std::ofstream output(os::ToNativePath(name.Wide()), std::ios_base::binary);
  input.seekg(static_cast<std::streamoff>(offset));
  bool hasRead, hasWritten;
  Copy(input, output, record.GetCacheFileSize(), hasRead, hasWritten);
  if (!hasRead || !hasWritten) misc::krFileUtils::DeleteFile(name);
  if (!hasRead) Fail(L"Error reading cache info from .bin file \n", kOperation);
  if (!hasWritten) Fail(L"Error writting cache info to cache file:" + name + L"\n", kOperation);
  return restored;
}

}  // namespace

void krCachingBinFileUtils::SaveCachingToBin(const krstring& binFile, const Records& records) {
  if (records.empty()) return;
  std::ofstream output(os::ToNativePath(binFile.Wide()), std::ios_base::binary | std::ios_base::app);
  if (!output)
    Fail(L"Error opening bin file for saving caching info : " + binFile + L"\n", L"SaveCachingToBin");
  const krstring folder = GetCacheFolder();
  for (const krCachedOperationInfo& record : records)
    if (HasFile(record)) SaveCacheFileToBin(output, folder, record);
}

void krCachingBinFileUtils::LoadCachingFromBin(const krstring& binFile, const Records& records,
                                               Records& restored) {
  restored.clear();
  if (records.empty()) return;
  std::ifstream input;
  if (!os::OpenInput(*input.rdbuf(), binFile.Wide()))
    Fail(L"Error opening bin file for loading caching info : " + binFile + L"\n", L"LoadCachingFromBin");
  const uint64_t total =
      std::accumulate(records.begin(), records.end(), kChecksumSize,
                      [](uint64_t sum, const auto& record) { return sum + record.GetCacheFileSize(); });
  const auto fileSize = static_cast<uint64_t>(misc::krFileUtils::GetFileSize64(binFile));
  if (total > fileSize) Fail(L"Error reading cache info from .bin file \n", L"LoadCachingFromBin");
  uint64_t offset = fileSize - kChecksumSize;
  for (auto record = records.rbegin(); record != records.rend(); ++record) {
    offset -= record->GetCacheFileSize();
    if (HasFile(*record)) restored.push_back(LoadCacheFileFromBin(binFile, input, offset, *record));
  }
}

void krCachingBinFileUtils::DropLostFiles(Records& records, const Records& restored) {
  const krstring folder = GetCacheFolder();
  std::map<int, krstring> copies;
  for (const krCachedOperationInfo& copy : restored) copies[copy.GetRunIndex()] = copy.GetCacheFileName();
  const auto isLost = [&](const krCachedOperationInfo& record) {
    return HasFile(record) && !(IsInFolder(folder, record.GetCacheFileName()) && HasRecordedSize(record));
  };
  for (krCachedOperationInfo& record : records)
    if (isLost(record)) record.SetCacheFileName(copies[record.GetRunIndex()]);
  std::erase_if(records, isLost);
}

krstring krCachingBinFileUtils::GetCacheFileName(const krstring& binFile,
                                                 const krCachedOperationInfo& record) {
  misc::krFileName name(binFile);
  name.SetFolder(misc::krCachingSettings::GetCachePath());
  name.AppendToName(L"_cache_runidx_" + misc::ToString(record.GetRunIndex()));
  name.SetExtension(misc::krFileName(record.GetCacheFileName()).GetExtension());
  return name.GetFullName();
}
