/*
 * Sends curves with planar geometry through a memory stream and checks what comes back, and which
 * input the writer and the reader refuse. Store() is the way through the stream: it wraps the
 * geometry in a curve, writes a list of one curve, rewinds and reads it again. Failures are
 * compared as text, an error code followed by the message, with "none" where nothing was raised.
 */
#include "shapedepot/jobfile/krbininput.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "misc/streams/krbinstream.h"
#include "misc/tests/getfailure.h"
#include "shapedepot/jobfile/serializearrays.h"

namespace {

using Point = cadcam::krTPoint2d<double>;
using Arc = cadcam::kr2dArc<double>;
using Line = cadcam::kr2dLine<double>;
using Contour = cadcam::kr2dContour<double>;
using Geometry = krCurveInt::Geometry;

// The curve itself is just a line from (0, 0, 0) to (1, 0, 0); it carries the planar geometry that
// is under test.
krCurveInt MakeCurve(const Geometry& geometry) {
  return krCurveInt({{0, 0, 0, 1}, {1, 0, 0, 1}}, 1, {0, 0, 1, 1}, krCurveSpace::euclidean3d, geometry);
}

// What a curve's planar geometry is after a way through a stream.
Geometry Store(const Geometry& geometry) {
  krCurvArray curves;
  curves.AddCurve(krCurve(MakeCurve(geometry)));
  misc::krMemoryIOStream stream;
  serialization::SerializeCurvArray(stream, curves);
  stream.SetReadPosition(0);
  return serialization::DeserializeCurvArray(stream)->GetInt().GetAt(0).GetCadCamGeo();
}

// A closed polygon about the origin; some of its sides are arcs.
Contour MakeContour(std::mt19937& random) {
  std::uniform_real_distribution<double> offset(-100, 100), radius(1, 50);
  const Point center(offset(random), offset(random));
  const int count = 2 + static_cast<int>(random() % 5);
  std::vector<Point> corners;
  for (int i = 0; i < count; ++i) {
    // The angles rise evenly and only the radii are random, so the corners go round the center in
    // order. With two corners the sides lead there and back.
    const double angle = 2 * std::numbers::pi * i / count;
    corners.push_back(center + Point(std::cos(angle), std::sin(angle)) * radius(random));
  }
  Contour contour;
  for (int i = 0; i < count; ++i) {
    // The remainder takes the last side back to the very same first corner, so the contour is
    // closed without rounding.
    const Point &a = corners[i], &b = corners[(i + 1) % count];
    const Point middle = (a + b) * 0.5, side = b - a;
    if (random() % 3 == 0) {
      contour.AddGeometry(misc::MakeAutoPointer<Line>(a, b));
    } else {
      // The center lies on the perpendicular through the middle of the side, at most twice the
      // side's length away, so both corners are equally far from it.
      const Point arcCenter = middle + Point(-side.y, side.x) * (offset(random) / 50);
      contour.AddGeometry(misc::MakeAutoPointer<Arc>(arcCenter, a, b, random() % 2 == 0));
    }
  }
  return contour;
}

TEST(krBinInput, ClosedContoursStayClosed) {
  std::mt19937 random(1);
  int closed = 0;
  constexpr int kCount = 2000;
  for (int i = 0; i < kCount; ++i) {
    const Contour contour = MakeContour(random);
    ASSERT_TRUE(contour.IsClosed());
    const Geometry read = Store(misc::MakeAutoPointer<const Contour>(contour));
    const auto& stored = dynamic_cast<const Contour&>(*read);
    ASSERT_EQ(contour.GetElements().size(), stored.GetElements().size());
    EXPECT_NEAR(contour.GetLength(), stored.GetLength(), 1e-9 * contour.GetLength());
    // Counted rather than checked one by one, so that a failure tells how many of the contours
    // came back open.
    closed += stored.IsClosed();
  }
  EXPECT_EQ(kCount, closed);
}

TEST(krBinInput, ArcsOfOpenContoursKeepTheirEnds) {
  Contour contour;
  contour.AddGeometry(misc::MakeAutoPointer<Line>(Point(0, 0), Point(1, 0)));
  // Starts at 270 degrees and sweeps 90: from (1, 0), where the line ends, to (2, 1).
  contour.AddGeometry(misc::MakeAutoPointer<Arc>(Point(1, 1), 1., 270., 90.));
  contour.AddGeometry(misc::MakeAutoPointer<Line>(Point(5, 5), Point(6, 5)));  // behind a gap
  const Geometry read = Store(misc::MakeAutoPointer<const Contour>(contour));
  const auto& elements = dynamic_cast<const Contour&>(*read).GetElements();
  EXPECT_EQ(Point(1, 0), elements[1]->GetStartPoint());
  EXPECT_NEAR(2, elements[1]->GetEndPoint().x, 1e-12);
}

TEST(krBinOutput, WhatCannotBeReadIsNotWritten) {
  auto nested = misc::MakeAutoPointer<Contour>();
  nested->AddGeometry(misc::MakeAutoPointer<Line>(Point(0, 0), Point(1, 0)));
  // Adds 98 contours around the first one. These 99 levels are still accepted; the one added below
  // makes 100 and is refused.
  for (int depth = 1; depth < 99; ++depth) {
    const auto outer = misc::MakeAutoPointer<Contour>();
    outer->AddGeometry(nested);
    nested = outer;
  }
  EXPECT_EQ("none", GetFailure([&] { Store(nested); }));
  const auto deepest = misc::MakeAutoPointer<Contour>();
  deepest->AddGeometry(nested);
  EXPECT_EQ("0 The job is nested too deeply", GetFailure([&] { Store(deepest); }));
  EXPECT_EQ("0 WriteGeometryVisitor<double>::DefaultFunction: WriteGeometryVisitor(): Unknown geometry type",
            GetFailure([&] { Store(misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>()); }));
}

TEST(krBinInput, HeadsAreChecked) {
  struct Case {
    const char* marker;
    uint32_t version;
    std::string failure;
  };
  for (const Case& c : {Case{"KRSE", 2242, "2013 KRSD binary marker not found. Cannot process this file."},
                        Case{"KRSD", 2, "2335"}, Case{"KRSD", 2243, "2335"}, Case{"KRSD", 2242, "2018"}}) {
    misc::krMemoryIOStream stream;
    stream.Write(c.marker, 4);
    stream.Write(&c.version, 4);
    // The two flags behind the version complete the head. The last case therefore passes the head
    // and fails because no list follows.
    stream.Write("\1\1", 2);
    stream.SetReadPosition(0);
    const std::string failure = GetFailure([&] { serialization::DeserializeSurfaceArray(stream); });
    // Only as much of the failure is compared as the case states, so a code alone is enough.
    EXPECT_EQ(c.failure, failure.substr(0, c.failure.size()));
  }
}

}  // namespace
