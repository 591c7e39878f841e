/*
 * Prints points, meshes, curves and surfaces as indented text to a wide stream. Larger types are
 * printed through the operators of their elements: an array prints its surfaces, a surface its
 * control net, knot vectors and trimming curves, and a curve its control points and knots. The
 * small structs at the top carry a value to a stream operator of its own, which handles plurals
 * and missing values in one place.
 */
#include "shapedepot/dump/krgeologger.h"

#include "misc/krkrshapedepotexception.h"
#include "nurbs/curves/controlpoints.h"

namespace {

const std::wstring kDashes(70, L'-');

// "1 point", "2 points"
struct Count {
  // Only exactly 1 stays singular, so an empty list reads "0 points". The name is kept as a
  // pointer and has to outlive the output; literals do.
  size_t number;
  const wchar_t* name;
};
std::wostream& operator<<(std::wostream& stream, const Count& count) {
  return stream << count.number << L' ' << count.name << (count.number == 1 ? L"" : L"s");
}

// Wrapping the double selects the operator below. That operator ends the line itself, while the
// one for Height doesn't, so callers add a line break after a Height but not after a Weight.
struct Weight {
  double value;
};
std::wostream& operator<<(std::wostream& stream, const Weight& weight) {
  // A weight at or below the negative of kNoZ stands for none; a Height is missing from kNoZ
  // upwards.
  if (weight.value <= -kNoZ) return stream << L"w = NO_WEIGHT\n";
  return stream << L"w = " << weight.value << L'\n';
}

struct Height {
  double value;
};
std::wostream& operator<<(std::wostream& stream, const Height& z) {
  return z.value >= kNoZ ? stream << L"z = NO_Z" : stream << L"z = " << z.value;
}

}  // namespace

krGeoLogger& krGeoLogger::operator<<(const cadcam::krTPoint2d<double>& point) {
  stream_ << L"x = " << point.x << L", y = " << point.y << L'\n';
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const cadcam::krTPoint3d<double>& point) {
  stream_ << L"x = " << point.x << L", y = " << point.y << L", " << Height{point.z} << L'\n';
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const cadcam::krControlPoint& point) {
  stream_ << L"x = " << point.x << L", y = " << point.y << L", " << Height{point.z} << L", "
          << Weight{point.weight};
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const cadcam::krUVControlPoint& point) {
  stream_ << L"u = " << point.u << L", v = " << point.v << L", " << Weight{point.weight};
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const cadcam::krTMesh<double>& mesh) {
  // Only the number of triangles is written, not the triangles themselves.
  stream_ << L"Mesh, number of triangles =              " << mesh.GetNumberOfTriangles() << L'\n' << kDashes
          << L'\n';
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const std::vector<cadcam::krTPoint3d<double>>& points) {
  stream_ << L" Logging points from point array. For debugging purposes only\n"
          << kDashes << L"\n " << Count{points.size(), L"point"} << L'\n' << kDashes << L'\n';
  for (size_t i = 0; i < points.size(); ++i) {
    stream_ << L" Point #" << i << L'\n';
    *this << points[i];
  }
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const krCurve& curve) {
  // Generic so that one body prints either net of a curve; the type of the points decides which
  // operator writes them.
  const auto writePoints = [&](const auto& points) {
    stream_ << L"       " << Count{points.size(), L"control point"}
            << L"\n       Control points matrix NET[index] :\n";
    for (size_t i = 0; i < points.size(); ++i) {
      stream_ << L"         NET[" << i << L"] : ";
      *this << points[i];
    }
  };
  stream_ << L"       Degree : " << curve.GetDegree() << L'\n';
  // Any space model other than euclidean3d is printed from the UV net, with u and v in place of x,
  // y and z.
  if (curve.GetSpaceModel() == krCurve::spaceModel::euclidean3d)
    writePoints(curve.GetCurveNet());
  else
    writePoints(curve.GetCurveUVNet());
  stream_ << L'\n';
  WriteKnots(curve.GetKnotVector());
  stream_ << L'\n';
  return *this;
}

void krGeoLogger::WriteKnots(const std::vector<double>& knots) {
  stream_ << L"       " << Count{knots.size(), L"Knot"} << L"\n         ";
  for (size_t i = 0; i < knots.size(); ++i) {
    // The separator comes before a knot, so none follows the last one. A new line starts at every
    // index divisible by 4: of six knots, 0 to 3 share the first line, 4 and 5 the second.
    if (i > 0) stream_ << (i % 4 == 0 ? L", \n         " : L", ");
    stream_ << L"knot[" << i << L"]=" << knots[i];
  }
  stream_ << L'\n';
}

krGeoLogger& krGeoLogger::operator<<(const krCurvArray& curves) {
  // Unlike surface and mesh arrays, curve arrays get no heading or count, so an empty one prints
  // nothing.
  for (size_t i = 0; i < curves.Size(); ++i) {
    stream_ << L" Curve #" << i << L'\n';
    *this << curves.GetCurve(i);
  }
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const krSurface& surface) {
  const krSurfaceInt& data = surface.GetInt();
  // Tested before the first output and before the other getters are used, so a surface without
  // data leaves at most the "Surface #" line of its array.
  if (!data.HasSurface()) throw krKRShapeDepotException(2083);
  const cadcam::krUVKnotVectors knots = surface.GetKnotVectors();
  stream_ << (surface.IsTrimmed() ? L" Trimmed\n" : L" Untrimmed\n")
          << (surface.IsReversed() ? L" Reversed\n" : L" Not reversed\n") << L" Degree in U: "
          << surface.GetDegreeU() << L"\n Degree in V: " << surface.GetDegreeV()
          << L"\n Surface control points: \n";
  WriteNet(surface.GetSurfaceNet());
  stream_ << L"\n U Knot Vector\n";
  WriteKnots(knots.GetUKnots());
  stream_ << L"\n V Knot Vector\n";
  WriteKnots(knots.GetVKnots());
  stream_ << L'\n';

  // The wording follows IsTrimmed, but the loop below follows this count. An untrimmed surface is
  // described by its natural edge, and loops that its data holds are still listed.
  const size_t loops = data.GetTrimLoopCount();
  if (!surface.IsTrimmed())
    stream_ << L" 1 outer trimming loop (natural edge)\n";
  else if (loops == 1)
    stream_ << L" 1 outer trimming loop\n";
  else
    stream_ << L' ' << Count{loops, L"trimming loop"} << L" including the outer loop\n";
  for (size_t i = 0; i < loops; ++i) {
    // The loop at index 0 is labelled as the outer one, all later ones as inner.
    stream_ << L"       " << std::wstring(36, L'-') << L"\n       Curve #" << i
            << (i == 0 ? L" - outer loop\n" : L" - inner loop\n");
    *this << krCurve(data.GetTrimLoopCurve(i));
  }
  stream_ << (surface.HasMesh() ? L"\nSurface DOES have mesh attached \n"
                                : L"\nSurface does NOT have mesh attached\n")
          << kDashes << L'\n';
  return *this;
}

void krGeoLogger::WriteNet(const cadcam::kr2dControlMatrix& net) {
  stream_ << L' ' << Count{net.GetRowCount(), L"U control point"} << L" by "
          << Count{net.GetColumnCount(), L"V control point"}
          << L"\n Control points matrix NET[uIndex][vIndex] :\n";
  // Rows run in U and columns in V, with V changing fastest: a net of 2 by 3 prints [0][0],
  // [0][1], [0][2], then [1][0].
  for (size_t i = 0; i < net.GetRowCount(); ++i) {
    for (size_t j = 0; j < net.GetColumnCount(); ++j) {
      stream_ << L"         NET[" << i << L"][" << j << L"] : ";
      *this << net[i][j];
    }
  }
}

krGeoLogger& krGeoLogger::operator<<(const krSurfArray& surfaces) {
  stream_ << L" Logging surfaces and curves information. For debugging purposes only\n"
          << kDashes << L"\n " << Count{surfaces.Size(), L"surface"} << L'\n' << kDashes << L'\n';
  for (size_t i = 0; i < surfaces.Size(); ++i) {
    stream_ << L" Surface #" << i << L'\n';
    *this << surfaces.GetSurface(i);
  }
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const krMeshArray& meshes) {
  stream_ << L" Logging meshes from mesh array          . For debugging purposes only\n"
          << kDashes << L"\n " << Count{meshes.Size(), L"mesh"} << L'\n' << kDashes << L'\n';
  for (size_t i = 0; i < meshes.Size(); ++i) {
    stream_ << L" Mesh #" << i << L'\n';
    *this << meshes.GetMesh(i);
  }
  return *this;
}

krGeoLogger& krGeoLogger::operator<<(const krTrimLoop& loop) {
  // Trimming loops are printed by their curve in parameter space.
  return *this << loop.GetParameterSpaceLoop();
}
