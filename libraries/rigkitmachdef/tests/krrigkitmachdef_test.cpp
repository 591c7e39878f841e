/*
 * Builds small machines in memory and checks how they name, carry, clone, convert and mount their
 * objects. The helpers at the top add an object below a named parent and turn an exception into a
 * short text. Most expectations are about names or about the last column of a matrix, which holds
 * an object's place. The order of the calls matters in many tests: objects are added before or
 * after their carrier moves, and clones are taken before the original changes. The last test needs
 * no machine and looks at exceptions alone.
 */
#include "rigkitmachdef/krrigkitmachdef.h"

#include <gtest/gtest.h>

#include "mathdef/tests/units.h"
#include "misc/tests/scratchfolder.h"
#include "platform/os/messagebox.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/krrigkitmachdefhelper.h"
#include "rigkitmachdef/mkdaxis.h"
#include "rigkitmachdef/mkdgeometry.h"

namespace {

using namespace rigkit;
using misc::krstring;
using Helper = krRigkitMachDefHelper;
using Names = krRigkitMachDef::Names;
using Object = krRigkitMachDef::Object;
using measures::kMetric;

// Adds an object under the parent of that name, or at the top.
template <class T, class... Args>
misc::krAutoPointer<T> Add(krRigkitMachDef& machine, const krstring& name, const krstring& parent,
                           const krstring& magazine, Args... args) {
  // Whatever a class takes between its name and its units goes through args. The machine and the
  // caller then hold the same object, so a test can move an axis through the returned pointer.
  const auto object = misc::MakeAutoPointer<T>(name, args..., kMetric);
  // The parent is sought in the tree that the object goes to: the named magazine, or the main tree
  // without one.
  machine.AddObject(object, parent.IsEmpty() ? Object() : machine.GetObject(parent, magazine), magazine);
  return object;
}
void AddTransform(krRigkitMachDef& machine, const krstring& name, const krstring& parent = {},
                  const krstring& magazine = {}) {
  Add<mkdCoordinateTransform>(machine, name, parent, magazine);
}
template <class T>
void AddBody(krRigkitMachDef& machine, const krstring& name, const krstring& parent = {},
             const krstring& magazine = {}) {
  // The body gets an empty mesh and no file name, as these tests care about places and names.
  Add<T>(machine, name, parent, magazine, mkdGeometry::Mesh(), krstring());
}

// Code and detail of what the action raises, as "48 X".
krstring Failure(const std::function<void()>& action) {
  // Exceptions of other types pass through and fail the test. An empty result means that nothing
  // was raised, which no code can be mistaken for.
  try {
    action();
  } catch (const krRigKitMachDefException& exception) {
    return misc::ToString(exception.GetErrorCode()) + L" " + exception.GetHistory().at(0).second;
  }
  return {};
}

TEST(krRigkitMachDef, NamesAreUniqueAgainstTheMainTree) {
  krRigkitMachDef machine(kMetric, true);
  // Two magazines may share a name, but the main tree shares none with a magazine. So X fits into
  // M2 and M1, and is then refused in the main tree; base is in the main tree and is refused in
  // M3.
  AddTransform(machine, L"X", {}, L"M2");
  AddTransform(machine, L"X", {}, L"M1");
  AddTransform(machine, L"base");
  EXPECT_EQ(Failure([&] { AddTransform(machine, L"X"); }), krstring(L"48 X"));
  EXPECT_EQ(Failure([&] { AddTransform(machine, L"X", {}, L"M1"); }), krstring(L"48 X"));
  EXPECT_EQ(Failure([&] { AddTransform(machine, L"base", {}, L"M3"); }), krstring(L"48 base"));
  // M2 came first, yet the names are sorted. M3 is listed although its one object was refused.
  EXPECT_EQ(machine.GetMagazineNames(), (Names{L"M1", L"M2", L"M3"}));
  // The parent base is in the main tree, not in M3, and so counts as not found.
  EXPECT_EQ(
      Failure([&] { machine.AddObject(machine.GetObject(L"X", L"M1"), machine.GetObject(L"base"), L"M3"); }),
      krstring(L"10 base"));

  EXPECT_TRUE(machine.IsMagazineObject(L"X"));
  EXPECT_FALSE(machine.IsMagazineObject(L"base"));
  EXPECT_FALSE(machine.IsMagazineObject(L"nowhere"));
  EXPECT_EQ(Failure([&] { machine.GetObjectMap(L"M4"); }), krstring(L"176 M4"));
  // An empty name doesn't stand for the main tree here. The detail is empty too, which leaves the
  // blank after the code.
  EXPECT_EQ(Failure([&] { machine.GetMagazineTree({}); }), krstring(L"176 "));
  // Without a magazine the search covers the main tree alone, and X is in M1 and M2.
  EXPECT_EQ(Failure([&] { machine.GetObject(L"X"); }), krstring(L"10 X"));
}

TEST(krRigkitMachDef, RemovesWholeSubtreesAndFindsStocksBesideWorkpieces) {
  krRigkitMachDef machine(kMetric, true);
  AddTransform(machine, L"table");
  AddBody<mkdWorkPiece>(machine, L"part", L"table");
  AddBody<mkdStockGeometry>(machine, L"inner", L"part");
  // The stock inner hangs below the part, not beside it, and doesn't count.
  EXPECT_FALSE(machine.FindStockChild(L"part"));
  AddBody<mkdStockGeometry>(machine, L"stock", L"table");
  AddBody<mkdInitialStock>(machine, L"before", L"table");
  EXPECT_EQ(machine.FindStockChild(L"part")->GetName(), krstring(L"stock"));
  EXPECT_EQ(machine.FindInitialStockChild(L"stock")->GetName(), krstring(L"before"));
  EXPECT_FALSE(machine.FindStockChild(L"nowhere"));
  // What table carries is not beside it, so its stock isn't found.
  EXPECT_FALSE(machine.FindStockChild(L"table"));

  // This takes inner away as well, as it hung below the part.
  machine.RemoveObject(L"part");
  EXPECT_EQ(Helper::GetObjectNames(machine.GetObjectMap(), 0), (Names{L"before", L"stock", L"table"}));
  machine.RemoveObject(L"table");
  EXPECT_TRUE(machine.GetObjectMap().empty());
}

TEST(krRigkitMachDef, ClonesHaveTheirOwnObjects) {
  const ScratchFolder folder;
  folder.Store("a.bin", "bytes");
  krRigkitMachDef machine(kMetric, true);
  const auto axis = Add<mkdTranslationalAxis>(machine, L"X", {}, {}, mkdAxis::Point(1, 0, 0));
  AddBody<mkdWorkPiece>(machine, L"part", L"X");
  AddTransform(machine, L"spare", {}, L"M");
  machine.AddReferencedFile(folder.Path("a.bin"));
  // A file that can't be found is left out without an exception, which is why the clones have one
  // file and not two.
  machine.AddReferencedFile(folder.Path("missing.bin"));
  machine.SetName(L"mill");

  krGenericPostDef post;
  // The units are set before the transform is filled in, so its 1 means one inch. The machine is
  // metric and turns it into 25.4 on taking it over.
  post.ChangeUnits(measures::krUnitsFactory::Inch);
  post.transforms[L"part"].SetTranslation({1, 0, 0});
  machine.SetPostDefinitions({post});
  EXPECT_EQ(machine.GetPostDefinitions()[0].transforms.at(L"part")(0, 3), 25.4);

  // Both are taken while X stands at its start, so the 7 that follows must not reach them.
  const auto copy = machine.Clone(), still = machine.CloneUnattached();
  axis->SetValue(7);
  for (const auto& clone : {copy, still}) {
    EXPECT_EQ(clone->GetName(), krstring(L"mill"));
    EXPECT_EQ(clone->GetObject(L"part")->GetCoordinateSystem(), mkdKinematicObject::Matrix());
    EXPECT_EQ(clone->GetObject(L"spare", L"M")->GetName(), krstring(L"spare"));
    EXPECT_EQ(*clone->GetReferencedFiles().at(folder.Path("a.bin")), "bytes");
    EXPECT_EQ(clone->GetReferencedFiles().size(), 1u);
    // Each clone moves its own axis. In the attached one the part follows to 3; in the other it
    // stays at 0, and the original keeps its 7.
    clone->GetObject(L"X").DynamicCast<mkdAxis>()->SetValue(3);
  }
  EXPECT_EQ(copy->GetObject(L"part")->GetCoordinateSystem()(0, 3), 3);
  EXPECT_EQ(still->GetObject(L"part")->GetCoordinateSystem()(0, 3), 0);
  EXPECT_EQ(machine.GetObject(L"part")->GetCoordinateSystem()(0, 3), 7);
  copy->ChangeUnits(measures::krUnitsFactory::Inch);
  EXPECT_DOUBLE_EQ(copy->GetPostDefinitions()[0].transforms.at(L"part")(0, 3), 1);
  // The axis was added without limits, and its upper one was 1000 in metric units.
  EXPECT_DOUBLE_EQ(copy->GetObject(L"X").DynamicCast<mkdAxis>()->GetMaxValue(), 1000 / 25.4);
}

// Whichever of two axes is converted first.
TEST(krRigkitMachDef, TurnedObjectsKeepTheirPlaceInOtherUnits) {
  using Matrix = mkdKinematicObject::Matrix;
  for (const bool isFirst : {false, true}) {
    krRigkitMachDef machine(kMetric, true);
    // A sorts before B and C after it. In a map ordered by name the carrying axis thus comes first
    // in one round and second in the other.
    const krstring outer = isFirst ? L"A" : L"C";
    const auto tilt =
        Add<mkdRotationalAxis>(machine, outer, {}, {}, mkdAxis::Point(1, 0, 0), mkdAxis::Point(0, 254, 0));
    const auto table =
        Add<mkdRotationalAxis>(machine, L"B", outer, {}, mkdAxis::Point(0, 0, 1), mkdAxis::Point(508, 0, 0));
    AddBody<mkdWorkPiece>(machine, L"part", L"B");
    const auto part = machine.GetObject(L"part");
    // A pure turn contains no length, so a change of units must leave it as it is. Working the
    // place out again from the axes would lose it.
    Matrix turned;
    turned.SetRotationAroundAxis({0, 0, 1}, 30);
    part->SetCoordinateSystem(turned);  // by the host
    machine.ChangeUnits(measures::krUnitsFactory::Inch);
    EXPECT_EQ(part->GetCoordinateSystem(), turned);
    machine.ChangeUnits(kMetric);

    tilt->SetValue(90);
    table->SetValue(90);
    const Matrix before = part->GetCoordinateSystem();
    machine.ChangeUnits(measures::krUnitsFactory::Inch);
    // Just the last column holds lengths; the turn is the same in both units.
    for (int row = 0; row < 3; ++row)
      EXPECT_NEAR(part->GetCoordinateSystem()(row, 3), before(row, 3) / 25.4, 1e-4);
    // This makes sure that there is a distance to convert. The table's quarter turn about x = 508
    // takes the origin to that x, and the outer axis turns about x and doesn't change it. In
    // inches it is 20.
    EXPECT_NEAR(std::abs(before(0, 3)), 508, 1e-3);
  }
}

TEST(krRigkitMachDef, CollisionPairsKeepOnlyMainTreeObjects) {
  std::vector<std::wstring> warnings;
  // The handler catches the text that would stand in a message box, and its result serves as the
  // user's answer.
  os::SetMessageBoxHandler([&](const std::wstring& text, const std::wstring&, uint32_t) {
    warnings.push_back(text);
    return 1;
  });
  krRigkitMachDef machine(kMetric, true);
  AddTransform(machine, L"base");
  AddTransform(machine, L"spare", {}, L"M");
  // The magazine object spare is dropped with a warning, and the group goes on with base alone.
  machine.AddCollisionGroup(L"a", {L"base", L"spare"}, {L"base"});
  machine.AddCollisionGroup(L"b", {L"base"}, {L"nowhere"});
  machine.AddCollisionGroup(L"c", {}, {});
  // With the last argument set, an unknown name is kept and brings no warning: there are two
  // warnings in all, from a and b.
  machine.AddCollisionGroup(L"d", {L"nowhere"}, {}, true);
  // The handler refers to a local variable and must not outlive this test.
  os::SetMessageBoxHandler({});

  // The lines below index into the list, so a wrong count has to end the test here.
  ASSERT_EQ(warnings.size(), 2u);
  EXPECT_TRUE(warnings[0].starts_with(L"Magazine based object (spare) can't be used"));
  EXPECT_EQ(warnings[1], L"Undefined collision object: nowhere");
  const auto& groups = machine.GetCollisionGroups();
  ASSERT_EQ(groups.size(), 3u);
  EXPECT_EQ(groups.at(L"a").group1, Names{L"base"});
  EXPECT_EQ(groups.at(L"d").group1, Names{L"nowhere"});
}

TEST(krRigkitMachDefHelper, FindsToolsAndWorkpieces) {
  const struct {
    Names workpieces;
    krstring preferred;
  } cases[] = {{{L"werkstueck", L"workpiece"}, L"workpiece"},
               {{L"a", L"werkstueck"}, L"werkstueck"},
               {{L"b", L"a"}, L"a"},
               {{}, L""}};
  for (const auto& test : cases) {
    krRigkitMachDef machine(kMetric, false);
    for (const krstring& name : test.workpieces) AddBody<mkdWorkPiece>(machine, name);
    EXPECT_EQ(Helper::GetWorkpieceObjectName(machine.GetObjectMap()), test.preferred);
  }
}

// base carries Z, which carries C with part; and the fixed arm with mount.
TEST(krRigkitMachDefHelper, AnswersWhatCarriesWhat) {
  krRigkitMachDef machine(kMetric, true);
  AddTransform(machine, L"base");
  Add<mkdTranslationalAxis>(machine, L"Z", L"base", {}, mkdAxis::Point(0, 0, 1));
  Add<mkdRotationalAxis>(machine, L"C", L"Z", {}, mkdAxis::Point(0, 0, 1), mkdAxis::Point());
  AddBody<mkdWorkPiece>(machine, L"part", L"C");
  AddTransform(machine, L"arm", L"base");
  Add<mkdMountAdapter>(machine, L"mount", L"arm", {});
  AddBody<mkdWorkPiece>(machine, L"blank", L"base");
  const auto& objects = machine.GetObjectMap();

  Names carriers;
  // The mask leaves out base, which is a transform. The order runs from the outermost carrier
  // inwards.
  for (const Object& object : Helper::CollectAncestors(machine, L"part", TranslationalAxis | RotationalAxis))
    carriers.push_back(object->GetName());
  EXPECT_EQ(carriers, (Names{L"Z", L"C"}));
  EXPECT_EQ(Helper::GetParentTransform(machine, L"mount")->GetName(), krstring(L"arm"));
  // The part hangs on the axis C. The search looks at the direct parent and doesn't go on up to
  // base, though that is a transform.
  EXPECT_FALSE(Helper::GetParentTransform(machine, L"part"));
  EXPECT_FALSE(Helper::GetParentObject(machine, L"base"));
  EXPECT_TRUE(Helper::IsInSubtree(objects, L"Z", L"part"));
  // An object belongs to its own subtree, but a name that doesn't exist belongs to none.
  EXPECT_TRUE(Helper::IsInSubtree(objects, L"Z", L"Z"));
  EXPECT_FALSE(Helper::IsInSubtree(objects, L"part", L"Z"));
  EXPECT_FALSE(Helper::IsInSubtree(objects, L"nowhere", L"nowhere"));
  // Each branch is followed to its end before the next: Z was added before blank, so the part deep
  // below Z comes first.
  EXPECT_EQ(Helper::CollectDescendantNames(objects, L"base", WorkPiece), (Names{L"part", L"blank"}));
  EXPECT_EQ(Helper::FindDescendantOfType(objects, L"base", WorkPiece), krstring(L"part"));
  // Here just the direct children count, and part is two levels further down.
  EXPECT_EQ(Helper::FindChildOfType(objects, L"base", WorkPiece), krstring(L"blank"));
  EXPECT_EQ(Helper::GetWorkpieceOfObject(objects, L"Z"), krstring(L"part"));
  // The arm carries the mount and no workpiece, and this raises rather than giving an empty name.
  EXPECT_EQ(Failure([&] { Helper::GetWorkpieceOfObject(objects, L"arm"); }), krstring(L"178 arm"));
}

TEST(krRigkitMachDefHelper, MountsOneMagazineAfterTheOther) {
  krRigkitMachDef machine(kMetric, true);
  const auto adapter = Add<mkdMountAdapter>(machine, L"mount", {}, {});
  AddTransform(machine, L"holder", {}, L"M1");
  AddTransform(machine, L"insert", L"holder", L"M1");
  AddTransform(machine, L"head", {}, L"M2");
  Helper::MountMagazine(machine, L"mount", L"M1");
  // The magazine's own shape is kept: insert hangs on holder, and not straight on the mount.
  EXPECT_EQ(machine.FindObjectPosition(L"insert").parent->object->GetName(), krstring(L"holder"));
  // An unknown magazine is refused before the mounted one is taken down, so insert is still there.
  EXPECT_EQ(Failure([&] { Helper::MountMagazine(machine, L"mount", L"M3"); }), krstring(L"176 M3"));
  EXPECT_TRUE(machine.ObjectExists(L"insert"));

  Helper::MountMagazine(machine, L"mount", L"M2");
  // Holder and insert are gone. The name head is now in the main tree and in M2 at once, which
  // AddObject would refuse.
  EXPECT_EQ(Helper::GetObjectNames(machine.GetObjectMap(), 0), (Names{L"head", L"mount"}));
  mkdKinematicObject::Matrix moved;
  moved.SetTranslation({1, 2, 3});
  adapter->SetCoordinateSystem(moved);
  EXPECT_EQ(machine.GetObject(L"head")->GetCoordinateSystem(), moved);
  // The magazine's own object stands where it was made, untouched by mounting and moving.
  EXPECT_EQ(machine.GetObject(L"insert", L"M1")->GetCoordinateSystem(), mkdKinematicObject::Matrix());
  // An unknown mount is passed over without an exception.
  Helper::MountMagazine(machine, L"nowhere", L"M1");
}

// X stands at 50, and carries the turned table with the part and the mount.
TEST(krRigkitMachDef, NewObjectsGoWhereTheirCarrierStands) {
  krRigkitMachDef machine(kMetric, true);
  const auto slide = Add<mkdTranslationalAxis>(machine, L"X", {}, {}, mkdAxis::Point(1, 0, 0));
  // The axes get their values before the part and the mount are added. A new object can't wait for
  // the next move, but has to take its carrier's place at once.
  slide->SetValue(50);
  Add<mkdRotationalAxis>(machine, L"C", L"X", {}, mkdAxis::Point(0, 0, 1), mkdAxis::Point(10, 0, 0))
      ->SetValue(90);
  AddBody<mkdWorkPiece>(machine, L"part", L"C");
  Add<mkdMountAdapter>(machine, L"mount", L"C", {});
  const auto getOrigin = [&](const krstring& name) {
    // The object's place is where its matrix takes the zero point.
    return mkdAxis::Point().Transform(machine.GetObject(name)->GetCoordinateSystem());
  };
  // The table turns (0, 0) about (10, 0) to (10, -10).
  EXPECT_EQ(getOrigin(L"part"), mkdAxis::Point(60, -10, 0));

  // What the host has placed stays until it is moved.
  const auto clamp = misc::MakeAutoPointer<mkdFixture>(L"clamp", mkdGeometry::Mesh(), krstring(), kMetric);
  krRigkitMachDef::Matrix placed;
  placed.SetTranslation({1, 2, 3});
  clamp->SetCoordinateSystem(placed);
  // X stands at 50, but an object that comes with a matrix of its own isn't put there.
  machine.AddObject(clamp, machine.GetObject(L"X"));
  EXPECT_EQ(clamp->GetCoordinateSystem(), placed);

  // Heads are changed: the first one comes back from where it stood.
  AddTransform(machine, L"head", {}, L"M1");
  AddTransform(machine, L"tip", L"head", L"M1");
  AddTransform(machine, L"other", {}, L"M2");
  Helper::MountMagazine(machine, L"mount", L"M1");
  // In its magazine the head stood at zero. On the mount both it and its tip are taken to 50 + 10
  // = 60.
  EXPECT_EQ(getOrigin(L"tip"), mkdAxis::Point(60, -10, 0));
  Helper::MountMagazine(machine, L"mount", L"M2");
  // X moves while M1 is off the machine. On its return the head must be at 20 + 10 = 30 and not at
  // the 60 of its first visit.
  slide->SetValue(20);
  Helper::MountMagazine(machine, L"mount", L"M1");
  for (const wchar_t* name : {L"head", L"tip", L"part"})
    EXPECT_EQ(getOrigin(name), mkdAxis::Point(30, -10, 0)) << misc::ToNarrowString(krstring(name));
}

TEST(krRigKitMachDefException, TellsPlaceAndCauseInOrder) {
  // Each exception takes its cause as the last argument, which makes a chain of three.
  const misc::krException earliest(5, L"earliest"), earlier(7, L"earlier", &earliest);
  const krRigKitMachDefSemanticException placed(L"axis", L"X", &earlier);
  EXPECT_EQ(placed.GetErrorCode(), 70u);
  EXPECT_EQ(placed.GetMessage(),
            krstring(L"Semantic error occurred while parsing machine definition under node "));
  // The pieces that tell the place come first, then the causes from the nearest to the earliest.
  // The message of the outer exception isn't repeated in its history.
  const misc::krException::History history{{0, L" <"},     {0, L"axis"},    {0, L">, ID - \" "}, {0, L"X"},
                                           {0, L" \" : "}, {7, L"earlier"}, {5, L"earliest"}};
  EXPECT_EQ(placed.GetHistory(), history);
  EXPECT_EQ(krRigKitMachDefException(177).GetMessage(), krstring(L"Visiting abstract class not allowed."));
  // A code without a text gives an empty message and doesn't raise.
  EXPECT_EQ(krRigKitMachDefException(2).GetMessage(), krstring());
  // The first entry gives the code, while the message is the bare name from the second.
  const krRigKitMachDefException joined({{62, L"Couldn't access file "}, {0, L"a.stl"}, {63, L" in "}});
  EXPECT_EQ(joined.GetErrorCode(), 62u);
  EXPECT_EQ(joined.GetMessage(), krstring(L"a.stl"));
}

}  // namespace
