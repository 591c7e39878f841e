/*
 * Runs a cache of tilted slices against files in a test folder and checks that equal work is done
 * once, that changed input is worked on anew, and that unusable files are neither served nor
 * overwritten. Tilt builds a fresh slice and a fresh cache on each call, so a result passes
 * between calls through the files and the job's caching data. The tests compare the slice's
 * written bytes, how often the work ran, and the last entry of data.outputInfo: 1 follows a first
 * run, 2 a file that was used, 4 a file left alone, 5 a failed write.
 */
#include "toolpathstrategies/multiblade/tilting/krtiltcache.h"

#include <fstream>

#include "cadcam/tools/krmills.h"
#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "misc/krexception.h"
#include "misc/settings/krwinregparamstorage.h"
#include "misc/streams/krbinstream.h"
#include "misc/tests/settingsfixture.h"
#include "params/kr5axparams.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"
#include "toolpathstrategies/multiblade/cuts/krslicestream.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;

constexpr auto kMetric = measures::krUnitsFactory::Metric;

std::shared_ptr<krSlice> MakeSlice() {
  auto slice = std::make_shared<krSlice>();
  slice->SetType(krSliceType::RightToLeading);
  slice->SetUntrimmedTRange(1, 2);
  const auto cut = std::make_shared<krCut>(true, false);
  for (int i = 0; i < 5; ++i) {
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({1.0 * i, 0.1 * i * i, 3});
    position->SetBladePosition(0.5 * i);
    // Positions 0, 2 and 4 get a reference point and the others none, so both kinds go through the
    // writer and the reader.
    if (i % 2 == 0) position->referencePoint = krToolPosition::Point(i, 2, 1);
    cut->push_back(position);
  }
  cut->SetHeights();
  slice->push_back(cut);
  // The clone is taken before a position goes to the reservoir, so it keeps all five in line. The
  // first cut is shared with the slice, so the later change reaches it.
  slice->push_back(cut->Clone());
  cut->MovePositionToReservoir(std::next(cut->begin()));
  return slice;
}

std::string GetBytes(const krSlice& slice) {
  misc::krMemoryIOStream stream;
  WriteSlice(slice, stream);
  // The length is given explicitly, since the bytes may contain zeros that would otherwise end the
  // string.
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

// Reading them would need more stack than threads have.
TEST(SliceStream, RefusesDeeplyNestedPositions) {
  const auto slice = MakeSlice();
  std::shared_ptr<krToolPosition> outer = slice->front()->front();
  for (int i = 0; i < 200; ++i) {
    const auto inner = std::make_shared<krToolPosition>();
    // Each pass hangs a new position in the reservoir of the one before, which gives a chain 200
    // deep. Writing it must still work; reading has to throw.
    outer->SetReservoir(std::make_shared<krToolPosition::Reservoir>(1, inner));
    outer = inner;
  }
  misc::krMemoryIOStream stream;
  WriteSlice(*slice, stream);
  stream.SetReadPosition(0);
  EXPECT_THROW(ReadSlice(stream), misc::krException);
}

struct TiltCache : misc::Settings {
  TiltCache() {
    misc::krWinRegParamStorage storage(L"KR", L"tpengine", L"Caching");
    storage.WriteInt(L"Enabled", 1);
    storage.WriteString(L"Path", os::FromNativePath(folder.native()));
    geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>();
    geoSet.ImpellerGeos.BladeSurfaces->push_back(test::Wheel::MakeHub());
  }

  // What the slice is afterwards. The work is done in one cut, and takes the other one out.
  std::string Tilt(double setting = 1) {
    const auto cache = krTiltCache::Create(params, C5AxisTool(tool), geoSet, data);
    misc::krSha1 settings;
    // The setting goes into the hash, so Tilt(1) and Tilt(2) count as different work on the same
    // slice.
    settings.Calc(&setting, sizeof setting);
    const auto slice = MakeSlice();
    const bool result = cache->Run(settings, *slice, [&](krSlice& tilted) {
      ++workCount;
      tilted.front()->front()->SetToolDir({0, setting, 0});
      tilted.pop_back();
      tilted.SetIncomplete(true);
      return false;
    });
    // The work returns false, and a run served from a file has to report the same without calling
    // it.
    EXPECT_FALSE(result);
    return GetBytes(*slice);
  }
  krCachedOperationInfo::CacheFileAction GetLastAction() const {
    return data.outputInfo.back().GetCacheFileAction();
  }
  std::filesystem::path GetFile() const {
    return os::ToNativePath(data.outputInfo.back().GetCacheFileName().Wide());
  }

  kr5axParams params{kMetric};
  misc::krAutoPointer<cadcam::krTool> tool = misc::MakeAutoPointer<cadcam::krSpherMill>();
  kr5axGeoSet geoSet;
  krCachingInfo given;
  // Built from given, which must therefore be declared first. GivenFilesMustBeUsed fills given
  // only later and expects the cache to see it.
  krCachingIOData data{given};
  int workCount = 0;
};

TEST_F(TiltCache, EqualWorkIsDoneOnce) {
  const std::string tilted = Tilt();
  EXPECT_EQ(static_cast<int>(GetLastAction()), 1);
  EXPECT_NE(tilted, GetBytes(*MakeSlice()));
  EXPECT_EQ(Tilt(), tilted);
  EXPECT_EQ(static_cast<int>(GetLastAction()), 2);
  EXPECT_EQ(workCount, 1);
  EXPECT_EQ(GetFile().extension(), ".tiltslice");
  // As many characters as the 20 bytes of a SHA-1 digest have in hex.
  EXPECT_EQ(GetFile().stem().native().size(), 40);

  // The changes add up, and each must cost exactly one more run. In the last one the extra run is
  // Tilt(2) itself; the Tilt() after it finds its earlier file again.
  const std::function<void()> changes[] = {
      [&] { params.SetCutTolerance(0.02); },
      [&] { tool = misc::MakeAutoPointer<cadcam::krEndMill>(); },
      [&] { geoSet.ImpellerGeos.HubSurfaces = geoSet.ImpellerGeos.BladeSurfaces; },
      [&] { geoSet.ImpellerGeos.Check2Surfaces = geoSet.ImpellerGeos.BladeSurfaces; },
      [&] { Tilt(2); },
  };
  for (const auto& change : changes) {
    const int before = workCount;
    change();
    Tilt();
    EXPECT_EQ(workCount, before + 1) << &change - changes;
  }
}

TEST_F(TiltCache, DamagedFilesAreLeftAlone) {
  const std::string tilted = Tilt();
  const std::filesystem::path file = GetFile();
  const auto size = static_cast<std::streamoff>(std::filesystem::file_size(file));
  // By the layout in the next test these are a byte of the content, the first byte of the trailer
  // and the last byte of the length stored there.
  for (const std::streamoff place : {std::streamoff{60}, size - 12, size - 1}) {
    std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
    const int byte = stream.seekg(place).get();
    // Flushed, so that the cache reads the changed byte although this stream stays open.
    stream.seekp(place).put(static_cast<char>(byte ^ 1)).flush();
    workCount = 0;
    EXPECT_EQ(Tilt(), tilted);
    EXPECT_EQ(workCount, 1) << place;
    EXPECT_EQ(static_cast<int>(GetLastAction()), 4);
    EXPECT_EQ(stream.seekg(place).get(), byte ^ 1);
    // Puts the old byte back, so that the next round damages one place only.
    stream.seekp(place).put(static_cast<char>(byte));
  }
  for (const auto length : {size - 1, std::streamoff{5}, std::streamoff{0}}) {
    std::filesystem::resize_file(file, static_cast<uintmax_t>(length));
    EXPECT_EQ(Tilt(), tilted);
    EXPECT_EQ(static_cast<int>(GetLastAction()), 4);
  }
}

// Whole files of another build, whose slices have fewer or more values.
TEST_F(TiltCache, ForeignSlicesAreLeftAlone) {
  const std::string tilted = Tilt();
  const std::filesystem::path file = GetFile();
  // The digest takes 20 bytes, 21 to 40, and the content follows it. The trailer is a mark of 4
  // bytes and a length of 8.
  constexpr size_t kDigestAt = 21, kContentAt = 41, kTrailerSize = 12;
  const std::string whole = *os::ReadFile(file.wstring());
  for (const int change : {-1, 1}) {
    std::string foreign = whole.substr(0, whole.size() - kTrailerSize);
    // For -1 the cast wraps round and the sum is one less; for 1 a zero byte is appended. Digest
    // and length are then made to match, so only reading the slice can tell that the file does not
    // fit.
    foreign.resize(foreign.size() + static_cast<size_t>(change));
    misc::krSha1 sha1;
    sha1.Calc(foreign.data() + kContentAt, foreign.size() - kContentAt);
    const misc::krSha1::Digest digest = sha1.GetDigest();
    std::copy(digest.begin(), digest.end(), foreign.begin() + kDigestAt);
    const uint64_t length = foreign.size();
    foreign.append("KRCF").append(reinterpret_cast<const char*>(&length), sizeof length);
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // Tilt reads it.
    std::ofstream(file, std::ios::binary) << foreign;
    EXPECT_EQ(Tilt(), tilted);
    EXPECT_EQ(static_cast<int>(GetLastAction()), 4) << change;
  }
}

TEST_F(TiltCache, TellsThatFilesCannotBeWritten) {
  const std::string tilted = Tilt();
  misc::krWinRegParamStorage(L"KR", L"tpengine", L"Caching")
      .WriteString(L"Path", os::FromNativePath((folder / "missing").native()));
  EXPECT_EQ(Tilt(), tilted);
  ASSERT_EQ(data.outputInfo.size(), 2);
  EXPECT_EQ(static_cast<int>(GetLastAction()), 5);
  EXPECT_EQ(workCount, 2);
}

// Whatever the rest of the job is then.
TEST_F(TiltCache, GivenFilesMustBeUsed) {
  const std::string tilted = Tilt();
  const std::filesystem::path file = folder / "given by the job";
  std::filesystem::rename(GetFile(), file);
  given = data.outputInfo;
  given.back().SetCacheFileName(os::FromNativePath(file.native()));
  // Would call for new work if the file were looked up by its inputs. A given file is used
  // regardless, and once it is gone the run throws instead of working anew.
  params.SetCutTolerance(0.02);
  EXPECT_EQ(Tilt(), tilted);
  EXPECT_EQ(workCount, 1);
  EXPECT_EQ(GetFile(), file);
  std::filesystem::remove(file);
  EXPECT_THROW(Tilt(), misc::krException);
}

// The layers above may have left stock beside the same cuts, or have cleared it.
TEST_F(TiltCache, ServesNoLayerThatHasOtherMeshes) {
  const auto tilt = [&](bool hasStock, bool isStored) {
    test::WheelSetup setup;
    if (hasStock) {
      const auto stock = test::Wheel::MakeRevolved(test::Wheel::GetTip);
      const std::vector<test::Point>& points = stock->GetPoints();
      setup.params.layerMeshes.Calc(points.data(), points.size() * sizeof points[0]);
      setup.AddMeshes(6, {stock}, false);
    }
    const krImpellerLayer layer = setup.MakeLayer(3);
    krSlice& slice = *layer.GetBlades().front()->front();
    // The geometry handed over is empty, so the cache can learn of the stock only through
    // setup.params, where layerMeshes holds a hash of its points.
    const auto cache = krTiltCache::Create(params, C5AxisTool(setup.tool), {}, data);
    krNewTilterInterface(setup.params, {}, isStored ? cache : nullptr).TiltLink(slice);
    return GetBytes(slice);
  };
  // Done without a cache, as the reference. The run without stock then leaves a file that must not
  // be served to the runs with stock; the second of those has to use the file of the first.
  const std::string withStock = tilt(true, false);
  EXPECT_NE(tilt(false, true), withStock);
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(tilt(true, true) == withStock);
  ASSERT_FALSE(data.outputInfo.empty());
  EXPECT_EQ(static_cast<int>(GetLastAction()), 2);  // it was used
}

}  // namespace
