// Every role of a job and of its groups, and the lists.
#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "mathdef/tests/units.h"
#include "misc/tests/getfailure.h"
#include "shapedepot/krshapedepot.h"

namespace {

using measures::kMetric;

// Geometry of any kind from which a number can be read back.
void Make(int number, krMeshArray& meshes) {
  // A number of 0 adds nothing, which leaves an array without meshes; the test of workpieces needs
  // such an array.
  for (int i = 0; i < number; ++i) meshes.AddMesh(cadcam::test::MakeTorus(4, 4));
}
void Make(int number, krCurvArray& curves) {
  // The curves carry no geometry of their own, since only their count is read back.
  for (int i = 0; i < number; ++i) curves.AddCurve(krCurve(krCurveInt()));
}
void Make(int number, krSurfArray& surfaces) {
  for (int i = 0; i < number; ++i) surfaces.AddSurface(krSurface(krSurfaceInt()));
}
void Make(int number, krPointList& points) {
  points.resize(number);
}

void Make(int number, krDynParamStores& stores) {
  stores.assign(number, krDynParamStore(krDynParamDescriptor(L"Lens")));
}

// Geometry can't be deduced from an int, so callers name it, as in Make<krMeshArray>(2). The type
// of the local variable then picks one of the overloads above, and a type without such an overload
// needs a specialization of its own.
template <class Geometry>
Geometry Make(int number) {
  Geometry geometry;
  Make(number, geometry);
  return geometry;
}
// A single curve has no count, so the number becomes its length: a straight line of degree 1 from
// the origin to x = number. Make<krCurve>(2) is 2 long, and GetNumber gives the 2 back.
template <>
krCurve Make(int number) {
  return krCurve({{0, 0, 0}, {double(number), 0, 0}}, {1, 1}, 1, {0, 0, 1, 1});
}

int GetNumber(const krCurve& curve) {
  // The cast cuts off the fraction, so this relies on a length that doesn't come out slightly
  // below the whole number.
  return int(curve.Length());
}
int GetNumber(const krPointList& points) {
  return int(points.size());
}
int GetNumber(const krDynParamStores& stores) {
  return int(stores.size());
}
// Taken by the arrays that have Size(); for the types above, the overloads that aren't templates
// win.
template <class Geometry>
int GetNumber(const Geometry& geometry) {
  return int(geometry.Size());
}

// The operations of one role of an owner.
template <class Owner, class Geometry>
struct Role {
  // KR_CHECK fills these four by position, so their order must match the braces there. What get
  // returns is tested like a pointer for presence before it is dereferenced.
  bool (Owner::*isPresent)() const;
  krRole<Geometry> (Owner::*get)() const;
  void (Owner::*set)(const Geometry&);
  void (Owner::*remove)();
};

// What was read from an owner stays as it was, whatever happens to the owner and its copies.
template <class Owner, class Geometry>
void CheckRole(const Owner& empty, const Role<Owner, Geometry>& role) {
  // Declared outside the block so that it outlives both the owner and the copy; the last check
  // reads it after they are destroyed.
  krRole<Geometry> before;
  {
    Owner owner = empty;
    EXPECT_FALSE((owner.*role.isPresent)());
    EXPECT_FALSE((owner.*role.get)());
    (owner.*role.set)(Make<Geometry>(1));
    // An assertion, because the reads below dereference the role. It leaves this function only, so
    // the remaining roles are still checked.
    ASSERT_TRUE((owner.*role.isPresent)());
    before = (owner.*role.get)();

    // From here the two must part: the copy goes to 2 while the owner still reads 1, then the
    // owner loses the role while the copy keeps its 2.
    Owner copy = owner;
    (copy.*role.set)(Make<Geometry>(2));
    EXPECT_EQ(1, GetNumber(*(owner.*role.get)()));
    (owner.*role.remove)();
    EXPECT_FALSE((owner.*role.isPresent)());
    ASSERT_TRUE((copy.*role.isPresent)());
    EXPECT_EQ(2, GetNumber(*(copy.*role.get)()));
  }
  EXPECT_EQ(1, GetNumber(*before));
}

// Needs a type Owner and an object empty in the scope where it is expanded. The names of three
// methods are pasted together from Role_, so WallSurfaces gives GetWallSurfaces, SetWallSurfaces
// and RemoveWallSurfaces; the query for presence is passed separately because it doesn't follow
// that pattern. The braces end the trace with its role.
#define KR_CHECK(Role_, Type, IsPresent)                                                            \
  {                                                                                                 \
    SCOPED_TRACE(#Role_);                                                                           \
    CheckRole<Owner, Type>(                                                                         \
        empty, {&Owner::IsPresent, &Owner::Get##Role_, &Owner::Set##Role_, &Owner::Remove##Role_}); \
  }
// The block lets Owner and empty hide those of the job around it. ROLES is itself a macro, which
// expands KR_CHECK for the roles of that group.
#define KR_CHECK_GROUP(Group, ROLES) \
  {                                  \
    using Owner = Group;             \
    const Owner empty;               \
    ROLES(KR_CHECK)                  \
  }

TEST(GeometryRoles, WhatWasReadStaysAsItWas) {
  using Owner = krShapeDepot;
  // A job is constructed with units, unlike the groups, so it can't go through KR_CHECK_GROUP.
  const Owner empty(kMetric);
  KR_GEOMETRY_ROLES(KR_CHECK)
  KR_CHECK_GROUP(krImpellerGeos, KR_IMPELLER_ROLES)
  KR_CHECK_GROUP(krSawMachiningGeos, KR_SAW_MACHINING_ROLES)
  KR_CHECK_GROUP(krOpticGeos, KR_OPTIC_ROLES)
  KR_CHECK_GROUP(krAdditiveGeos, KR_ADDITIVE_ROLES)
  KR_CHECK_GROUP(krRotaryMachiningGeos, KR_ROTARY_MACHINING_ROLES)
  KR_CHECK_GROUP(krSpeedShapeGeos, KR_SPEED_SHAPE_ROLES)
  KR_CHECK_GROUP(krPocketMachiningCycleGeos, KR_POCKET_MACHINING_CYCLE_ROLES)
}

TEST(GeometryRoles, GroupsOfACopyAreItsOwn) {
  krRotaryMachiningGeos shaft;
  shaft.SetWallSurfaces(Make<krMeshArray>(1));
  krShapeDepot job(kMetric);
  job.SetRotaryMachiningGeos(shaft);
  const krShapeDepot copy = job;
  // An empty group replaces the one with the wall surfaces. It comes after the copy was made, so a
  // group shared between the two would lose its surfaces in both.
  job.SetRotaryMachiningGeos({});
  EXPECT_FALSE(job.GetRotaryMachiningGeos().AreWallSurfacesPresent());
  EXPECT_TRUE(copy.GetRotaryMachiningGeos().AreWallSurfacesPresent());
}

constexpr const char* kBadIndex = "2012 Index out of bounds";

TEST(GeometryLists, AnEmptiedEntryKeepsItsPlace) {
  krShapeDepot job(kMetric);
  // Here an empty list rejects even index 0, whereas the list of pocket curves below accepts any
  // index while it is empty.
  EXPECT_EQ(kBadIndex, GetFailure([&] { job.AreFixtureSurfacePresent(0); }));
  job.SetFixtureSurfaces({Make<krMeshArray>(1), Make<krMeshArray>(2), Make<krMeshArray>(3)});
  // Remove empties the entry and keeps its place, so the count stays at 3 and the entry behind it
  // keeps index 2.
  job.RemoveFixtureSurface(1);
  const krShapeDepot copy = job;
  ASSERT_EQ(3u, copy.GetFixtureSurfacesCount());
  EXPECT_FALSE(copy.AreFixtureSurfacePresent(1));
  EXPECT_FALSE(copy.GetFixtureSurface(1));
  EXPECT_FALSE(copy.GetFixtureSurfaces()[1]);
  EXPECT_TRUE(copy.AreFixtureSurfacesPresent());

  // Delete takes the place away as well: of the meshes 1, none and 3 there remain 1 and 3, so
  // index 1 now holds the 3.
  job.DeleteFixtureSurface(1);
  ASSERT_EQ(2u, job.GetFixtureSurfacesCount());
  EXPECT_EQ(3, GetNumber(*job.GetFixtureSurface(1)));
  // With two entries left, 2 is the first index out of bounds. Setting is among the actions
  // because it must not lengthen the list.
  for (const auto& action : std::vector<std::function<void()>>{
           [&] { job.SetFixtureSurface({}, 2); }, [&] { job.RemoveFixtureSurface(2); },
           [&] { job.DeleteFixtureSurface(2); }, [&] { job.GetFixtureSurface(2); }})
    EXPECT_EQ(kBadIndex, GetFailure(action));
  // Both places remain but hold nothing. The list as a whole counts as present only while some
  // entry is filled, as it was in the copy above.
  job.RemoveFixtureSurface(0);
  job.RemoveFixtureSurface(1);
  EXPECT_FALSE(job.AreFixtureSurfacesPresent());
}

TEST(GeometryLists, NothingIsWrongWithAnEmptyPocketList) {
  krShapeDepot job(kMetric);
  EXPECT_FALSE(job.ArePocketBossDriveCurvesGroupPresent(5));
  EXPECT_FALSE(job.GetPocketBossDriveCurvesGroup(5));
  job.RemovePocketBossDriveCurvesGroup(5);
  job.DeletePocketBossDriveCurvesGroup(5);

  job.AddPocketBossDriveCurvesGroup(Make<krCurvArray>(1));
  // The emptied entry still makes the list count as present, which differs from the fixture
  // surfaces. Since the list is no longer empty, index 1 is now an error.
  job.RemovePocketBossDriveCurvesGroup(0);
  EXPECT_TRUE(job.ArePocketBossDriveCurvesPresent());
  EXPECT_FALSE(job.ArePocketBossDriveCurvesGroupPresent(0));
  // The query throws std::out_of_range, while the getter reports the message of kBadIndex; callers
  // that handle one don't automatically handle the other.
  EXPECT_THROW(job.ArePocketBossDriveCurvesGroupPresent(1), std::out_of_range);
  EXPECT_EQ(kBadIndex, GetFailure([&] { job.GetPocketBossDriveCurvesGroup(1); }));
}

TEST(krAdditiveGeos, AWorkpieceWithoutMeshesIsNotThere) {
  krAdditiveGeos geos;
  // The first workpiece is in the list but has no meshes, so it counts as absent just like the one
  // cleaned next. Neither gives up its place, which makes 3 the first bad index.
  geos.SetWorkpieces({Make<krMeshArray>(0), Make<krMeshArray>(1), Make<krMeshArray>(1)});
  geos.CleanWorkpiece(2);
  EXPECT_FALSE(geos.AreWorkpieceToIndexPresent(0));
  EXPECT_TRUE(geos.AreWorkpieceToIndexPresent(1));
  EXPECT_FALSE(geos.AreWorkpieceToIndexPresent(2));
  EXPECT_EQ(kBadIndex, GetFailure([&] { geos.AreWorkpieceToIndexPresent(3); }));
  EXPECT_TRUE(geos.AreWorkpiecesPresent());
  // Unlike RemoveFixtureSurface, this takes the entry out: the count drops from 3 to 2, and the
  // two left have no meshes.
  geos.RemoveWorkpiece(1);
  EXPECT_EQ(2u, geos.GetWorkpiecesCount());
  EXPECT_FALSE(geos.AreWorkpiecesPresent());
}

TEST(krAdditiveGeos, PatternsAreCopies) {
  const auto pattern = misc::MakeAutoPointer<krAdditiveMeshInfillPattern>();
  pattern->SetMesh(misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(4, 4)));
  krAdditiveGeos geos;
  // The same pattern goes in twice around an empty pointer, which must stay empty and keep its
  // place.
  geos.SetMeshInfillPatterns({pattern, {}, pattern});
  // Neither the pattern handed in nor one handed out may lead back to what is stored, so both lose
  // their mesh here and the stored one must keep its own.
  pattern->SetMesh({});
  geos.GetMeshInfillPatterns()[0]->SetMesh({});

  const krAdditiveGeos copy = geos;
  geos.RemoveMeshInfillPatterns();
  const auto patterns = copy.GetMeshInfillPatterns();
  ASSERT_EQ(3u, patterns.size());
  // The torus has 4 by 4 quads of two triangles each, hence 32.
  EXPECT_EQ(32u, patterns[0]->GetMesh()->GetTriangles().size());
  EXPECT_FALSE(patterns[1]);
}

TEST(krResearchGeos, ChangesReachTheGeometryButNoCopy) {
  krResearchCurves record;
  record.SetName(L"rail");
  record.SetCurves(Make<krCurvArray>(2));
  krResearchGeos geos;
  // This is the live array of geos and not a snapshot: what is added or erased through it shows up
  // in geos.
  const auto array = geos.GetResearchCurvesArray();
  array->AddResearchCurves(record);
  krResearchGeos copy = geos, assigned;
  assigned = geos;
  copy.GetResearchCurvesArray()->Clear();
  assigned.GetResearchCurvesArray()->GetResearchCurves(0)->SetName(L"another");  // a copy of the record
  // Added after both copies were made, so the sizes must differ: 2 in geos, 0 in the cleared copy
  // and 1 in the assigned one.
  array->AddResearchCurves({});

  EXPECT_EQ(2u, geos.GetResearchCurvesArray()->Size());
  EXPECT_EQ(0u, copy.GetResearchCurvesArray()->Size());
  ASSERT_EQ(1u, assigned.GetResearchCurvesArray()->Size());
  EXPECT_EQ(L"rail", assigned.GetResearchCurvesArray()->GetResearchCurves(0)->GetName());
  EXPECT_EQ(2, GetNumber(*assigned.GetResearchCurvesArray()->GetResearchCurves(0)->GetCurves()));

  // The source and the target are the same array, so setting it must neither clear it before
  // reading nor cut its tie to geos.
  geos.SetResearchCurvesArray(*array);  // which still belongs to the geometry
  array->EraseResearchCurves(0);
  EXPECT_EQ(1u, geos.GetResearchCurvesArray()->Size());
  // Erasing the first record moved the empty one, added without curves, to index 0.
  EXPECT_FALSE(array->GetResearchCurves(0)->AreCurvesPresent());
  EXPECT_EQ("0 krResearchCurvesArrayInt::SetResearchCurves -> invalid index",
            GetFailure([&] { array->SetResearchCurves(record, 1); }));
  EXPECT_EQ("0 krResearchPointsArrayInt::GetResearchPoints -> invalid index",
            GetFailure([&] { geos.GetResearchPointsArray()->GetResearchPoints(0); }));
}

}  // namespace
