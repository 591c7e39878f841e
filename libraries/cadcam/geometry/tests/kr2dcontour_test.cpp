/*
 * Checks the contour, a chain of planar geometries, and the visitors that handle a geometry by its
 * own class. MakeHook supplies a joined contour from (0, 0) to (6, 1), which the tests extend,
 * turn round or copy. Some of them hinge on ownership: contours can share elements through their
 * pointers, so it matters whether an operation copies an element or just the pointer to it.
 */
#include "cadcam/geometry/kr2dcontour.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krgeometrycopy.h"
#include "cadcam/geometry/krvisitwith.h"
#include "misc/tests/getexception.h"

namespace {

using cadcam::krGeometryCopy::Copy2dGeometry;
using misc::GetExceptionCode;
using misc::MakeAutoPointer;
using Arc = cadcam::kr2dArc<double>;
using Contour = cadcam::kr2dContour<double>;
using Geometry = cadcam::kr2dGeometry<double>;
using Line = cadcam::kr2dLine<double>;
using Point = cadcam::krTPoint2d<double>;
using PointGeometry = cadcam::kr2dPoint<double>;
using PolyLine = cadcam::kr2dPolyLine<double>;

// A line to the right and a quarter turn up.
Contour MakeHook() {
  Contour contour;
  contour.AddGeometry(MakeAutoPointer<Line>(Point(0, 0), Point(5, 0)));
  contour.AddGeometry(MakeAutoPointer<Arc>(Point(5, 1), Point(5, 0), Point(6, 1), false));
  return contour;
}

// Turned round, the arc runs from (6, 1) to (5, 0) and the line from there to (0, 0). IsValid(0)
// holds only if both the order and the elements were turned.
TEST(kr2dContour, ReversesOrderAndElements) {
  Contour contour = MakeHook();
  const double length = contour.GetLength();
  contour.Reverse();
  EXPECT_EQ(contour.GetStartPoint(), Point(6, 1));
  EXPECT_EQ(contour.GetEndPoint(), Point(0, 0));
  EXPECT_TRUE(contour.IsValid(0));
  EXPECT_EQ(contour.GetLength(), length);
  EXPECT_EQ(contour.GetBoundingBox().max, Point(6, 1));
}

TEST(kr2dContour, FailedReverseLeavesItAsItWas) {
  Contour contour = MakeHook();
  // The point makes Reverse raise. It sits at the arc's end, so the contour is still joined, and
  // IsValid(0) would reveal a line or an arc left turned.
  contour.AddGeometry(MakeAutoPointer<PointGeometry>(6, 1));
  EXPECT_THROW(contour.Reverse(), misc::krException);
  EXPECT_EQ(contour.GetStartPoint(), Point(0, 0));
  EXPECT_TRUE(contour.IsValid(0));
}

TEST(kr2dContour, GapsAreMeasuredAgainstTheTolerance) {
  Contour contour;
  EXPECT_FALSE(contour.IsValid(1));
  contour.AddGeometry(MakeAutoPointer<Line>(Point(0, 0), Point(1, 0)));
  // The gap is 0.25, and a gap equal to the tolerance passes. The contour ends where it starts,
  // yet with this gap it does not count as closed.
  contour.AddGeometry(MakeAutoPointer<Line>(Point(1, 0.25), Point(0, 0)));
  EXPECT_FALSE(contour.IsValid(0));
  EXPECT_FALSE(contour.IsValid(0.125));
  EXPECT_TRUE(contour.IsValid(0.25));
  EXPECT_FALSE(contour.IsClosed());

  EXPECT_TRUE(Contour(PolyLine{{0, 0}, {1, 0}, {1, 1}, {0, 0}}).IsClosed());
  // While IsValid answers false for an empty contour, these two calls raise, each with its own
  // code.
  EXPECT_EQ(GetExceptionCode([] { Contour().IsClosed(); }), 2190);
  EXPECT_EQ(GetExceptionCode([] { Contour().GetStartPoint(); }), 2229);
}

TEST(kr2dContour, CopiesAreDeepAndAssignmentsShare) {
  Contour outer = MakeHook();
  outer.AddGeometry(MakeAutoPointer<Contour>(MakeHook()));
  outer.AddGeometry(MakeAutoPointer<PolyLine>(PolyLine{{0, 0}, {0, 1}}));

  // Declared first and assigned afterwards, because Contour shared = outer would call the copy
  // constructor, as the next declaration does.
  Contour shared;
  shared = outer;
  const Contour copy = outer;
  const misc::krAutoPointer<Geometry> alsoCopy = Copy2dGeometry<double>(outer);
  // Turns the elements in place and leaves their order, so the change shows through shared but not
  // in the copies. Element 2 is the nested hook, which now starts at (6, 1).
  for (const auto& element : outer.GetElements()) element->Reverse();

  EXPECT_EQ(shared.GetElements()[2]->GetStartPoint(), Point(6, 1));
  EXPECT_EQ(copy.GetElements()[2]->GetStartPoint(), Point(0, 0));
  EXPECT_EQ(copy.GetElements()[3]->GetEndPoint(), Point(0, 1));
  EXPECT_EQ(alsoCopy->GetEndPoint(), Point(0, 1));
  EXPECT_DOUBLE_EQ(alsoCopy->GetLength(), outer.GetLength());
}

TEST(kr2dContour, AppendedToItselfDoubles) {
  Contour contour = MakeHook();
  // Source and target are the same list, so appending must cope with a list that grows while it is
  // read. Pointers are added, not copies: elements 1 and 3 are one arc.
  contour.AppendContour(contour);
  ASSERT_EQ(contour.GetElements().size(), 4u);
  EXPECT_EQ(contour.GetElements()[3].Get(), contour.GetElements()[1].Get());
}

TEST(kr2dGeometryConstVisitorParam, SendsTheRestToTheDefaultFunction) {
  const Line line({0, 0}, {1, 0});
  const Arc arc({0, 0}, 1, 0, 90);
  cadcam::kr2dArcOrLineConstVisitor<double> own;
  line.AcceptVisitor(own);
  EXPECT_EQ(own.line, &line);
  // The second visit also clears the line left by the first, so a reused visitor shows just the
  // latest geometry.
  arc.AcceptVisitor(own);
  EXPECT_EQ(own.line, nullptr);
  EXPECT_EQ(own.arc, &arc);
  EXPECT_THROW(PolyLine().AcceptVisitor(own), misc::krException);

  // With no function inside, the call itself raises. The text is compared too, and FAIL is reached
  // if nothing is thrown.
  cadcam::kr2dGeometryConstVisitorParam<double> empty{{}};
  try {
    line.AcceptVisitor(empty);
    FAIL();
  } catch (const std::exception& exception) {
    EXPECT_STREQ(exception.what(), "call to empty boost::function");
  }
}

// The lambda called name sees just the base class, so the visitor has to find the real one. An
// exact match then beats the conversion to the base, and a contour, which has no lambda of its own
// here, falls to the last.
TEST(VisitWith, PrefersTheOwnClass) {
  const auto name = [](const Geometry& geometry) {
    return VisitWith(geometry,
                     cadcam::krOverloaded{[](const Arc&) { return 'a'; }, [](const Line&) { return 'l'; },
                                          [](const Geometry&) { return '?'; }});
  };
  EXPECT_EQ(name(Arc({0, 0}, 1, 0, 90)), 'a');
  EXPECT_EQ(name(Line({0, 0}, {1, 0})), 'l');
  EXPECT_EQ(name(Contour()), '?');
}

}  // namespace
