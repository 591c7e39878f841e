// Memory for many small records of one size.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "misc/krautopointer.h"

// Hands out nodes of one size from large blocks, called arenas. Nodes are aligned to 8 bytes. Several threads
// may use one pool.
class KR_EXPORT krMemoryPool {
 public:
  krMemoryPool(uint64_t nodeSize, uint64_t nodesPerArena);
  krMemoryPool(const krMemoryPool&) = delete;
  krMemoryPool& operator=(const krMemoryPool&) = delete;
  ~krMemoryPool();

  // Raises for more bytes than a node has.
  void* Alloc(uint64_t size);
  // Ignores null; raises for what isn't a node of this pool.
  void Free(void* node);

  uint64_t GetArenaCount() const;

 private:
  struct Arena {
    std::unique_ptr<std::byte[]> block;
    uint64_t usedNodes = 0;
    uint64_t touchedNodes = 0;  // nodes behind these were never handed out
    void* freeNodes = nullptr;  // each begins with the address of the next one
  };

  Arena* AddArena();
  void* TakeNode(Arena& arena);
  Arena* FindArena(const std::byte* node);
  void ReleaseIfSpare(Arena& arena);

  const uint64_t nodeSize_;
  const uint64_t stride_;
  const uint64_t nodesPerArena_;
  mutable std::mutex lock_;
  std::map<const std::byte*, Arena> arenas_;  // by address
  std::set<Arena*> open_;                     // those with free nodes
  Arena* current_ = nullptr;                  // where the last node came from or went to
  Arena* spare_ = nullptr;                    // one empty arena is kept
};

namespace misc::detail_ {

// Gives the nodes of one list, or of lists that were moved from it, a pool of their own.
template <class T>
class krPoolAllocator {
 public:
  using value_type = T;
  using propagate_on_container_move_assignment = std::true_type;
  using propagate_on_container_swap = std::true_type;

  krPoolAllocator() : pool_(MakeAutoPointer<krMemoryPool>(kNodeSize, kNodesPerArena)) {}
  krPoolAllocator(const krPoolAllocator&) = default;  // no moves: a list that was moved from stays usable
  krPoolAllocator& operator=(const krPoolAllocator&) = default;
  template <class U>
  krPoolAllocator(const krPoolAllocator<U>& other) : pool_(other.pool_) {}

  T* allocate(size_t count) {
    static_assert(alignof(T) <= 8);
    return static_cast<T*>(pool_->Alloc(count * sizeof(T)));
  }
  void deallocate(T* node, size_t) { pool_->Free(node); }
  krPoolAllocator select_on_container_copy_construction() const { return krPoolAllocator(); }
  friend bool operator==(const krPoolAllocator& a, const krPoolAllocator& b) {
    return a.pool_.Get() == b.pool_.Get();
  }

 private:
  template <class U>
  friend class krPoolAllocator;
  // Some of the list's constructors make the allocator for its values, others for its nodes: these hold two
  // pointers and the value, which is filled up to whole words.
  static constexpr uint64_t kNodeSize = (sizeof(T) + 7) / 8 * 8 + 2 * sizeof(void*);
  static constexpr uint64_t kNodesPerArena = 512;

  krAutoPointer<krMemoryPool> pool_;
};

}  // namespace misc::detail_

// A linked list whose nodes come from a pool.
template <class T>
using krPooledList = std::list<T, misc::detail_::krPoolAllocator<T>>;
