// Jobs in files and streams.
#include <cerrno>
#include <fstream>

#include "misc/files/krfileutils.h"
#include "misc/settings/krcachingsettings.h"
#include "misc/streams/krcompressedfilestream.h"
#include "misc/streams/krdataintegrityutils.h"
#include "platform/os/debugoutput.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"
#include "shapedepot/jobfile/jobfile.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"
#include "shapedepot/jobfile/krcachingbinfileutils.h"
#include "shapedepot/krshapedepotint.h"

using misc::krDataIntegrityUtils;
using misc::krstring;

namespace {

constexpr size_t kDigestSize = 32, kTrailerSize = kDigestSize + sizeof(uint32_t);

void AppendText(const krstring& path, const std::string& text) {
  std::ofstream file(os::ToNativePath(path.Wide()), std::ios_base::binary | std::ios_base::app);
  if (!file) throw misc::krException(0, L"Failed to open file");
  file << text;
  file.close();
  if (!file) throw misc::krException(0, L"Failed to write to file");
}

void WriteCheckSum(misc::krBinOutputStream& stream) {
  const std::string digest = krDataIntegrityUtils::GetMD5(stream.GetHandle(), stream.GetSize());
  const uint32_t tag = krDataIntegrityUtils::GetChecksumTag();
  stream.Write(digest.data(), digest.size());
  stream.Write(&tag, sizeof tag);
}

bool HasCheckSum(misc::krBinInputStream& stream) {
  if (stream.GetSize() < kTrailerSize) return false;
  uint32_t tag;
  std::memcpy(&tag, static_cast<const char*>(stream.GetHandle()) + stream.GetSize() - sizeof tag, sizeof tag);
  return tag == krDataIntegrityUtils::GetChecksumTag();
}

bool VerifyCheckSum(misc::krBinInputStream& stream) {
  if (!HasCheckSum(stream)) throw misc::krException(3700, L"Memory stream doesn't have a checksum attached");
  const auto* bytes = static_cast<const char*>(stream.GetHandle());
  const size_t size = stream.GetSize() - kTrailerSize;
  return krDataIntegrityUtils::GetMD5(bytes, size) == std::string_view(bytes + size, kDigestSize);
}

// Streams differ in what they do at their end: some deliver less than asked for, some raise.
void ReadToEnd(misc::krBinInputStream& stream, misc::krMemoryIOStream& memory) {
  std::vector<char> block(1 << 20);
  for (size_t wanted = block.size(); wanted > 0;) {
    size_t count = 0;
    try {
      count = stream.ReadCount(block.data(), wanted);
    } catch (const misc::krException&) {
    }
    memory.Write(block.data(), count);
    if (count == 0) wanted /= 2;
  }
  memory.SetReadPosition(0);
}

// Caches only save time: a job opens without them, too.
krCachingInfo RestoreCaches(const krstring& path, const krShapeDepotInt& job) {
  krCachingInfo restored;
  if (!job.withCachingInfo || !misc::krCachingSettings::IsEnabled()) return restored;
  try {
    krCachingBinFileUtils::LoadCachingFromBin(path, job.cachingInfoOut, restored);
  } catch (const misc::krException& failure) {
    os::WriteDebugOutputOnce(L"Caches aren't restored: " + failure.GetMessage().Wide() + L"\n");
  }
  return restored;
}

void OpenJob(const krstring& path, std::ifstream& file) {
  if (os::OpenInput(*file.rdbuf(), path.Wide())) return;
  const int error = errno;
  throw misc::krException(0,
                          L"The job file " + path + L" can't be opened: " + krstring(os::ErrorText(error)));
}

// The name of the file becomes the failure's last cause. Its type stays.
void AddFileName(const krstring& path, misc::krException& failure) {
  misc::krException causes(0, L"Job file: " + path);
  const auto& history = failure.GetHistory();
  for (auto cause = history.rbegin(); cause != history.rend(); ++cause)
    causes = misc::krException(cause->first, cause->second, &causes);
  failure = misc::krException(failure.GetErrorCode(), failure.GetMessage(), &causes);
}

// Reads a job beside the present one and puts it in its place when nothing can fail any more.
class JobLoader {
 public:
  explicit JobLoader(krShapeDepotInt& job) : job_(job), read_(job.params.GetUnits()) {
    static_cast<krShapeDepotValues&>(read_) = job;
    read_.isCachingInfoOpened = true;
    read_.cachingInfoIn.clear();
  }

  // With a toolpath also what follows the job.
  void Read(misc::krBinInputStream& stream, bool isVerified, bool withToolPath) {
    krBinInput input(stream, read_.lostData, isVerified);
    input.ReadShapeDepot(read_);
    if (!withToolPath) return;
    read_.calculatedVersionInfo = input.ReadCalculatedVersionInfo();
    if (read_.calculatedVersionInfo.IsEmpty()) read_.calculatedVersionInfo = read_.versionInfo;
    input.ReadToolPath(*read_.toolPath);
  }

  void ReadFile(const krstring& path, bool withToolPath) {
    std::ifstream file;
    OpenJob(path, file);
    try {
      const bool isVerified = krDataIntegrityUtils::VerifyChecksum(file);
      pack::krCompressedInputFileStream stream(file);
      Read(stream, isVerified, withToolPath);
    } catch (misc::krException& failure) {
      AddFileName(path, failure);
      throw;
    }
    read_.cachingInfoIn = RestoreCaches(path, read_);
  }

  const cadcam::krToolPath& GetToolPath() const { return *read_.toolPath; }

  void Finish(bool takeOverToolPath) {
    if (takeOverToolPath)
      *job_.toolPath = *read_.toolPath;
    else
      read_.calculatedVersionInfo = job_.calculatedVersionInfo;
    job_.TakeOver(read_);
  }

 private:
  krShapeDepotInt& job_;
  krShapeDepotInt read_;
};

}  // namespace

// Hosts keep references to the list of directions, as to the other values.
void krShapeDepotInt::TakeOver(krShapeDepotInt& read) {
  static_cast<krShapeDepotValues&>(*this) = std::move(static_cast<krShapeDepotValues&>(read));
  systemInfo = read.systemInfo;
  hardwareInfo = read.hardwareInfo;
  originalToolPath = read.originalToolPath;
  if (!originalTPOrthoList)
    originalTPOrthoList = read.originalTPOrthoList;
  else if (read.originalTPOrthoList)
    originalTPOrthoList->swap(*read.originalTPOrthoList);
  else
    originalTPOrthoList->clear();
  lostData.swap(read.lostData);
}

void krShapeDepot::Serialize(const krstring& path, std::string text, bool withCaching, bool) {
  impl_->withCachingInfo = withCaching;
  if (withCaching && impl_->isCachingInfoOpened)
    krCachingBinFileUtils::DropLostFiles(impl_->cachingInfoOut, impl_->cachingInfoIn);
  impl_->hardwareInfo = GetHardwareInfo();
  misc::krFileReplacement file(path);
  WriteShapeDepot(file.GetPath(), *impl_);
  if (!text.empty()) AppendText(file.GetPath(), text);
  if (withCaching) krCachingBinFileUtils::SaveCachingToBin(file.GetPath(), impl_->cachingInfoOut);
  krDataIntegrityUtils::AddChecksumToFile(file.GetPath());
  file.Commit();
}

void krShapeDepot::Serialize(misc::krBinOutputStream& stream, bool) {
  impl_->hardwareInfo = GetHardwareInfo();
  misc::krMemoryIOStream memory;
  const bool isMemory = stream.GetHandle();
  misc::krBinOutputStream& target = isMemory ? stream : memory;
  krBinOutput(target).WriteShapeDepot(*impl_);
  WriteCheckSum(target);
  if (!isMemory) stream.Write(memory.GetHandle(), memory.GetSize());
}

void krShapeDepot::Deserialize(const krstring& path) {
  JobLoader loader(*impl_);
  loader.ReadFile(path, false);
  loader.Finish(false);
}

void krShapeDepot::Deserialize(const krstring& path, cadcam::krToolPath& toolPath, bool takeOver) {
  JobLoader loader(*impl_);
  loader.ReadFile(path, true);
  toolPath = loader.GetToolPath();
  loader.Finish(takeOver);
}

void krShapeDepot::Deserialize(misc::krBinInputStream& stream, bool skipCheck,
                               misc::krAutoPointer<cadcam::krToolPath> toolPath) {
  JobLoader loader(*impl_);
  if (stream.GetHandle()) {
    loader.Read(stream, skipCheck || VerifyCheckSum(stream), toolPath.IsSet());
  } else {
    misc::krMemoryIOStream memory;
    ReadToEnd(stream, memory);
    loader.Read(memory, skipCheck || !HasCheckSum(memory) || VerifyCheckSum(memory), toolPath.IsSet());
  }
  if (toolPath) *toolPath = loader.GetToolPath();
  loader.Finish(false);
}

const std::vector<misc::krBILostData>& krShapeDepot::GetLostData() const {
  return impl_->lostData;
}
