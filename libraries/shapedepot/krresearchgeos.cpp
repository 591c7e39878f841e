#include "shapedepot/krresearchgeos.h"

namespace {

void CheckIndex(size_t index, size_t size, const char* message) {
  if (index >= size) throw misc::krException(0, message);
}

}  // namespace

#define KR_RESEARCH_ARRAY(Kind)                                                                          \
  misc::krAutoPointer<krResearch##Kind> krResearch##Kind##Array::GetResearch##Kind(const size_t& index)  \
      const {                                                                                            \
    CheckIndex(index, Size(), "krResearch" #Kind "ArrayInt::GetResearch" #Kind " -> invalid index");     \
    return misc::MakeAutoPointer<krResearch##Kind>(records_[index]);                                     \
  }                                                                                                      \
  void krResearch##Kind##Array::SetResearch##Kind(const krResearch##Kind& record, const size_t& index) { \
    CheckIndex(index, Size(), "krResearch" #Kind "ArrayInt::SetResearch" #Kind " -> invalid index");     \
    records_[index] = record;                                                                            \
  }                                                                                                      \
  void krResearch##Kind##Array::EraseResearch##Kind(const size_t& index) {                               \
    CheckIndex(index, Size(), "krResearch" #Kind "ArrayInt::EraseResearch" #Kind " -> invalid index");   \
    records_.erase(records_.begin() + static_cast<ptrdiff_t>(index));                                    \
  }
KR_RESEARCH_ARRAY(Meshes)
KR_RESEARCH_ARRAY(Surfaces)
KR_RESEARCH_ARRAY(Curves)
KR_RESEARCH_ARRAY(Points)
