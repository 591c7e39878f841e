/*
 * Saves what tilting work makes of a slice and gives it back when equal work comes again. Create
 * hashes the job once; each Run goes on from that hash with the settings and the untouched slice,
 * which gives a file name. Run then either unpacks that file, or does the work and packs its
 * outcome. Given files are indexed in the constructor and go before the cache folder. Report is
 * the one place that writes to the shared data, under the mutex.
 */
#include "toolpathstrategies/multiblade/tilting/krtiltcache.h"

#include <cstring>
#include <optional>

#include "cadcam/binary/krbotools.h"
#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/krcompatibilitychecker.h"
#include "misc/settings/krcachingsettings.h"
#include "misc/streams/krbasictypes.h"
#include "misc/streams/krstdstream.h"
#include "params/kr5axparams.h"
#include "params/kr5axparamsbinary.h"
#include "platform/os/buildid.h"
#include "platform/os/debugoutput.h"
#include "platform/os/files.h"
#include "toolpathstrategies/multiblade/cuts/krslicestream.h"

using misc::krSha1;
using misc::krstring;

namespace RotConfSpace {

namespace {

constexpr krCachedOperationInfo::Type kTiltSlice{11};
constexpr const wchar_t* kExtension = L"tiltslice";

// What became of a file, as it is reported.
enum FileAction : uint32_t { Written = 1, Used = 2, Unusable = 4, NotWritten = 5 };

// A file is one byte, the digest of the work, that of the result and the result itself. At the end stand a
// mark and the length of all before it.
constexpr char kMark[] = {'K', 'R', 'C', 'F'};
// With the 20 bytes of a SHA-1 digest the header takes 1 + 2 * 20 = 41 bytes and the trailer 4 + 8
// = 12, so no file below 53 bytes is accepted.
constexpr size_t kDigestSize = std::tuple_size_v<krSha1::Digest>;
constexpr size_t kHeaderSize = 1 + 2 * kDigestSize, kTrailerSize = sizeof kMark + sizeof(uint64_t);

std::string GetBytes(misc::krMemoryIOStream& stream) {
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

krSha1::Digest GetDigest(const std::string& bytes) {
  krSha1 sha1;
  sha1.Calc(bytes.data(), bytes.size());
  return sha1.GetDigest();
}

// The count goes in first, so that a mesh that moves from one group to the next changes the key. A
// null list and an empty one both count as 0.
void AddMeshes(const kr5axMeshes& meshes, krSha1& key) {
  const uint64_t count = meshes ? meshes->size() : 0;
  key.Calc(&count, sizeof count);
  for (uint64_t i = 0; i < count; ++i) {
    const cadcam::krTMesh<double>& mesh = *(*meshes)[i];
    const auto& points = mesh.GetPoints();
    const auto& triangles = mesh.GetTriangles();
    key.Calc(points.data(), points.size() * sizeof points[0]);
    key.Calc(triangles.data(), triangles.size() * sizeof triangles[0]);
  }
}

// Returns the running hash rather than its digest, because Run copies it and adds to it. As the
// build is part of it, another build looks for other file names.
krSha1 MakeJobKey(const kr5axParams& params, const C5AxisTool& tool, const kr5axGeoSet& geoSet) {
  krSha1 key;
  const int32_t buildNumber = misc::krCompatibilityChecker::GetBuildNumber();
  const std::string build = os::GetBuildId();
  key.Calc(&buildNumber, sizeof buildNumber);
  key.Calc(build.data(), build.size());

  // Parameters and tool are hashed in their written form. What their writers leave out can't tell
  // two jobs apart.
  misc::krMemoryIOStream job;
  krBO5axParams(job) << params;
  cadcam::krBOTools(job) << *tool.GetTool();
  key.Calc(job.GetHandle(), job.GetSize());

  // All that a wheel has stands here, used or not: a new member that is forgotten doesn't compile.
  const auto& [blades, hub, shroud, leadingEdges, splitterEdges, trailingEdges, clamps, clamps2, fillets] =
      geoSet.ImpellerGeos;
  // The order is part of the key: after a change here, files that exist already are no longer
  // found.
  for (const kr5axMeshes* meshes :
       {&blades, &hub, &shroud, &fillets, &clamps, &clamps2, &geoSet.StockDefinition})
    AddMeshes(*meshes, key);
  return key;
}

struct Result {
  bool value;
  std::shared_ptr<krSlice> slice;
};

std::string Pack(const krSha1::Digest& work, const Result& result) {
  misc::krMemoryIOStream stream;
  misc::krBOBasicTypes(stream).Write(result.value);
  WriteSlice(*result.slice, stream);
  const std::string content = GetBytes(stream);
  const krSha1::Digest digest = GetDigest(content);
  std::string file(1, '\1');
  file.append(work.begin(), work.end()).append(digest.begin(), digest.end()).append(content);
  // Taken before the trailer is added. For 100 bytes of content it is 41 + 100 = 141, and the file
  // has 153 bytes.
  const uint64_t length = file.size();
  return file.append(kMark, sizeof kMark).append(reinterpret_cast<const char*>(&length), sizeof length);
}

// Nothing for a file that isn't whole, or that another build filled in its own way.
std::optional<Result> Unpack(const std::string& file) {
  // Must come first, as the trailer's address and the lengths below are found by subtraction and
  // would wrap round for a shorter file.
  if (file.size() < kHeaderSize + kTrailerSize) return {};
  const char* trailer = file.data() + file.size() - kTrailerSize;
  uint64_t length;
  // Copied, since the number may lie at an address that isn't aligned for it.
  std::memcpy(&length, trailer + sizeof kMark, sizeof length);
  if (std::memcmp(trailer, kMark, sizeof kMark) != 0 || length != file.size() - kTrailerSize) return {};
  std::string content = file.substr(kHeaderSize, length - kHeaderSize);
  if (std::memcmp(GetDigest(content).data(), file.data() + 1 + kDigestSize, kDigestSize) != 0) return {};
  misc::krMemoryIOStream stream;
  stream.Attach(content.data(), content.size());
  try {
    const bool value = misc::krBIBasicTypes(stream).Read<bool>();
    Result result{value, ReadSlice(stream)};
    // Bytes left over mean that the content was laid out differently from what was read, even if
    // its digest is right.
    if (stream.GetReadPosition() == content.size()) return result;
  } catch (const misc::krException& failure) {
    os::WriteDebugOutput(L"Tilted slices can't be read: " + failure.GetMessage().Wide() + L"\n");
  }
  return {};
}

// Turns a failure into false, so that a calculation goes on without its files. The folder is
// looked at only after a failure, to give a clearer reason.
bool Write(const krstring& folder, const krstring& path, const std::string& bytes) {
  try {
    misc::ReplaceFile<misc::krStdOutputStream>(
        path, [&](auto& stream) { stream.Write(bytes.data(), bytes.size()); });
    return true;
  } catch (const misc::krException& failure) {
    const bool hasFolder = misc::krFileUtils::FolderExists(folder);
    const krstring reason = hasFolder ? failure.GetMessage() : L"there is no folder " + folder;
    os::WriteDebugOutputOnce(L"Tilted slices aren't cached: " + reason.Wide() + L"\n");
    return false;
  }
}

}  // namespace

misc::krAutoPointer<krTiltCache> krTiltCache::Create(const kr5axParams& params, const C5AxisTool& tool,
                                                     const kr5axGeoSet& geoSet, krCachingIOData& data) {
  // Given files aren't even looked for in this case, so a missing one raises no error.
  if (!misc::krCachingSettings::IsEnabled()) return {};
  misc::krCachingSettings::LimitSize(kExtension);
  return misc::krAutoPointer<krTiltCache>(new krTiltCache(MakeJobKey(params, tool, geoSet), data));
}

krTiltCache::krTiltCache(const krSha1& job, krCachingIOData& data)
    : job_(job),
      folder_(misc::krFileName::NormalizeFolder(misc::krCachingSettings::GetCachePath())),
      data_(data) {
  for (const krCachedOperationInfo& given : data.inputInfo) {
    if (given.GetType() != kTiltSlice) continue;
    const krstring& name = given.GetCacheFileName();
    const std::optional<std::string> file = os::ReadFile(name.Wide());
    if (!file)
      throw misc::krException(0, L"Cache file specified to be force-used: " + name + L" doesn't exist");
    if (file->size() < kHeaderSize) continue;
    Digest work;
    // The work's digest stands right behind the first byte. Nothing else is checked until Run
    // unpacks the file. Of two files for the same work the first one stays.
    std::memcpy(work.data(), file->data() + 1, work.size());
    givenFiles_.emplace(work, name);
  }
}

bool krTiltCache::Run(const krSha1& settings, krSlice& slice, const std::function<bool(krSlice&)>& work) {
  // Written out before the work, which changes the slice in place.
  misc::krMemoryIOStream before;
  WriteSlice(slice, before);
  krSha1 workKey = settings;
  workKey.Calc(before.GetHandle(), before.GetSize());
  krSha1 key = job_;
  key.Calc(workKey.GetDigest().data(), kDigestSize);
  // Given files are found by settings and slice alone, so one that another job or build has made
  // is taken too. Names in the cache folder also depend on the job.
  const auto given = givenFiles_.find(workKey.GetDigest());
  const krstring path =
      given != givenFiles_.end() ? given->second : folder_ + krstring(key.ToHexString()) + L"." + kExtension;

  const std::optional<std::string> file = os::ReadFile(path.Wide());
  if (file) {
    if (const std::optional<Result> result = Unpack(*file)) {
      // Has to be done before the move, which overwrites the caller's slice and its link with it.
      result->slice->SetHelicalCompleteSlice(slice.GetHelicalCompleteSlice());
      slice = std::move(*result->slice);
      Report(path, Action{Used});
      return result->value;
    }
  }
  // No lock is held here, so threads do their work side by side.
  const bool value = work(slice);
  // A file that exists but can't be used is left as it is, as it may be one that was given.
  if (file) {
    Report(path, Action{Unusable});
  } else {
    const bool isWritten =
        canWrite_ &&
        Write(folder_, path, Pack(workKey.GetDigest(), {value, std::make_shared<krSlice>(slice)}));
    if (!isWritten) canWrite_ = false;
    Report(path, Action{isWritten ? Written : NotWritten});
  }
  return value;
}

void krTiltCache::Report(const krstring& file, Action action) {
  const std::lock_guard lock(mutex_);
  krCachedOperationInfo info;
  info.SetType(kTiltSlice);
  // Size and push_back need the same lock, or two threads could get the same index. With two
  // entries there already, the next one is number 3.
  info.SetRunIndex(static_cast<int>(data_.outputInfo.size()) + 1);
  info.SetCacheFileName(file);
  info.SetCacheFileSize(static_cast<uint32_t>(std::max<int64_t>(0, misc::krFileUtils::GetFileSize64(file))));
  info.SetCacheFileAction(action);
  data_.outputInfo.push_back(info);
}

}  // namespace RotConfSpace
