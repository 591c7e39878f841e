// A machine tool: its kinematics, magazines of tools and workpieces, and what its file says beside them.
//
// Objects are known by their names. The main tree is the machine itself and has the empty magazine name;
// every magazine has a tree of its own. Names of main tree objects are unique in the whole definition, those
// of a magazine only against the main tree and in the magazine.
//
// Unknown objects raise 10, unknown magazines 176, and taken names 48, each as a
// krRigKitMachDefSemanticException with the name.
#pragma once

#include <map>
#include <set>

#include "post/krgenericpostdef.h"
#include "rigkitmachdef/krobjgettype.h"
#include "rigkitmachdef/mkdkinematictree.h"

namespace rigkit {

// Source code that prepares toolpaths for the machine.
struct krRigKitPreprocessor {
  misc::krstring fileName;  // full path
  misc::krstring instance;  // the variable that holds it
  bool isInserter = false;
};

class KR_EXPORT krRigkitMachDef : public measures::krMeasurable {
 public:
  using Units = measures::krUnitsFactory::Units;
  using Matrix = mkdKinematicObject::Matrix;
  using Object = misc::krAutoPointer<mkdKinematicObject>;
  using Names = std::vector<misc::krstring>;

  struct ObjectEntry {
    krObjType typeBit;
    mkdKinematicNode* position;
  };
  using ObjectMap = std::map<misc::krstring, ObjectEntry>;

  // Objects of the first group must not collide with objects of the second.
  struct pairCollisionGroup {
    misc::krstring name;
    Names group1, group2;
  };

  // In an attached definition objects move all that they carry.
  krRigkitMachDef(Units units, bool attach);
  krRigkitMachDef(const krRigkitMachDef&) = delete;

  // Converts every object and post-processor definition by itself. The view transform stays as it is.
  void Scale(Units units, const double& factor) override;
  misc::krAutoPointer<krRigkitMachDef> Clone(bool withoutGeometry = false) const;
  // For working out kinematics: a copy without geometry whose objects stand still when others are moved.
  // Their coordinate systems are those in the object that carries them.
  misc::krAutoPointer<krRigkitMachDef> CloneUnattached() const;

  const misc::krstring& GetName() const { return data_.name; }
  void SetName(const misc::krstring& name) { data_.name = name; }
  const misc::krstring& GetController() const { return data_.controller; }
  void SetController(const misc::krstring& controller) { data_.controller = controller; }
  const Matrix& GetViewTransform() const { return data_.viewTransform; }
  void SetViewTransform(const Matrix& matrix) { data_.viewTransform = matrix; }
  // Of the file format: the one that the definition was read from, and the newest.
  float GetVersion() const { return data_.version; }
  void SetVersion(float version) { data_.version = version; }
  static float GetCurrentVersion() { return 1.8f; }

  const std::vector<krRigKitPreprocessor>& GetPreprocessors() const { return data_.preprocessors; }
  // Keeps its source, as AddReferencedFile does.
  void AddPreprocessor(const krRigKitPreprocessor& preprocessor);

  // Replaces a pair of the same name. Names that can't take part are left out with a warning to the user, and
  // so is the pair when that empties one of its groups. skipCheck takes all names as they are.
  void AddCollisionGroup(const misc::krstring& name, const Names& group1, const Names& group2,
                         bool skipCheck = false);
  const std::map<misc::krstring, pairCollisionGroup>& GetCollisionGroups() const {
    return data_.collisionGroups;
  }

  // Of the machine's post-processors. They are converted into the definition's units.
  void SetPostDefinitions(const std::vector<krGenericPostDef>& definitions);
  const std::vector<krGenericPostDef>& GetPostDefinitions() const { return data_.postDefinitions; }

  // Files that the definition names and that can't be made again from its objects. Their bytes are kept from
  // now on, as the files may be gone when the definition is written. Letters may differ in case. A missing
  // file is passed over, also if it turns up later: the user was never told that the machine would take it.
  void AddReferencedFile(const misc::krstring& path);
  using FileBytes = misc::krAutoPointer<const std::string>;
  // By full path.
  const std::map<misc::krstring, FileBytes>& GetReferencedFiles() const { return data_.referencedFiles; }
  // The bytes that were kept of a file, else those that it has now. Empty for a missing file, and for one
  // that was missing when it was added.
  FileBytes GetFileBytes(const misc::krstring& path) const;

  // In ascending order.
  Names GetMagazineNames() const;
  const ObjectMap& GetObjectMap(const misc::krstring& magazine = {}) const;
  const mkdKinematicTree& GetKinematicTree(const misc::krstring& magazine = {}) const;
  // The same, but the empty name raises too.
  const mkdKinematicTree& GetMagazineTree(const misc::krstring& magazine) const;

  bool ObjectExists(const misc::krstring& name, const misc::krstring& magazine = {}) const;
  // False for what the main tree holds too.
  bool IsMagazineObject(const misc::krstring& name) const;
  // Whether AddObject would take an object of this name.
  bool IsNameFree(const misc::krstring& name, const misc::krstring& magazine = {}) const;
  mkdKinematicNode& FindObjectPosition(const misc::krstring& name, const misc::krstring& magazine = {}) const;
  const Object& GetObject(const misc::krstring& name, const misc::krstring& magazine = {}) const;
  // The first stock, or initial stock, among the object and its siblings; empty without one. FindStockChild
  // is empty for an unknown object too.
  Object FindStockChild(const misc::krstring& name, const misc::krstring& magazine = {}) const;
  Object FindInitialStockChild(const misc::krstring& name, const misc::krstring& magazine = {}) const;

  // Adds the last child of the parent, which is found by its name, or a top object when that is empty. A
  // missing magazine is made. In an attached definition the object goes where its carrier stands, unless it
  // has a coordinate system of its own: that stays until the carrier moves.
  void AddObject(const Object& object, const Object& parent = {}, const misc::krstring& magazine = {});
  // The same, but the name has to be free only in the tree itself.
  void InsertObject(const Object& object, const Object& parent = {}, const misc::krstring& magazine = {});
  // With all that the object carries.
  void RemoveObject(const misc::krstring& name, const misc::krstring& magazine = {});

 private:
  struct KinematicModule {
    misc::krAutoPointer<mkdKinematicTree> tree;
    ObjectMap objects;
  };
  // What copies take over as it is.
  struct Data {
    misc::krstring name, controller;
    Matrix viewTransform;
    float version = GetCurrentVersion();
    std::vector<krRigKitPreprocessor> preprocessors;
    std::map<misc::krstring, pairCollisionGroup> collisionGroups;
    std::vector<krGenericPostDef> postDefinitions;
    std::map<misc::krstring, FileBytes> referencedFiles;
    std::set<misc::krstring> missingFiles;
  };

  misc::krAutoPointer<krRigkitMachDef> Clone(bool withoutGeometry, bool attach) const;
  const KinematicModule& GetModule(const misc::krstring& magazine) const;
  KinematicModule& MakeModule(const misc::krstring& magazine);
  Object FindSibling(const misc::krstring& name, const misc::krstring& magazine, krObjType type) const;
  bool CheckCollisionObject(const misc::krstring& name) const;

  bool attach_;
  std::map<misc::krstring, KinematicModule> modules_;  // the main tree's is always there
  Data data_;
};

}  // namespace rigkit
