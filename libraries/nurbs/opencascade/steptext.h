// The entities of a STEP file, without those that lead to a missing or a broken one.
//
// The modeller's reader takes any other entity for one that is missing, and follows references that are null.
#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace kit::exchange {

class StepText {
 public:
  // Leaves out what leads to an entity that isn't there, back to itself, or to more than the modeller can
  // take. Shells and shapes go on without the faces and solids that this costs them.
  explicit StepText(std::string text);

  // The same for broken entities. Shells and shapes that hold what can't be an element of theirs lose only
  // that. False when nothing changes.
  bool LeaveOut(const std::vector<int>& broken, const std::unordered_set<int>& noElements);

  const std::string& Get() const { return text_; }
  // The numbers of those that shells have in the file, also of missing ones.
  const std::unordered_set<int>& GetFaces() const { return faces_; }
  // False when anything was left out.
  bool IsWhole() const;
  // Of parts in an assembly: those that aren't there any more, or don't say of which part they are.
  size_t CountLostPlacements() const;

 private:
  struct Reference {
    int number = 0;
    size_t position = 0, length = 0;  // in the text
    bool isInList = false, isGone = false;
  };
  struct Entity {
    int number = 0;
    std::string type;  // empty where it has several
    size_t position = 0, length = 0;
    bool isGone = false, isBroken = false;  // only descriptions stay when they are broken
    std::vector<Reference> references;
    bool IsShell() const;
    bool IsShape() const;
    bool IsSet() const;
    bool HasOptionalElements() const;
    bool MayBeEmpty() const;
    bool IsPlacement() const;
    bool IsCountedAsOne(const Reference& reference) const;
  };

  void FindEntities();
  void AddEntity(size_t start, size_t end);
  Reference ReadReference(size_t position) const;
  bool IsThere(int number) const;
  bool LeaveOutElements(Entity& entity, const std::unordered_set<int>& noElements);
  void LeaveOutBroken();
  void LeaveOut(Entity& entity, Reference& reference);

  std::string text_;
  std::vector<Entity> entities_;
  std::unordered_map<int, size_t> places_;  // in the list of entities
  std::unordered_set<int> faces_;
};

}  // namespace kit::exchange
