// Geometry for research projects: named meshes, surfaces, curves and point lists, as many as the project
// needs.
#pragma once

#include "cadcam/mesh/krmesharray.h"
#include "misc/krstring.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"
#include "shapedepot/krgeometryrole.h"

class krResearchRecord {
 public:
  const misc::krstring& GetName() const { return name_; }
  void SetName(const misc::krstring& name) { name_ = name; }

 private:
  misc::krstring name_;
};

class krResearchMeshes : public krResearchRecord {
  KR_GEOMETRY_ROLE(Meshes, krMeshArray, AreMeshesPresent)
};

class krResearchSurfaces : public krResearchRecord {
  KR_GEOMETRY_ROLE(Surfaces, krSurfArray, AreSurfacesPresent)
};

class krResearchCurves : public krResearchRecord {
  KR_GEOMETRY_ROLE(Curves, krCurvArray, AreCurvesPresent)
};

class krResearchPoints : public krResearchRecord {
 public:
  bool ArePointsPresent() const { return points_.IsSet(); }
  krRole<krPointList> GetPoints() const { return points_; }
  void SePoints(const krPointList& points) { points_ = misc::MakeAutoPointer<const krPointList>(points); }
  void RemovePoints() { points_ = {}; }

 private:
  krRole<krPointList> points_;
};

// The lists of records. Records go in and come out as copies; an index that isn't there raises.
#define KR_RESEARCH_ARRAY(Kind)                                                         \
  class KR_EXPORT krResearch##Kind##Array {                                             \
   public:                                                                              \
    size_t Size() const {                                                               \
      return records_.size();                                                           \
    }                                                                                   \
    void Clear() {                                                                      \
      records_.clear();                                                                 \
    }                                                                                   \
    void AddResearch##Kind(const krResearch##Kind& record) {                            \
      records_.push_back(record);                                                       \
    }                                                                                   \
    misc::krAutoPointer<krResearch##Kind> GetResearch##Kind(const size_t& index) const; \
    void SetResearch##Kind(const krResearch##Kind& record, const size_t& index);        \
    void EraseResearch##Kind(const size_t& index);                                      \
                                                                                        \
   private:                                                                             \
    std::vector<krResearch##Kind> records_;                                             \
  };
KR_RESEARCH_ARRAY(Meshes)
KR_RESEARCH_ARRAY(Surfaces)
KR_RESEARCH_ARRAY(Curves)
KR_RESEARCH_ARRAY(Points)
#undef KR_RESEARCH_ARRAY

// An array that is read from changeable geometry belongs to it: changes reach the geometry. A copy of the
// geometry has arrays of its own.
class krResearchGeos {
#define KR_RESEARCH_ARRAY(Kind)                                                                           \
 public:                                                                                                  \
  using Kind##Array = krResearch##Kind##Array;                                                            \
  misc::krAutoPointer<Kind##Array> GetResearch##Kind##Array() { return array##Kind.pointer; }             \
  misc::krAutoPointer<const Kind##Array> GetResearch##Kind##Array() const { return array##Kind.pointer; } \
  void SetResearch##Kind##Array(const Kind##Array& array) { *array##Kind.pointer = Kind##Array(array); }  \
                                                                                                          \
 private:                                                                                                 \
  Own<Kind##Array> array##Kind;

  template <class T>
  struct Own {
    explicit Own(const T& object = {}) : pointer(misc::MakeAutoPointer<T>(object)) {}
    Own(const Own& other) : Own(*other.pointer) {}
    Own& operator=(const Own& other) {
      pointer = Own(other).pointer;
      return *this;
    }
    misc::krAutoPointer<T> pointer;
  };

  KR_RESEARCH_ARRAY(Meshes)
  KR_RESEARCH_ARRAY(Surfaces)
  KR_RESEARCH_ARRAY(Curves)
  KR_RESEARCH_ARRAY(Points)
#undef KR_RESEARCH_ARRAY
};
