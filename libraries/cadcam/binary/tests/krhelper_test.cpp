/*
 * Tests the binary records of plane geometry and triangle meshes, mostly by writing to memory,
 * reading back and comparing. BytesOf collects what a writer produces, Reader plays such bytes
 * back, and CodeOf turns a raised krException into its code, so tests can damage bytes between the
 * two. The host types supply Bezier curves through a derived reader and writer. A sequence of
 * meshes needs one writer and one reader throughout, because a repeated mesh is stored as a short
 * reference to an earlier one.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <functional>

#include "cadcam/binary/krbihelper.h"
#include "cadcam/binary/krbohelper.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using namespace cadcam;
using misc::MakeAutoPointer;
using Geometry = misc::krAutoPointer<kr2dGeometry<double>>;
using Mesh = misc::krAutoPointer<krTMesh<double>>;

// Gives 0xFFFFFFFF if nothing is raised, since 0 is a code that tests expect. The text is set only
// when a krException arrives; other exceptions pass through.
unsigned int CodeOf(const std::function<void()>& action, std::wstring* text = nullptr) {
  try {
    action();
  } catch (const misc::krException& exception) {
    if (text) *text = exception.GetMessage().Wide();
    return exception.GetErrorCode();
  }
  return 0xFFFFFFFF;
}

std::string BytesOf(const std::function<void(krBOHelper&)>& write, bool compact = false) {
  misc::krMemoryIOStream stream;
  krBOHelper writer(stream, compact);
  write(writer);
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

// A reader over bytes of its own.
struct Reader {
  explicit Reader(std::string text, const krBinaryFormat& format = {})
      : bytes(std::move(text)), helper(stream, format) {
    stream.Write(bytes.data(), bytes.size());
    stream.SetReadPosition(0);
  }
  std::string bytes;
  // Must stand before helper, as members are initialised in the order of their declaration and
  // helper is built on this stream.
  misc::krMemoryIOStream stream;
  krBIHelper helper;
};

kr2dContour<double> MakeContour() {
  kr2dContour<double> inner, contour;
  inner.AddGeometry(Geometry(new kr2dLine<double>({1, 2}, {3, 4})));
  // A quarter turn of radius 4 about (3, 0), from (3, 4) counterclockwise to (-1, 0). Reversing it
  // swaps the ends and makes it clockwise, so the record has to keep the direction too.
  auto reversed = MakeAutoPointer<kr2dArc<double>>(krTPoint2d<double>(3, 0), krTPoint2d<double>(3, 4),
                                                   krTPoint2d<double>(-1, 0), false);
  reversed->Reverse();
  contour.AddGeometry(reversed);
  contour.AddGeometry(MakeAutoPointer<kr2dContour<double>>(inner));
  contour.AddGeometry(
      MakeAutoPointer<kr2dPolyLine<double>>(std::vector<krTPoint2d<double>>{{5, 6}, {7, 8}, {9, 1}}));
  contour.AddGeometry(MakeAutoPointer<kr2dPoint<double>>(2.5, 3.5));
  return contour;
}

TEST(krBinaryGeometry, RoundTripKeepsBytesAndValues) {
  const kr2dContour<double> contour = MakeContour();
  const std::string bytes = BytesOf([&](krBOHelper& out) { out << contour; });
  Reader reader(bytes);
  kr2dContour<double> read;
  reader.helper >> read;
  ASSERT_EQ(read.GetElements().size(), 4);
  const auto& arc = dynamic_cast<const kr2dArc<double>&>(*read.GetElements()[0]);
  EXPECT_EQ(arc.GetStartPoint(), krTPoint2d<double>(-1, 0));
  EXPECT_EQ(arc.GetEndPoint(), krTPoint2d<double>(3, 4));
  EXPECT_TRUE(arc.IsClockwise());
  // Writing the copy again also covers the fields that have no check of their own above, such as
  // those of the polyline.
  EXPECT_EQ(BytesOf([&](krBOHelper& out) { out << read; }), bytes);
  // 44 bytes for a line, 88 for an arc.
  EXPECT_EQ(BytesOf([](krBOHelper& out) { out << kr2dLine<double>({1, 2}, {3, 4}); }).size(), 44);
  EXPECT_EQ(BytesOf([&](krBOHelper& out) { out << *contour.GetElements()[0]; }).size(), 88);
  // Curves keep their full width in compact files.
  EXPECT_EQ(BytesOf([&](krBOHelper& out) { out << contour; }, true), bytes);
}

TEST(krBinaryGeometry, DamagedRecordsRaise) {
  const std::string bytes = BytesOf([](krBOHelper& out) { out << MakeContour(); });
  // Every proper prefix is tried, from no bytes at all to one byte short, and each must raise
  // instead of giving a partial contour.
  for (size_t size = 0; size < bytes.size(); ++size) {
    EXPECT_THROW(
        {
          Reader reader(bytes.substr(0, size));
          Geometry geometry;
          reader.helper >> geometry;
        },
        misc::krException)
        << size;
  }
  const auto read = [](const std::string& damaged) {
    Reader reader(damaged);
    Geometry geometry;
    reader.helper >> geometry;
  };
  std::wstring text;
  const std::string contourHead = bytes.substr(0, 4);
  const std::string one("\1\0\0\0\0\0\0\0", 8);
  std::string nested;
  // Each level takes 12 bytes: the 4-byte type of a contour and an 8-byte count of 1. So many
  // levels must end in an exception and not exhaust the call stack.
  for (int i = 0; i < 50000; ++i) nested += contourHead + one;
  EXPECT_EQ(CodeOf([&] { read(nested); }, &text), 0u);
  const size_t deepest = 100 * (contourHead + one).size();
  const std::string point(20, 0);
  // Exactly 100 contours around a point are accepted and 101 are refused. The 20 zero bytes are
  // that point: type 0 and two coordinates of 0.
  EXPECT_NO_THROW(read(nested.substr(0, deepest) + point));
  EXPECT_EQ(CodeOf([&] { read(contourHead + one + nested.substr(0, deepest) + point); }), 0u);
  EXPECT_EQ(CodeOf([&] { read(std::string("\7\0\0\0", 4)); }, &text), 0u);
  EXPECT_EQ(text, L"Unknown geometric type");
  // A count of 2^64 - 1 has to be refused with code 2018, as no file can hold that many elements.
  EXPECT_EQ(CodeOf([&] { read(std::string("\5\0\0\0\xff\xff\xff\xff\xff\xff\xff\xff", 12)); }), 2018u);
}

// What a host has for Bezier curves, with the reader and the writer that it needs for them.
struct HostBezier : kr2dGeometry<double> {
  explicit HostBezier(std::vector<krTPoint2d<double>> given) : points(std::move(given)) {}
  // With empty bodies a visitor learns nothing of this curve, so HandleBezier can't be reached
  // through them.
  void AcceptVisitor(kr2dGeometryVisitor<double>&) override {}
  void AcceptVisitor(kr2dGeometryConstVisitor<double>&) const override {}
  Box GetBoundingBox() const override { return {points[0], points[0]}; }
  Point GetStartPoint() const override { return points.front(); }
  Point GetEndPoint() const override { return points.back(); }
  bool IsValid(double) const override { return true; }
  double GetLength() const override { return 1; }

  std::vector<krTPoint2d<double>> points;
};

struct HostWriter : krBO2dGeometry {
  using krBO2dGeometry::krBO2dGeometry;
  void HandleBezier(const kr2dGeometry<double>& curve) override {
    WriteBezier(dynamic_cast<const HostBezier&>(curve).points);
  }
};

struct HostReader : krBI2dGeometry<double> {
  using krBI2dGeometry::krBI2dGeometry;
  Geometry HandleBezier() override { return MakeAutoPointer<HostBezier>(ReadBezierPoints()); }
};

TEST(krBinaryGeometry, HostsHaveBezierCurvesOfTheirOwn) {
  const std::vector<krTPoint2d<double>> points{{1, 2}, {3, 4}, {5, 4}, {7, 1.5}};
  kr2dContour<double> inner, contour;
  inner.AddGeometry(MakeAutoPointer<HostBezier>(points));
  // Moved and not copied, because copying a contour that holds a HostBezier raises, as the end of
  // this test shows. Lying one level down, the curve also proves that nested contours go through
  // the overridden handlers.
  contour.AddGeometry(MakeAutoPointer<kr2dContour<double>>(std::move(inner)));
  contour.AddGeometry(MakeAutoPointer<kr2dLine<double>>(points[3], points[0]));
  misc::krMemoryIOStream stream;
  HostWriter(stream) << contour;
  stream.SetReadPosition(0);
  const kr2dContour<double> read = HostReader(stream, {}).ReadContour();
  ASSERT_EQ(read.GetElements().size(), 2);
  const auto& nested = dynamic_cast<const kr2dContour<double>&>(*read.GetElements()[0]);
  EXPECT_EQ(dynamic_cast<const HostBezier&>(*nested.GetElements()[0]).points, points);
  EXPECT_EQ(read.GetElements()[1]->GetStartPoint(), points[3]);

  // Others can't do anything with them, and say so.
  std::wstring text;
  EXPECT_EQ(CodeOf([&] { BytesOf([&](krBOHelper& out) { out << contour; }); }, &text), 0u);
  EXPECT_EQ(text, L"Please setup a valid Bezier object.");
  stream.SetReadPosition(0);
  EXPECT_EQ(CodeOf([&] { krBI2dGeometry<double>(stream, {}).ReadContour(); }, &text), 0u);
  EXPECT_EQ(text, L"Please setup a valid Bezier object.");
  EXPECT_EQ(CodeOf([&] { kr2dContour<double> copy(contour); }, &text), 0u);
  EXPECT_EQ(text, L"Not implemented");
}

// Some arcs lie as far from their end points as their constructor accepts.
TEST(krBinaryGeometry, ArcsThatCouldBeBuiltCanBeRead) {
  for (int i = 0; i < 2000; ++i) {
    // The end point strays from radius 50 by up to almost 2e-10, in steps of 1e-13, while the
    // angle varies the rounding. At i = 1000 the excess is 1e-10.
    const double off = 2e-10 * i / 2000, angle = 0.37 * i;
    const krTPoint2d<double> center(20, 30);
    std::optional<kr2dArc<double>> arc;
    try {
      const auto at = [&](double a, double r) {
        return center + krTPoint2d<double>(std::cos(a), std::sin(a)) * r;
      };
      arc.emplace(center, at(angle, 50), at(angle + 1, 50 + off), false);
    } catch (const misc::krException&) {
      break;
    }
    Reader reader(BytesOf([&](krBOHelper& out) { out << *arc; }));
    Geometry read;
    ASSERT_NO_THROW(reader.helper >> read) << i;
    EXPECT_EQ(read->GetEndPoint(), arc->GetEndPoint());
  }
}

// Files before version 914 have no end points. What they hold must do for an arc that can be saved again.
TEST(krBinaryGeometry, OldArcsMustBeFinite) {
  const krTPoint2d<double> center(20, 30);
  std::string bytes = BytesOf([&](krBOHelper& out) { out << kr2dArc<double>(center, 50, 10, 80); });
  // Cuts off both end points, each a 4-byte type and two doubles: 2 * 20 = 40 of the 88 bytes,
  // which leaves 48.
  bytes.resize(bytes.size() - 2 * (4 + sizeof center));
  const auto read = [&] {
    Reader reader(bytes, {.version = 600});
    Geometry arc;
    reader.helper >> arc;
    return arc->GetStartPoint();
  };
  EXPECT_EQ(read(), kr2dArc<double>(center, 50, 10, 80).GetStartPoint());
  for (const double damaged : {std::nan(""), HUGE_VAL}) {
    // The lambda takes bytes by reference, so it sees the damage; the infinity then replaces the
    // NaN in the same eight bytes.
    std::memcpy(&bytes[8], &damaged, sizeof damaged);
    EXPECT_EQ(CodeOf([&] { read(); }), 0u);
  }
}

TEST(krBinaryMesh, EqualMeshesAreWrittenOnce) {
  const Mesh torus = MakeAutoPointer<krTMesh<double>>(test::MakeTorus(8, 6));
  const Mesh equal = MakeAutoPointer<krTMesh<double>>(test::MakeTorus(8, 6));
  // Turns 0 into -0.0. The bits change but the values compare equal, and the mesh must still count
  // as a repeat of torus.
  equal->ChangePoints([](auto& points) {
    for (auto& point : points) point.z = point.z == 0 ? -point.z : point.z;
  });
  const Mesh other = MakeAutoPointer<krTMesh<double>>(*torus);
  other->ChangeNormals([](auto& normals) { normals = {{0, 0, 1}}; });
  other->ChangeTriangles([](auto& triangles) { triangles[3].cornerNormals[1] = 0; });
  // The order matters for the checks below: the third and the fifth mesh refer back to the first,
  // while a null pointer and a mesh with other normals stand between them.
  std::string bytes = BytesOf([&](krBOHelper& out) { out << torus << Mesh() << equal << other << torus; });
  bytes += "end";
  Reader reader(bytes);
  Mesh read[5];
  for (Mesh& mesh : read) reader.helper >> mesh;
  EXPECT_EQ(read[0]->GetPoints(), torus->GetPoints());
  EXPECT_EQ(read[0]->GetTriangles(), torus->GetTriangles());
  EXPECT_FALSE(read[1]);
  EXPECT_EQ(read[2].Get(), read[0].Get());
  EXPECT_EQ(read[3]->GetTriangles(), other->GetTriangles());
  EXPECT_EQ(read[3]->GetNormals(), other->GetNormals());
  EXPECT_EQ(read[4].Get(), read[0].Get());
  EXPECT_EQ(reader.stream.GetReadPosition(), bytes.size() - 3);

  const Mesh one = MakeAutoPointer<krTMesh<double>>(
      std::vector<krTPoint3d<double>>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}},
      std::vector<krTTriangle<double>>{{0, 1, 2, {0, 0, 1}}}, measures::krUnitsFactory::Inch);
  EXPECT_EQ(BytesOf([&](krBOHelper& out) { out << one; }).size(), 168);
  const Mesh odd = MakeAutoPointer<krTMesh<double>>(*one);
  odd->ChangePoints([](auto& points) { points[0].x = NAN; });
  // NaN differs from itself, so a comparison by value alone would store the mesh twice. The repeat
  // takes 8 bytes instead of another 168.
  EXPECT_EQ(BytesOf([&](krBOHelper& out) { out << odd << odd; }).size(), 168 + 8);
  Reader compact(BytesOf([&](krBOHelper& out) { out << one; }, true), {.widths = {.compact = true}});
  Mesh small;
  compact.helper >> small;
  EXPECT_EQ(small->GetPoints(), one->GetPoints());
  EXPECT_EQ(small->GetUnits(), measures::krUnitsFactory::Inch);

  // There is only room for the numbers of 32,768 corner normals in such files.
  const Mesh smooth = MakeAutoPointer<krTMesh<double>>(*one);
  // With 70,000 normals all three corner numbers are valid in memory. Of them 32767 is kept and
  // the others become kNoNormal; cut to 16 bits, 65537 would turn into 1, the number of a wrong
  // normal.
  smooth->ChangeNormals([](auto& normals) { normals.assign(70000, {0, 0, 1}); });
  smooth->ChangeTriangles([](auto& triangles) {
    const uint32_t corners[] = {32767, 32768, 65537};
    std::copy_n(corners, 3, triangles[0].cornerNormals);
  });
  Reader(BytesOf([&](krBOHelper& out) { out << smooth; }, true), {.widths = {.compact = true}}).helper >>
      small;
  const auto& read1 = small->GetTriangles()[0].cornerNormals;
  EXPECT_EQ(std::vector(read1, read1 + 3), (std::vector<uint32_t>{32767, kNoNormal, kNoNormal}));
}

// Writes fields one by one as old files have them.
struct OldFile {
  // The static type of a value sets its width: 2u takes 4 bytes, uint64_t{1} takes 8, and an array
  // of three points goes in whole as 72.
  template <class T>
  OldFile& operator<<(const T& value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }
  std::string bytes;
};

TEST(krBinaryMesh, RefusesToWriteWhatItCouldNotRead) {
  const Mesh damaged = MakeAutoPointer<krTMesh<double>>(test::MakeTorus(8, 6));
  damaged->ChangeTriangles([](auto& triangles) { triangles[7].vertices[1] = 48; });
  EXPECT_THROW(BytesOf([&](krBOHelper& out) { out << damaged; }), misc::krIdxRangeException<size_t>);
}

TEST(krBinaryMesh, OldVersions) {
  const krTPoint3d<double> p[] = {{1, 0, 0}, {0, 0, 0}, {0, 1, 0}}, up(0, 0, 1);
  const auto read = [](const OldFile& file, uint32_t version) {
    Reader reader(file.bytes, {.version = version});
    Mesh mesh;
    reader.helper >> mesh;
    EXPECT_EQ(reader.stream.GetReadPosition(), file.bytes.size());
    return mesh;
  };
  // Version 9 has bare corners without normals. The second triangle uses p[0] twice and is
  // dropped. The points come back sorted by x, then y, so the corners p[0], p[1], p[2] become 2,
  // 0, 1, and their winding gives the normal (0, 0, -1).
  Mesh mesh = read(OldFile() << 2u << p[0] << p[1] << p[2] << p[0] << p[0] << p[2], 9);
  EXPECT_EQ(mesh->GetPoints(), (std::vector<krTPoint3d<double>>{p[1], p[2], p[0]}));
  ASSERT_EQ(mesh->GetNumberOfTriangles(), 1);
  EXPECT_EQ(mesh->GetTriangles()[0], (krTTriangle<double>(2, 0, 1, {0, 0, -1})));

  mesh = read(OldFile() << uint64_t{1} << p[0] << p[1] << p[2] << up, 100);
  // The stored normal wins, although the winding of these corners gives the opposite one.
  EXPECT_EQ(mesh->GetTriangles()[0].normal, up);

  // Appends to the given header 3 points, then one triangle by its vertex numbers and its normal.
  // The corner normals 0, 7 and -1 refer to a list of one normal, so only the first is kept and
  // the others become kNoNormal.
  const auto indexed = [&](OldFile file, uint64_t last, bool hasCornerNormals) {
    file << uint64_t{3} << p << uint64_t{1} << uint64_t{0} << uint64_t{1} << last << up;
    if (hasCornerNormals) file << 0 << 7 << -1 << uint64_t{1} << up;
    return file;
  };
  EXPECT_EQ(read(indexed({}, 2, false), 111)->GetUnits(), measures::krUnitsFactory::Metric);
  EXPECT_EQ(read(indexed(OldFile() << 2, 2, false), 112)->GetUnits(), measures::krUnitsFactory::Inch);
  EXPECT_EQ(read(indexed(OldFile() << 1, 2, false), 921)->GetNumberOfTriangles(), 1);
  EXPECT_EQ(read(indexed(OldFile() << int64_t{5} << 1, 2, false), 960)->GetNumberOfNormals(), 0);
  mesh = read(indexed(OldFile() << int64_t{5} << 1, 2, true), 961);
  EXPECT_EQ(mesh->GetNumberOfNormals(), 1);
  const uint32_t expected[] = {0, kNoNormal, kNoNormal};
  EXPECT_TRUE(std::equal(expected, expected + 3, mesh->GetTriangles()[0].cornerNormals));
  // 3 is just past the last point. 2^32 would become a valid 0 if it were cut to 32 bits before
  // the check.
  for (const uint64_t wrong : {uint64_t{3}, uint64_t{1} << 32}) {
    EXPECT_EQ(CodeOf([&] { read(indexed(OldFile() << int64_t{5} << 1, wrong, true), 961); }), 2052u);
  }
  EXPECT_EQ(CodeOf([&] { read(OldFile() << int64_t{5} << 3, 961); }), 2141u);
  EXPECT_EQ(CodeOf([&] { read(OldFile() << int64_t{5} << 1 << ~uint64_t{0}, 961); }), 2018u);
}

}  // namespace
