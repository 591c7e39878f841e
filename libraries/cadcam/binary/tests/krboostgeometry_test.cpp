#include "cadcam/binary/krboostgeometry.h"

#include <gtest/gtest.h>

#include <boost/archive/archive_exception.hpp>
#include <boost/serialization/base_object.hpp>

#include "cadcam/geometry/kr2dline.h"
#include "misc/krcadcamexception.h"

namespace cadcam {

using Contour = kr2dContour<float>;
using Line = kr2dLine<float>;
using Box = kr2dBoundingBox<float>;

// As a user of the archives adds a class of elements.
void serialize(misc::krBOBoostArchive& archive, Line& line, unsigned int) {
  archive << boost::serialization::base_object<kr2dGeometry<float>>(line);
  SavePoint2d(archive, line.GetStartPoint());
  SavePoint2d(archive, line.GetEndPoint());
}
void serialize(misc::krBIBoostArchive& archive, Line& line, unsigned int) {
  krTPoint2d<float> start, end;
  archive >> boost::serialization::base_object<kr2dGeometry<float>>(line);
  LoadPoint2d(archive, start);
  LoadPoint2d(archive, end);
  line = Line(start, end);
}

namespace {

std::string Save(const Contour& contour, bool registerLines = true) {
  misc::krMemoryIOStream stream;
  misc::krBOBoostArchive archive(stream);
  if (registerLines) archive.register_type<Line>();
  archive << contour;
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

Contour Load(const std::string& bytes, uint32_t version = misc::krBinaryVersion::Current) {
  misc::krMemoryIOStream stream;
  stream.Write(bytes.data(), bytes.size());
  stream.SetReadPosition(0);
  misc::krBIBoostArchive archive(stream, version);
  archive.register_type<Line>();
  Contour contour;
  archive >> contour;
  EXPECT_EQ(stream.GetReadPosition(), bytes.size());
  return contour;
}

TEST(krBoostGeometry, ContoursComeBackWithSharedElements) {
  const auto inner = misc::MakeAutoPointer<Contour>();
  inner->AddGeometry(misc::MakeAutoPointer<Line>(krTPoint2d<float>(1, 2), krTPoint2d<float>(3, 4)));
  inner->SetStoredBox({{{1, 2}, {3, 4}}, false});
  Contour contour;
  for (const Contour::Element& element :
       {Contour::Element(inner), Contour::Element(), Contour::Element(inner)})
    contour.AddGeometry(element);
  const std::string bytes = Save(contour);
  const Contour read = Load(bytes);
  const auto& elements = read.GetElements();
  ASSERT_EQ(elements.size(), 3);
  EXPECT_FALSE(elements[1]);
  EXPECT_EQ(elements[0].Get(), elements[2].Get());
  EXPECT_EQ(elements[0].GetRefCount(), 2);
  EXPECT_TRUE(read.GetStoredBox().isDirty);
  EXPECT_EQ(read.GetStoredBox().box, Box());

  const auto& readInner = dynamic_cast<const Contour&>(*elements[0]);
  EXPECT_FALSE(readInner.GetStoredBox().isDirty);
  EXPECT_EQ(readInner.GetStoredBox().box, Box({1, 2}, {3, 4}));
  ASSERT_EQ(readInner.GetElements().size(), 1);
  EXPECT_EQ(readInner.GetElements()[0]->GetEndPoint(), krTPoint2d<float>(3, 4));
  EXPECT_EQ(Save(read), bytes);

  EXPECT_THROW(Save(contour, false), boost::archive::archive_exception);
  EXPECT_THROW(Load(Save(Contour()), 2), krcadcamException);
}

TEST(krBoostGeometry, RefusesDeeplyNestedContours) {
  const auto nest = [](int levels) {
    Contour contour;
    for (int i = 1; i < levels; ++i) {
      Contour outer;
      outer.AddGeometry(misc::MakeAutoPointer<Contour>(contour));
      contour = outer;
    }
    return Save(contour);
  };
  EXPECT_EQ(Load(nest(200)).GetElements().size(), 1u);
  EXPECT_THROW(Load(nest(201)), misc::krException);
}

// The first files had five more bytes in front of the box.
TEST(krBoostGeometry, ReadsTheFirstFiles) {
  Contour contour;
  contour.SetStoredBox({{{1, 2}, {3, 4}}, false});
  std::string bytes = Save(contour);
  // In front tracking and version; at the end the box with the same in front, and the flag.
  ASSERT_EQ(bytes[1], 1);
  bytes[1] = 0;
  bytes.insert(bytes.size() - 22, "12345");
  EXPECT_EQ(Load(bytes).GetStoredBox().box, Box({1, 2}, {3, 4}));
}

TEST(krBoostGeometry, ShortenedFilesRaise) {
  Contour contour;
  contour.SetStoredBox({{{1, 2}, {3, 4}}, false});
  const std::string bytes = Save(contour);
  for (size_t size = 0; size < bytes.size(); ++size)
    EXPECT_THROW(Load(bytes.substr(0, size)), krmiscException) << size;
  // The size of the list, behind the class records of contour, base and list, and no elements.
  EXPECT_THROW(Load(bytes.substr(0, 19) + std::string(8, '\x7f') + std::string(4, '\0')), krmiscException);
}

}  // namespace
}  // namespace cadcam
