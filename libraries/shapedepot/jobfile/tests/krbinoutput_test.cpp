// The layout of jobs in streams, put together here a second time, and jobs that come back as they were.
#include "shapedepot/jobfile/krbinoutput.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "mathdef/tests/units.h"
#include "misc/streams/krbinstream.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/serializearrays.h"
#include "shapedepot/jobfile/tests/fulljob.h"

namespace {

using measures::kInch;
using measures::kMetric;

// WriteShapeDepot() writes the calculated toolpath at the end as well, which the reader takes with
// calls of its own, as in Read() below.
std::string GetBytes(const krShapeDepotInt& job) {
  misc::krMemoryIOStream stream;
  krBinOutput(stream).WriteShapeDepot(job);
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

// Writes plain values only; the blocks that stand in files of their own, too, come from their writers.
class Layout {
 public:
  // Appends the values one after another without padding, each as wide as its type. The type of an
  // argument is therefore part of the layout: false takes one byte, -1 four, 0. eight, and a count
  // needs uint64_t or uint32_t spelled out.
  template <class... T>
  Layout& Put(T... values) {
    (bytes_.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    return *this;
  }
  // Eight bytes for the number of characters, then two bytes for each and no terminator: "Lens"
  // takes 8 + 4 * 2 = 16 bytes.
  Layout& Text(const char* text) {
    Put(uint64_t{strlen(text)});
    for (; *text; ++text) Put(static_cast<uint16_t>(*text));
    return *this;
  }
  // Takes the bytes from the writer under test, so a comparison says where such a block stands,
  // but nothing about the layout inside it.
  template <class Writer, class T>
  Layout& Block(const T& value) {
    misc::krMemoryIOStream stream;
    Writer(stream) << value;
    bytes_.append(static_cast<const char*>(stream.GetHandle()), stream.GetSize());
    return *this;
  }

  void Mesh(double number) {
    // Meshes are numbered through the whole stream from 1 on, so Mesh() has to be called in the
    // order in which they stand there.
    Put(++meshes_, uint32_t{1});
    Put(uint64_t{3}, 0., 0., 0., number, 0., 0., 0., 1., 0.);
    // One triangle of the points 0, 1 and 2. Its normal (0, 0, number) is the cross product of the
    // sides (number, 0, 0) and (0, 1, 0), not scaled to length 1.
    Put(uint64_t{1}, uint64_t{0}, uint64_t{1}, uint64_t{2}, 0., 0., number, -1, -1, -1);
    Put(uint64_t{0});
  }
  // A line of degree 1 from the origin to (number, 0, 0), with weights of 1 and the knots 0, 0, 1,
  // 1. The first flag would mark an empty curve, and the last zero says that no planar geometry
  // follows.
  void Curve(double number) {
    Put(false, uint32_t{2}, uint16_t{1}, uint64_t{2}, 0., 0., 0., 1., number, 0., 0., 1.);
    Put(uint64_t{4}, 0., 0., 1., 1., uint32_t{0});
  }
  // A flat patch of 2 by 2 control points, number long and 1 wide, of degree 1 both ways. The
  // flags at the end stand for trimming, a mesh and reversal; the test of trimmed surfaces sets
  // them.
  void Surface(double number) {
    Put(uint64_t{2}, uint64_t{2}, 0., 0., 0., 1., 0., 1., 0., 1.);
    Put(number, 0., 0., 1., number, 1., 0., 1., uint16_t{1}, uint16_t{1});
    Put(uint64_t{4}, uint64_t{4}, 0., 0., 1., 1., 0., 0., 1., 1., false, false, false);
  }
  void Store(double number) {
    Text("Lens").Put(uint32_t{1}, uint8_t{0}, uint32_t{0}).Text("Radius").Put(number, uint32_t{0}, number);
  }

  // What stands in a role, by its kind and name: Mesh, Surface, Curve, curve (only one), Points, Lenses.
  void Role(const std::string& kindAndName) {
    // The number comes from the name without its kind and goes into the coordinates, so geometry
    // in the wrong role changes the bytes. That works only while no two roles share a number,
    // hence the check.
    const int number = test::GetNumber(kindAndName.substr(2));
    EXPECT_TRUE(numbers_.insert(number).second) << kindAndName << " has the number of another role";
    Put(true);
    switch (kindAndName[0]) {
      case 'M':
        return Put(uint64_t{1}).Mesh(number);
      case 'S':
        return Put(uint64_t{1}).Surface(number);
      case 'C':
        return Put(uint64_t{1}).Curve(number);
      case 'c':
        // A single curve has no count before it, unlike the lists.
        return Curve(number);
      case 'P':
        Put(uint64_t{1}, double(number), 0., 0.);
        return;
      case 'L':
        return Put(uint32_t{1}).Store(number);
    }
    ADD_FAILURE() << kindAndName;
  }
  // Roles of one group, between blanks.
  void Roles(const char* names, const std::string& group = "") {
    std::istringstream words(names);
    // The group goes between kind and name: "M:HubSurfaces" in "ImpellerGeos." becomes
    // "M:ImpellerGeos.HubSurfaces". This keeps it apart from the role of the same name in
    // "RotaryMachiningGeos.".
    for (std::string word; words >> word;) Role(word.substr(0, 2) + group + word.substr(2));
  }
  // The middle entry is absent and takes just its flag, so the test also covers a gap in a list.
  void ListOfThree(const std::string& kindAndName) {
    Put(uint32_t{3});
    Role(kindAndName + "1");
    Put(false);
    Role(kindAndName + "3");
  }
  // Two entries with the same name, which stands behind the geometry. The first has no geometry,
  // but its name is written all the same.
  void Research(const std::string& kind, const char* name) {
    Put(uint32_t{2}, false).Text(name);
    Role(kind + ":Research" + name);
    Text(name);
  }

  const std::string& GetBytes() const { return bytes_; }

 private:
  std::string bytes_;
  uint64_t meshes_ = 0;
  std::set<int> numbers_;
};

// The calls follow the order of the stream. Nothing in the stream names a role, so a name that
// moves or is missing shifts all that comes behind it.
void PutGeometry(Layout& out) {
  out.Roles(
      "S:DriveSurfArray M:CheckSurfArray1 M:CheckSurfArray2 M:CheckSurfArray3 M:CheckSurfArray4 "
      "c:UpperEdgeCurve c:LowerEdgeCurve c:LeadCurve c:TiltCurve M:StockDefinition "
      "C:TiltLines C:ProjectionCurves C:EdgeCurves S:SingleEdgeSurfaces S:UpperEdgeSurfaces "
      "S:LowerEdgeSurfaces C:2dContainmentCurves M:MachiningSurfaces C:Stock2dContainment C:DrillHoleLines "
      "P:DrillPoints C:OrientationLines C:DriveCurves");
  out.Roles(
      "M:HubSurfaces M:BladeSurfaces M:ShroudSurfaces C:LeadingEdgeLines C:SplitterEdgeLines "
      "C:TrailingEdgeLines M:CheckSurfaces M:Check2Surfaces M:FilletSurfaces",
      "ImpellerGeos.");
  out.Roles(
      "C:ContainmentCurvesForLinks C:SwarfMillSyncLines M:SwarfMillFloorSurfaces c:PortMachiningSpine "
      "C:UserDefinedContainment M:FeedControlZone S:FloorSurfaces S:CeilingSurfaces M:WallSurfaces "
      "M:TargetSurfacesAsMesh S:TargetSurfacesAsNURBS c:ReferenceCurve");
  out.Roles("M:ModelSurfaces M:TrimmingSurfaces M:SlottingSurfaces M:StockSurfaces M:CheckSurfaces",
            "SawMachiningGeos.");
  out.Roles("M:SwarfMillPartSurfaces");
  out.Roles(
      "S:MainSurfaces S:SecondaryDriveSurfaces S:CheckSurfaces P:MainPointGrid P:CompensationPointGrid "
      "L:ParametricSurfaces C:RotationalProfileCurves C:GuideCurves C:MorphCurves",
      "OpticGeos.");
  out.Roles("M:PartsMeshes", "AdditiveGeos.");
  out.Put(uint32_t{2}, true).Mesh(test::GetNumber("Pattern"));
  out.Put(1., 2., 3., 4., 5., 6., false);
  out.Put(uint32_t{1}, true, uint64_t{0}, 1e308, 1e308, 1e308, -1e308, -1e308, -1e308);
  out.ListOfThree("M:Workpiece");
  out.Roles(
      "P:TabsPoints M:PartSupportSurfaces c:WireframeExtrudeProfileCurve c:WireframeExtrudeSweepRail "
      "M:CheckSurfacesForLink2Toolpaths P:StartPoints M:SwarfMillAdditionalCheckSurfacesForDegouging "
      "M:SwarfMillAdditionalCheckSurfacesForRelinking M:SwarfMillAdditionalCheckSurfacesForRetracting "
      "C:OverhangArea");
  out.Roles("M:HubSurfaces M:WallSurfaces M:ShroudSurfaces", "RotaryMachiningGeos.");
  out.Roles("M:RestStock C:FixtureCurves M:CheckSurfacesForUndercut3Plus2 C:StockAreaLimit2dContainment");
  out.ListOfThree("M:AdditionalMachiningSurface");
  out.Research("M", "Meshes");
  out.Research("S", "Surfaces");
  out.Research("C", "Curves");
  out.Research("P", "Points");
  out.Roles("M:ContainmentBodySurface");
  out.Roles("S:WallSurfaces S:FloorSurfaces C:SlotCurves", "SpeedShapeGeos.");
  out.Roles("M:SlicingDriveMesh");
  out.ListOfThree("M:FixtureSurface");
  out.Roles("M:DrillMesh M:ContouringSurface");
  out.Roles("S:WallSurfaces S:FloorSurfaces C:RestMachiningContainment", "PocketMachiningCycleGeos.");
  out.ListOfThree("C:PocketBossDriveCurvesGroup");
  out.Roles("S:WallSurfacesEx");
}

void PutOnTheFlyData(Layout& out) {
  // Typed constants, as a plain 0 or 1 would take only four bytes in Put().
  constexpr uint64_t k0 = 0, k1 = 1, k2 = 2;
  // The numbers other than zero rise from 1 to 29 across the pieces, so that swapped fields show
  // in the comparison.
  const auto putPositions = [&] { out.Put(k1, 1., 2., 3., 0., 0., k0, k1, 4., 5., 0., 0.); };
  const auto putLines = [&] {
    out.Put(k0, k1, 6., 7., 8., 0., 0., 8.5, 0., 0., k1, 9., 10., 0., 0., 10.5, 0., 0.);
  };
  out.Put(k1, 11., 12., 13., 0., 0., k0, k1);
  putPositions();
  out.Put(k0, k1, 14., 15., 16., 0., 0., 16.5, 0., 0., k1);
  putLines();
  out.Put(false, k2);
  putPositions();
  putPositions();
  out.Put(k1);
  putLines();
  // This mesh continues the numbering of those in PutGeometry(), which therefore has to run first
  // on the same Layout.
  out.Put(true).Mesh(test::GetNumber("Stock"));
  out.Put(k1, 17., k1, 18., 19., 20., 21., k1, 22., k2, 23., 24., 25., 26., 27., 28., 29., uint32_t{1});
}

// Compares a complete job byte by byte with a layout built by hand. Between the head and the
// calculated toolpath come texts, parameters, geometry, tool and original toolpath, in an order
// that the reader relies on.
TEST(krBinOutput, JobsHaveTheLayoutOfTheFormat) {
  test::FullJob job(kMetric);
  Layout out;
  out.Put('K', 'R', 'S', 'D', uint32_t{2242}, true, true);
  out.Text("first").Text("version").Text("third").Text("system").Text("hardware");
  out.Block<krBO5axParams>(job.GetMachParam());
  out.Put(true, uint32_t{1}, uint64_t{1}).Text("blade.stl");
  out.Put(uint8_t{1}, 0., 0., 0., 0., 0., 1.);
  PutGeometry(out);
  PutOnTheFlyData(out);
  out.Put(true).Block<cadcam::krBOCadcamTypes>(*job.GetToolInfo());
  out.Put(true).Block<cadcam::krBOCadcamTypes>(job.GetOriginalToolPath());
  out.Put(true, uint64_t{2}, 0.5, 0., 0., 1., 1.5, 0., 1., 0.);
  out.Put(uint64_t{1234}, uint64_t{5678});
  out.Put(uint64_t{1}, uint8_t{14}, uint32_t{3}).Text("tilt.dat").Put(uint32_t{10}, uint8_t{5}, false);
  out.Put(false);
  out.Text("host version").Text("host system").Text("host hardware").Put(true);
  out.Text("calculated").Block<cadcam::krBOCadcamTypes>(job.GetToolPath());

  const std::string written = GetBytes(job.GetInt()), expected = out.GetBytes();
  // Finds the first differing byte for the message. If one string is the beginning of the other,
  // this is the length of the shorter one. Comparing inside EXPECT_TRUE keeps the binary strings
  // out of the output.
  const auto difference = std::mismatch(written.begin(), written.end(), expected.begin(), expected.end());
  EXPECT_TRUE(written == expected) << "from byte " << difference.first - written.begin() << " of "
                                   << written.size() << ", expected " << expected.size();
}

// What lists of geometry are in a stream, and after a way through it.
template <class T, class Serialize>
std::string GetStream(const T& geometry, const Serialize& serialize) {
  misc::krMemoryIOStream stream;
  serialize(stream, geometry);
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

TEST(krBinOutput, TrimmedSurfacesHaveTheLayoutOfTheFormat) {
  cadcam::kr2dControlMatrix net(2, 3);
  for (size_t i = 0; i < 2; ++i)
    for (size_t j = 0; j < 3; ++j) net[i][j] = {double(i), double(j), 0, 1};
  cadcam::krUVKnotVectors knots(4, 6);
  // A direction needs as many knots as control points plus degree plus 1: here 2 + 1 + 1 = 4, and
  // below 3 + 2 + 1 = 6. Integer division gives 0, 0, 1, 1 and 0, 0, 0, 1, 1, 1.
  for (size_t i = 0; i < 4; ++i) knots.SetUKnot(i, double(i / 2));
  for (size_t i = 0; i < 6; ++i) knots.SetVKnot(i, double(i / 3));
  // A closed triangle in the parameter plane: the fourth point repeats the first.
  const krCurveInt border(
      std::vector<cadcam::krUVControlPoint>{
          {0.25, 0.25, 1}, {0.75, 0.25, 1}, {0.5, 0.75, 1}, {0.25, 0.25, 1}},
      1, {0, 0, 1, 2, 3, 3});
  krSurfaceInt surface(net, 1, 2, knots, {krTrimLoopInt(border)}, true, true);
  surface.SetMesh(misc::MakeAutoPointer<krMeshArray::Mesh>(test::MakeMesh(7, kMetric)));
  surface.SetReversed(true);
  krSurfArray surfaces;
  surfaces.ChangeInt().AddSurface(surface);

  Layout out;
  out.Put('K', 'R', 'S', 'D', uint32_t{2242}, true, true, uint64_t{1}, uint64_t{2}, uint64_t{3});
  // The second index of the net runs fastest: all three points with x = 0 come before those with x
  // = 1.
  for (const double x : {0., 1.}) out.Put(x, 0., 0., 1., x, 1., 0., 1., x, 2., 0., 1.);
  out.Put(uint16_t{1}, uint16_t{2}, uint64_t{4}, uint64_t{6}, 0., 0., 1., 1., 0., 0., 0., 1., 1., 1.);
  // The trimming follows directly behind the knots. Points of the border have three numbers, u, v
  // and weight, where curves in space have four.
  out.Put(true, true, uint64_t{1}, false, uint32_t{3}, uint16_t{1}, uint64_t{4});
  out.Put(0.25, 0.25, 1., 0.75, 0.25, 1., 0.5, 0.75, 1., 0.25, 0.25, 1.);
  out.Put(uint64_t{6}, 0., 0., 1., 2., 3., 3., true).Mesh(7);
  out.Put(true);
  const std::string written = GetStream(surfaces, serialization::SerializeSurfaceArray);
  EXPECT_TRUE(out.GetBytes() == written);

  misc::krMemoryIOStream stream;
  // Attach() wants a pointer to char that is not const; the stream is only read from here.
  stream.Attach(const_cast<char*>(written.data()), written.size());
  const auto read = serialization::DeserializeSurfaceArray(stream);
  // Writing the surfaces again and comparing bytes covers all their written fields at once, mesh
  // and trimming included.
  EXPECT_TRUE(written == GetStream(*read, serialization::SerializeSurfaceArray));
}

TEST(krBinOutput, PlanarGeometryHasTheLayoutOfTheFormat) {
  using Point = cadcam::krTPoint2d<double>;
  const auto contour = misc::MakeAutoPointer<cadcam::kr2dContour<double>>();
  contour->AddGeometry(misc::MakeAutoPointer<cadcam::kr2dLine<double>>(Point(5, 0), Point(1, 0)));
  // Goes on from (1, 0), where the line ends, and sweeps 90 degrees clockwise to (0, -1).
  contour->AddGeometry(misc::MakeAutoPointer<cadcam::kr2dArc<double>>(Point(0, 0), 1., 0., -90.));
  krCurvArray curves;
  curves.AddCurve(krCurve(krCurveInt({{0, 0, 0, 1}, {4, 0, 0, 2}}, 1, {0, 0, 1, 1}, krCurveSpace::euclidean3d,
                                     misc::krAutoPointer<const cadcam::kr2dGeometry<double>>(contour))));
  curves.AddCurve(krCurve(krCurveInt()));

  Layout out;
  out.Put('K', 'R', 'S', 'D', uint32_t{2242}, true, true, uint64_t{2});
  // The weight 2 of the second point stands behind its coordinates, which are written as given and
  // not multiplied by it.
  out.Put(false, uint32_t{2}, uint16_t{1}, uint64_t{2}, 0., 0., 0., 1., 4., 0., 0., 2.);
  // The 3 announces a contour and the 2 its number of elements. Each element starts with its own
  // type, 2 for the line and 1 for the arc.
  out.Put(uint64_t{4}, 0., 0., 1., 1., uint32_t{3}, uint32_t{2});
  out.Put(uint32_t{2}, 5., 0., 1., 0., uint32_t{1}, 0., 0., 1., 0., -90.);
  // Of an empty curve only this flag is written.
  out.Put(true);
  const std::string written = GetStream(curves, serialization::SerializeCurvArray);
  EXPECT_TRUE(out.GetBytes() == written);

  misc::krMemoryIOStream stream;
  stream.Attach(const_cast<char*>(written.data()), written.size());
  const auto read = serialization::DeserializeCurvArray(stream);
  EXPECT_TRUE(written == GetStream(*read, serialization::SerializeCurvArray));
}

// Reads in the order of the stream: the job, the version texts of the calculation, then the
// toolpath. Each call goes on where the one before stopped, so none can be left out or moved. A
// stream of the current version must not report lost data.
void Read(const std::string& bytes, krShapeDepotInt& job) {
  misc::krMemoryIOStream stream;
  stream.Attach(const_cast<char*>(bytes.data()), bytes.size());
  std::vector<misc::krBILostData> lostData;
  krBinInput input(stream, lostData, true);
  input.ReadShapeDepot(job);
  job.calculatedVersionInfo = input.ReadCalculatedVersionInfo();
  input.ReadToolPath(*job.toolPath);
  EXPECT_TRUE(lostData.empty());
}

TEST(krBinInput, JobsComeBackAsTheyWere) {
  for (const auto units : {kMetric, kInch}) {
    test::FullJob job(units);
    const std::string bytes = GetBytes(job.GetInt());
    // The job starts out metric, so in the second round the inches have to come from the stream.
    krShapeDepotInt read(kMetric);
    Read(bytes, read);
    EXPECT_EQ(units, read.params.GetUnits());
    EXPECT_TRUE(bytes == GetBytes(read));
  }
}

TEST(krBinInput, EveryShorterStreamRaises) {
  const std::string bytes = GetBytes(test::FullJob(kMetric).GetInt());
  // Steps of 13 share no factor with 8, so the cuts fall at every offset within a field of eight
  // bytes, not just between fields. Each cut must raise instead of leaving half a job unnoticed.
  for (size_t size = 1; size < bytes.size(); size += 13) {
    krShapeDepotInt job(kMetric);
    EXPECT_THROW(Read(bytes.substr(0, size), job), misc::krException) << size;
  }
}

}  // namespace
