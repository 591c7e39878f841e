#include "misc/krmemorypool.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "misc/krexception.h"

krMemoryPool::krMemoryPool(uint64_t nodeSize, uint64_t nodesPerArena)
    : nodeSize_(nodeSize),
      stride_(std::max<uint64_t>(sizeof(void*), (nodeSize + 7) / 8 * 8)),
      nodesPerArena_(std::max<uint64_t>(1, nodesPerArena)) {}

krMemoryPool::~krMemoryPool() = default;

uint64_t krMemoryPool::GetArenaCount() const {
  const std::lock_guard guard(lock_);
  return arenas_.size();
}

void* krMemoryPool::Alloc(uint64_t size) {
  if (size > nodeSize_) throw misc::krException(0, L"Allocation request size too big");
  const std::lock_guard guard(lock_);
  if (!current_ || current_->usedNodes == nodesPerArena_)
    current_ = open_.empty() ? AddArena() : *open_.begin();
  return TakeNode(*current_);
}

krMemoryPool::Arena* krMemoryPool::AddArena() {
  std::unique_ptr<std::byte[]> block(new (std::nothrow) std::byte[stride_ * nodesPerArena_]);
  if (!block) throw misc::krException(0, L"Failed to allocate memory");
  const std::byte* address = block.get();
  Arena* arena = &arenas_[address];
  arena->block = std::move(block);
  open_.insert(arena);
  return arena;
}

void* krMemoryPool::TakeNode(Arena& arena) {
  if (&arena == spare_) spare_ = nullptr;
  if (++arena.usedNodes == nodesPerArena_) open_.erase(&arena);
  if (!arena.freeNodes) return arena.block.get() + stride_ * arena.touchedNodes++;
  void* node = arena.freeNodes;
  std::memcpy(&arena.freeNodes, node, sizeof(void*));
  return node;
}

krMemoryPool::Arena* krMemoryPool::FindArena(const std::byte* node) {
  const auto isNodeOf = [&](const Arena& arena) {
    const std::byte* base = arena.block.get();
    return node >= base && node < base + stride_ * arena.touchedNodes && (node - base) % stride_ == 0;
  };
  if (current_ && isNodeOf(*current_)) return current_;
  const auto next = arenas_.upper_bound(node);
  if (next == arenas_.begin()) return nullptr;
  Arena& arena = std::prev(next)->second;
  return isNodeOf(arena) ? &arena : nullptr;
}

void krMemoryPool::Free(void* node) {
  if (!node) return;
  const std::lock_guard guard(lock_);
  Arena* arena = FindArena(static_cast<const std::byte*>(node));
  if (!arena) throw misc::krException(0, L"krMemoryPool::Free: Node not allocated by one of our arenas");
  if (arena->usedNodes == nodesPerArena_) open_.insert(arena);
  std::memcpy(node, &arena->freeNodes, sizeof(void*));
  arena->freeNodes = node;
  current_ = arena;
  if (--arena->usedNodes == 0) ReleaseIfSpare(*arena);
}

// A list that grows and shrinks around the end of an arena would otherwise allocate a block each time.
void krMemoryPool::ReleaseIfSpare(Arena& arena) {
  if (!spare_) {
    spare_ = &arena;
    return;
  }
  current_ = nullptr;
  open_.erase(&arena);
  arenas_.erase(arena.block.get());
}
