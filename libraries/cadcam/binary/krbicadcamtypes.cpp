/*
 * Turns the records of a binary file into geometry values, mostly through overloads of the stream
 * operator. Plain numbers come through basic_, points and meshes through helper_ and tools through
 * tools_. All three work on the same stream, so values must be asked for in the order in which the
 * file holds them. The larger readers fill local objects first and hand them over at the end, so
 * that data that end early leave the caller's object as it was; the list of axis positions is the
 * exception.
 */
#include "cadcam/binary/krbicadcamtypes.h"

#include "cadcam/binary/krbiaxisposition.h"
#include "cadcam/binary/krbitoolpath.h"
#include "cadcam/mesh/krmeshconverter.h"

namespace cadcam {

void krBICadcamTypes2::CheckVersion(uint32_t version) {
  constexpr uint32_t kNewest = misc::krBinaryVersion::Current;
  if (version >= kOldestVersion && version <= kNewest) return;
  // Makes an exception only to get at the text that belongs to a code.
  const auto getText = [](int code) { return krcadcamException(code).GetMessage(); };
  krcadcamException exception(2335);
  exception.SetMessage(getText(2335) + L"\n" + getText(3418) + L": " + misc::ToString(version) + L"\n" +
                       getText(3419) + L": " + misc::ToString(kNewest) + L"\n" + getText(3417));
  throw exception;
}

krBICadcamTypes2::krBICadcamTypes2(misc::krBinInputStream& stream, const krBinaryFormat& format,
                                   std::vector<misc::krBILostData>& lostData)
    : basic_(stream, format.widths), helper_(stream, format), tools_(stream, format, lostData) {}

krBICadcamTypes2& krBICadcamTypes2::operator>>(int32_t& value) {
  basic_.Read(value);
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(krTPoint2d<double>& point) {
  basic_.Read(point.x);
  basic_.Read(point.y);
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(krTPoint3d<double>& point) {
  helper_ >> point;
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(krControlPoint& point) {
  for (double* value : {&point.x, &point.y, &point.z, &point.weight}) basic_.Read(*value);
  return *this;
}

// The counts come from outside: rows grow as their elements arrive.
template <class Net, class Element>
krBICadcamTypes2& krBICadcamTypes2::ReadNet(Net& net) {
  const uint64_t rows = basic_.ReadSize(), columns = basic_.ReadSize();
  if (rows == 0 || columns == 0) throw krcadcamException(2350);
  // Resizing the net at once would let a wrong count claim the memory for all rows. Here data that
  // end early stop the loop at the row they end in, with the net still untouched.
  std::vector<std::vector<Element>> read;
  while (read.size() < rows) basic_.ReadArray<double>(read.emplace_back(), columns);
  net.Resize(rows, columns);
  for (size_t row = 0; row < rows; ++row) net[row] = std::move(read[row]);
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(kr2dControlMatrix& matrix) {
  return ReadNet<kr2dControlMatrix, krControlPoint>(matrix);
}
krBICadcamTypes2& krBICadcamTypes2::operator>>(kr2dWeightMatrix& matrix) {
  return ReadNet<kr2dWeightMatrix, double>(matrix);
}
krBICadcamTypes2& krBICadcamTypes2::operator>>(kr2dPoint3dMatrix& matrix) {
  return ReadNet<kr2dPoint3dMatrix, krTPoint3d<double>>(matrix);
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(krUVKnotVectors& knots) {
  const uint64_t uCount = basic_.ReadSize(), vCount = basic_.ReadSize();
  if (uCount == 0 || vCount == 0) throw krcadcamException(2252);
  std::vector<double> u, v;
  basic_.ReadArray<double>(u, uCount);
  basic_.ReadArray<double>(v, vCount);
  knots.Resize(uCount, vCount);
  for (size_t i = 0; i < uCount; ++i) knots.SetUKnot(i, u[i]);
  for (size_t i = 0; i < vCount; ++i) knots.SetVKnot(i, v[i]);
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(kr3dBoundingBox<double>& box) {
  krTPoint3d<double> corner, opposite;
  helper_ >> corner >> opposite;
  // Starting from one corner and extending to the other sorts each axis by itself: (5, 0, 2) and
  // (1, 3, 0) span 1 to 5, 0 to 3 and 0 to 2.
  box = {corner, corner};
  box.Extend(opposite);
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(std::vector<krTPoint3d<double>>& points) {
  std::vector<krTPoint3d<double>> read;
  helper_ >> read;
  points.clear();
  for (const krTPoint3d<double>& point : read) {
    // The limit is a distance of 1e-12 from the last point kept, not the last one read, so tiny
    // steps add up: of x = 0, 0.6e-12 and 1.2e-12 the third stays. The negated comparison also
    // keeps a point whose distance is NaN.
    if (points.empty() || !(SquaredDistance(points.back(), point) <= 1e-24)) points.push_back(point);
  }
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(krCoordinateSystem& frame) {
  krTPoint3d<double> origin, x, y, z;
  helper_ >> origin >> x >> y >> z;
  frame = {origin, x, y, z};
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(measures::krUnitsFactory::Units& units) {
  int32_t stored;
  helper_ >> stored;
  units = static_cast<measures::krUnitsFactory::Units>(stored);
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(krToolPath& toolPath) {
  toolPath = ReadToolPath(basic_, helper_.GetFormat().version, toolPath.GetUnits());
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::ReadTool(misc::krAutoPointer<krTool>& tool,
                                             measures::krUnitsFactory::Units defaultUnits) {
  tools_.SetDefaultUnits(defaultUnits);
  tools_ >> tool;
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(krToolMeshSet& set) {
  constexpr auto kDefaultUnits = measures::krUnitsFactory::Metric;
  const uint32_t version = helper_.GetFormat().version;
  krToolMeshSet read;
  misc::krAutoPointer<krTool> singleTool;
  if (version < 2016) {
    ReadTool(singleTool, kDefaultUnits);
  } else {
    // Counts numbers, not tools: a 5 may be one tool under two numbers and one under three, and
    // then the loop ends after two rounds.
    for (int64_t rest = basic_.Read<int32_t>(); rest > 0;) {
      const int32_t count = basic_.Read<int32_t>();
      // A count of zero would never bring the rest down, and a negative one would raise it.
      if (count < 1) throw misc::krException(0, L"A tool without numbers in a set of tools.");
      std::vector<int32_t> ids;
      basic_.ReadArray<int32_t>(ids, count);
      misc::krAutoPointer<krTool> tool;
      ReadTool(tool, kDefaultUnits);
      for (const int32_t id : ids) read.tools[id] = tool;
      rest -= count;
    }
  }
  if (version >= 151) basic_.Read(read.firstText);
  basic_.Read(read.number);
  basic_.Read(read.tolerance);
  basic_.Read(read.secondText);
  for (uint64_t count = version >= 266 ? basic_.ReadSize() : 0; count > 0; --count) {
    auto& mesh = read.meshes[basic_.Read<int32_t>()];
    if (version >= 789) {
      helper_ >> mesh;
    } else {
      // Files from 266 to 788 hold the mesh in double precision behind units of its own, so it is
      // read wide and then narrowed.
      measures::krUnitsFactory::Units units;
      misc::krAutoPointer<krTMesh<double>> wide;
      *this >> units;
      helper_ >> wide;
      mesh = misc::MakeAutoPointer<krTMesh<float>>(units);
      krMeshConverter::DoubleToFloat(*wide, *mesh);
      mesh->ChangeUnits(units, true);
    }
  }
  read.flag = version >= 1061 && basic_.Read<bool>();
  if (singleTool) read.SetTool(singleTool);
  set = std::move(read);
  return *this;
}

krBICadcamTypes2& krBICadcamTypes2::operator>>(std::vector<krAxisPosition>& positions) {
  for (uint64_t count = basic_.ReadSize(); count > 0; --count) {
    krAxisPosition position = ReadAxisPosition(basic_, helper_.GetFormat().version);
    // The first position, which may have been in the list before the call, sets the number of
    // axes. Positions appended before a bad one stay in the list.
    if (!positions.empty() && position.values.size() != positions.front().values.size())
      throw krcadcamException(2156);
    positions.push_back(std::move(position));
  }
  return *this;
}

}  // namespace cadcam
