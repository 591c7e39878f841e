// How a job holds its geometry: by role, such as the stock or the drive curves.
//
// What stands in a role is never changed, only replaced as a whole. So copies of a job share their geometry,
// and a pointer to it stays good whatever becomes of the job.
#pragma once

#include <vector>

#include "mathdef/krtpoint.h"
#include "misc/krkrshapedepotexception.h"

template <class T>
using krRole = misc::krAutoPointer<const T>;

using krPointList = std::vector<cadcam::krTPoint3d<double>>;

// The operations of one role of a class. Get gives an empty pointer for an absent role; Set keeps a copy.
#define KR_GEOMETRY_ROLE(Role, Type, IsPresent)               \
 public:                                                      \
  bool IsPresent() const {                                    \
    return role##Role.IsSet();                                \
  }                                                           \
  krRole<Type> Get##Role() const {                            \
    return role##Role;                                        \
  }                                                           \
  void Set##Role(const Type& geometry) {                      \
    role##Role = misc::MakeAutoPointer<const Type>(geometry); \
  }                                                           \
  void Remove##Role() {                                       \
    role##Role = {};                                          \
  }                                                           \
                                                              \
 private:                                                     \
  krRole<Type> role##Role;

// A role of which a job can have any number. An entry can be emptied and then keeps its place.
template <class T>
class krRoleList {
 public:
  size_t Size() const { return entries_.size(); }
  const std::vector<krRole<T>>& GetAll() const { return entries_; }
  bool IsAnyPresent() const {
    for (const krRole<T>& entry : entries_)
      if (entry) return true;
    return false;
  }
  void Add(const T& geometry) { entries_.push_back(misc::MakeAutoPointer<const T>(geometry)); }
  void SetAll(const std::vector<T>& geometries) {
    krRoleList list;
    for (const T& geometry : geometries) list.Add(geometry);
    entries_.swap(list.entries_);
  }
  void Clear() { entries_.clear(); }

  // An index that isn't there raises krKRShapeDepotException 2012 in all of these.
  bool IsPresent(size_t index) const { return Get(index).IsSet(); }
  const krRole<T>& Get(size_t index) const { return entries_[Check(index)]; }
  void Set(const T& geometry, size_t index) {
    entries_[Check(index)] = misc::MakeAutoPointer<const T>(geometry);
  }
  void Empty(size_t index) { entries_[Check(index)] = {}; }
  void Erase(size_t index) { entries_.erase(entries_.begin() + static_cast<ptrdiff_t>(Check(index))); }

 private:
  size_t Check(size_t index) const {
    if (index >= entries_.size()) throw krKRShapeDepotException(2012);
    return index;
  }

  std::vector<krRole<T>> entries_;
};
