/*
 * Checks that a parameter set survives a round trip through the binary format, that damaged or
 * foreign bytes are refused, and that the XML output can be parsed. Write turns a set into bytes
 * and Read turns them back, adding the values it couldn't restore to the caller's list. Several
 * tests change, cut or build the bytes by hand, so they depend on the layout: a key follows its
 * length, and content follows its size.
 */
#include "params/kr5axparamsbinary.h"

#include <gtest/gtest.h>
#include <tinyxml.h>

#include <limits>
#include <set>
#include <sstream>

#include "mathdef/tests/units.h"
#include "misc/krexception.h"
#include "params/kr5axparamsxmlserializer.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krlinkparams.h"
#include "params/tests/everyvalue.h"

namespace {

using measures::kInch;
using measures::kMetric;

std::string Write(const kr5axParams& params) {
  misc::krMemoryIOStream stream;
  krBO5axParams(stream) << params;
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

kr5axParams Read(std::string bytes, std::vector<misc::krBILostData>& lost) {
  misc::krMemoryIOStream stream;
  stream.Write(bytes.data(), bytes.size());
  stream.SetReadPosition(0);
  kr5axParams params(kMetric);
  krBI5axParams4(stream, lost) >> params;
  // A reader that leaves a tail behind fails here; when it throws, this check isn't reached.
  EXPECT_EQ(stream.GetReadPosition(), bytes.size());
  return params;
}

void Replace(std::string& bytes, const std::string& from, const std::string& to) {
  // Sizes of enclosing objects stand before their content, so a replacement of another length
  // would make them wrong.
  ASSERT_EQ(from.size(), to.size());
  ASSERT_NE(bytes.find(from), bytes.npos);
  bytes.replace(bytes.find(from), from.size(), to);
}

TEST(kr5axParamsBinary, ReadsBackEveryValue) {
  for (const auto units : {kMetric, kInch}) {
    std::vector<misc::krBILostData> lost;
    const kr5axParams params = everyvalue::MakeChanged(units);
    EXPECT_TRUE(Read(Write(params), lost) == params);
    EXPECT_TRUE(lost.empty());
  }
}

TEST(kr5axParamsBinary, StoresNestedObjectsInTheUnitsOfTheSet) {
  kr5axParams metric(kMetric), inch(kInch);
  inch.GetLinkParams().SetClearanceRadius(2);
  inch.GetCollControl().GetCollCtrlOperations().at(0).SetCheckSurfTolerance(3);
  // An inch object goes into a metric set: the radius of 2 has to come back as 2 * 25.4 = 50.8,
  // and the tolerance of 3 as 76.2.
  metric.GetLinkParams() = inch.GetLinkParams();
  auto& operations = metric.GetCollControl().GetCollCtrlOperations();
  operations.push_back(inch.GetCollControl().GetCollCtrlOperations()[0]);
  std::vector<misc::krBILostData> lost;
  const kr5axParams read = Read(Write(metric), lost);
  EXPECT_NEAR(read.GetLinkParams().GetClearanceRadius(), 50.8, 1e-12);
  EXPECT_EQ(read.GetLinkParams().GetUnits(), kMetric);
  EXPECT_NEAR(read.GetCollControl().GetCollCtrlOperations().back().GetCheckSurfTolerance(), 76.2, 1e-12);
}

TEST(kr5axParamsBinary, ReadsLongLists) {
  kr5axParams params(kMetric);
  // A 16-bit count would end at 65535.
  params.GetAdditionalStockRemainParams().resize(70000, kr5axParams::StockRemainParams(kMetric));
  std::vector<misc::krBILostData> lost;
  EXPECT_TRUE(Read(Write(params), lost) == params);
  EXPECT_TRUE(lost.empty());
}

// A file of 260 KB that would fill gigabytes.
TEST(kr5axParamsBinary, RefusesEndlessEmptyObjects) {
  const auto bytesOf = [](auto value) { return std::string(reinterpret_cast<char*>(&value), sizeof value); };
  // Builds an object with one value: a 32-bit 1, the key after its length in one byte, the kind,
  // then the content after its size in 64 bits.
  const auto objectWith = [&](const std::string& key, char kind, const std::string& content) {
    return bytesOf(uint32_t{1}) + static_cast<char>(key.size()) + key + kind +
           bytesOf(uint64_t{content.size()}) + content;
  };
  const uint64_t count = 65000;
  const std::string list = bytesOf(count) + std::string(count * sizeof(uint32_t), '\0');
  const std::string object = objectWith("CollControl", 'o', objectWith("CollCtrlOperations", 'l', list));
  // The start of a real file, so that the refusal comes from the list and not from the header.
  const std::string header = Write(kr5axParams(kMetric)).substr(0, 12);
  std::vector<misc::krBILostData> lost;
  EXPECT_THROW(Read(header + bytesOf(uint64_t{object.size()}) + object, lost), misc::krException);
}

TEST(kr5axParamsBinary, SkipsUnknownValuesAndTellsMissingOnes) {
  kr5axParams params(kMetric);
  params.SetCutTolerance(7);
  params.SetFeedRate(8);
  params.GetLinkParams().SetClearanceRadius(9);
  params.SetAxialOffset(std::numeric_limits<double>::quiet_NaN());
  std::string bytes = Write(params);
  // The octal length byte, 12, makes the whole key match and not the end of a longer one. Written
  // in hex, the escape would swallow the C that follows as another digit.
  Replace(bytes, "\014CutTolerance", "\014CutTolerancX");
  Replace(bytes, "\017ClearanceRadius", "\017ClearanceRadiuX");
  std::vector<misc::krBILostData> lost;
  const kr5axParams read = Read(bytes, lost);
  // Renamed values keep what a new metric set holds, 0.01 and 100, while FeedRate shows that the
  // reader went on. NaN isn't restored either: it comes back as 0 and is reported.
  EXPECT_EQ(read.GetCutTolerance(), 0.01);
  EXPECT_EQ(read.GetFeedRate(), 8);
  EXPECT_EQ(read.GetAxialOffset(), 0);
  EXPECT_EQ(read.GetLinkParams().GetClearanceRadius(), 100);
  std::set<misc::krstring> names;
  for (const misc::krBILostData& record : lost) names.insert(record.name);
  EXPECT_EQ(names,
            (std::set<misc::krstring>{L"CutTolerance", L"AxialOffset", L"LinkParams.ClearanceRadius"}));
}

TEST(kr5axParamsBinary, RefusesWhatItCantRead) {
  const std::string bytes = Write(kr5axParams(kMetric));
  std::vector<misc::krBILostData> lost;
  std::string other = bytes;
  other[4] = 2;
  EXPECT_THROW(Read(other, lost), misc::krException);
  EXPECT_THROW(Read("an older layout without marker", lost), misc::krException);
  // Tries each length up to 16, then steps that grow with the size. The full length is left out
  // because it is valid.
  for (size_t size = 0; size < bytes.size(); size += 1 + size / 16) {
    EXPECT_THROW(Read(bytes.substr(0, size), lost), misc::krException) << size;
  }
}

// Whatever stands in a file, it is read or refused, and no count makes the reader ask for endless memory.
TEST(kr5axParamsBinary, SurvivesDamagedFiles) {
  const std::string bytes = Write(everyvalue::MakeChanged(kMetric));
  uint32_t random = 1;
  for (int i = 0; i < 300; ++i) {
    std::string damaged = bytes;
    for (int j = 0; j < 3; ++j) {
      // The fixed seed and the 32-bit wraparound give the same damage on each run; the lowest bits
      // are shifted out as they repeat soon.
      random = random * 1664525 + 1013904223;
      // The first 20 bytes stay whole, 12 of header and 8 of the outer size, so the damage lands
      // in the values behind them.
      damaged[20 + (random >> 8) % (bytes.size() - 20)] = static_cast<char>(random >> 7);
    }
    std::vector<misc::krBILostData> lost;
    misc::krMemoryIOStream stream;
    stream.Write(damaged.data(), damaged.size());
    stream.SetReadPosition(0);
    kr5axParams params(kMetric);
    // Read isn't used, since it expects the input to be consumed to the end. An exception of
    // another type, such as std::bad_alloc, fails the test.
    try {
      krBI5axParams4(stream, lost) >> params;
    } catch (const misc::krException&) {
    }
  }
}

const TiXmlElement* FindChild(const TiXmlElement* parent, const std::string& name) {
  for (auto* child = parent->FirstChildElement(); child; child = child->NextSiblingElement()) {
    if (child->Attribute("Name") && child->Attribute("Name") == name) return child;
  }
  ADD_FAILURE() << name;
  // The parent instead of null lets chained calls go on after the failure is noted.
  return parent;
}

TEST(kr5axParamsXmlSerializer, WritesWhatAParserReads) {
  kr5axParams params(kInch);
  params.SetCutTolerance(0.1);
  params.SetStartPosition({1, -2.5, 1e-7});
  params.SetCurCutType(kr5axParams::cutType::CutAlongCurve);
  params.SetResearchProjectSettings(L"a=<b> & \"c\"\nd=\u00e4");
  std::wostringstream text;
  kr5axParamsXmlSerializer::Serialize(text, params);
  TiXmlDocument document;
  // Has to precede Parse, or the line break in the settings text would come back as a blank. The
  // switch is global to TinyXML.
  TiXmlBase::SetCondenseWhiteSpace(false);
  document.Parse(misc::ToNarrowString(text.str()).c_str(), nullptr, TIXML_ENCODING_UTF8);
  ASSERT_FALSE(document.Error()) << document.ErrorDesc();
  const TiXmlElement* root = document.RootElement();
  EXPECT_STREQ(root->Attribute("Units"), "inch");
  EXPECT_STREQ(FindChild(root, "CutTolerance")->GetText(), "0.1");
  EXPECT_STREQ(FindChild(root, "StartPosition")->GetText(), "1 -2.5 1e-07");
  EXPECT_STREQ(FindChild(root, "CurCutType")->GetText(), "1");
  EXPECT_STREQ(FindChild(root, "CurCutType")->Attribute("Text"), "Cut along curve");
  EXPECT_STREQ(FindChild(root, "ResearchProjectSettings")->GetText(), "a=<b> & \"c\"\nd=\xc3\xa4");
  const TiXmlElement* operations = FindChild(FindChild(root, "CollControl"), "CollCtrlOperations");
  EXPECT_STREQ(FindChild(operations->FirstChildElement("Object"), "Status")->GetText(), "false");
}

}  // namespace
