/*
 * Saves contours to a Boost archive in memory and loads them again, together with a line class
 * whose serialize functions are defined here. Save and Load register that class before they touch
 * the contour, since elements are held by pointers to their base class and the archive has to know
 * which class is behind them. The tests cover shared and empty elements, the stored box, the depth
 * of nesting, the first layout and files cut short.
 */
#include "cadcam/binary/krboostgeometry.h"

#include <gtest/gtest.h>

#include <boost/archive/archive_exception.hpp>
#include <boost/serialization/base_object.hpp>

#include "cadcam/geometry/kr2dline.h"
#include "misc/krcadcamexception.h"

namespace cadcam {

using FloatContour = kr2dContour<float>;
using FloatLine = kr2dLine<float>;
using FloatBox = kr2dBoundingBox<float>;

// As a user of the archives adds a class of elements.
void serialize(misc::krBOBoostArchive& archive, FloatLine& line, unsigned int) {
  // base_object also tells Boost how the two classes are related, which it needs to handle a line
  // through a pointer to kr2dGeometry. The function that loads must keep the same order: base,
  // start, end.
  archive << boost::serialization::base_object<kr2dGeometry<float>>(line);
  SavePoint2d(archive, line.GetStartPoint());
  SavePoint2d(archive, line.GetEndPoint());
}
void serialize(misc::krBIBoostArchive& archive, FloatLine& line, unsigned int) {
  krTPoint2d<float> start, end;
  archive >> boost::serialization::base_object<kr2dGeometry<float>>(line);
  LoadPoint2d(archive, start);
  LoadPoint2d(archive, end);
  line = FloatLine(start, end);
}

namespace {

std::string Save(const FloatContour& contour, bool registerLines = true) {
  misc::krMemoryIOStream stream;
  misc::krBOBoostArchive archive(stream);
  if (registerLines) archive.register_type<FloatLine>();
  archive << contour;
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

FloatContour Load(const std::string& bytes, uint32_t version = misc::krBinaryVersion::Current) {
  misc::krMemoryIOStream stream;
  stream.Write(bytes.data(), bytes.size());
  stream.SetReadPosition(0);
  misc::krBIBoostArchive archive(stream, version);
  archive.register_type<FloatLine>();
  FloatContour contour;
  archive >> contour;
  // Reached only if loading did not raise; it makes sure that no bytes were left over.
  EXPECT_EQ(stream.GetReadPosition(), bytes.size());
  return contour;
}

TEST(krBoostGeometry, ContoursComeBackWithSharedElements) {
  const auto inner = misc::MakeAutoPointer<FloatContour>();
  inner->AddGeometry(misc::MakeAutoPointer<FloatLine>(krTPoint2d<float>(1, 2), krTPoint2d<float>(3, 4)));
  inner->SetStoredBox({{{1, 2}, {3, 4}}, false});
  FloatContour contour;
  // The same inner contour stands first and last, with an empty element between them.
  for (const FloatContour::Element& element :
       {FloatContour::Element(inner), FloatContour::Element(), FloatContour::Element(inner)})
    contour.AddGeometry(element);
  const std::string bytes = Save(contour);
  const FloatContour read = Load(bytes);
  const auto& elements = read.GetElements();
  ASSERT_EQ(elements.size(), 3);
  EXPECT_FALSE(elements[1]);
  EXPECT_EQ(elements[0].Get(), elements[2].Get());
  // The two elements of the loaded contour share one object. Separate copies would each have a
  // count of 1.
  EXPECT_EQ(elements[0].GetRefCount(), 2);
  // Nobody set the box of the outer contour, so it comes back dirty and empty, unlike the inner
  // one.
  EXPECT_TRUE(read.GetStoredBox().isDirty);
  EXPECT_EQ(read.GetStoredBox().box, FloatBox());

  const auto& readInner = dynamic_cast<const FloatContour&>(*elements[0]);
  EXPECT_FALSE(readInner.GetStoredBox().isDirty);
  EXPECT_EQ(readInner.GetStoredBox().box, FloatBox({1, 2}, {3, 4}));
  ASSERT_EQ(readInner.GetElements().size(), 1);
  EXPECT_EQ(readInner.GetElements()[0]->GetEndPoint(), krTPoint2d<float>(3, 4));
  EXPECT_EQ(Save(read), bytes);

  // Without the registration the line inside cannot be saved. The empty contour below is refused
  // for its version, 2, alone.
  EXPECT_THROW(Save(contour, false), boost::archive::archive_exception);
  EXPECT_THROW(Load(Save(FloatContour()), 2), krcadcamException);
}

TEST(krBoostGeometry, RefusesDeeplyNestedContours) {
  // Levels count the outermost contour too: nest(1) is one empty contour, and nest(200), the
  // deepest that may be loaded, wraps it 199 times.
  const auto nest = [](int levels) {
    FloatContour contour;
    for (int i = 1; i < levels; ++i) {
      FloatContour outer;
      outer.AddGeometry(misc::MakeAutoPointer<FloatContour>(contour));
      contour = outer;
    }
    return Save(contour);
  };
  EXPECT_EQ(Load(nest(200)).GetElements().size(), 1u);
  EXPECT_THROW(Load(nest(201)), misc::krException);
}

// The first files had five more bytes in front of the box.
TEST(krBoostGeometry, ReadsTheFirstFiles) {
  FloatContour contour;
  contour.SetStoredBox({{{1, 2}, {3, 4}}, false});
  std::string bytes = Save(contour);
  // In front tracking and version; at the end the box with the same in front, and the flag.
  ASSERT_EQ(bytes[1], 1);
  // Lowers the version of the contour class from 1 to 0, which selects the first layout.
  bytes[1] = 0;
  // The box and what surrounds it take 22 bytes: 5 for tracking and version, 16 for four floats
  // and 1 for the flag. The insertion therefore comes right in front of the box record.
  bytes.insert(bytes.size() - 22, "12345");
  EXPECT_EQ(Load(bytes).GetStoredBox().box, FloatBox({1, 2}, {3, 4}));
}

// Besides every cut, a list is tried whose size is far larger than the file. It must raise like
// the others and not try to make room for so many elements.
TEST(krBoostGeometry, ShortenedFilesRaise) {
  FloatContour contour;
  contour.SetStoredBox({{{1, 2}, {3, 4}}, false});
  const std::string bytes = Save(contour);
  for (size_t size = 0; size < bytes.size(); ++size)
    EXPECT_THROW(Load(bytes.substr(0, size)), krmiscException) << size;
  // The size of the list, behind the class records of contour, base and list, and no elements.
  EXPECT_THROW(Load(bytes.substr(0, 19) + std::string(8, '\x7f') + std::string(4, '\0')), krmiscException);
}

}  // namespace
}  // namespace cadcam
