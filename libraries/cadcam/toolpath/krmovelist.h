// The moves of one section fit, in path order.
//
// A linked list whose links are numbers, so that a move costs 25 bytes here. A position stays on its move
// whatever is inserted or erased elsewhere.
#pragma once

#include <array>
#include <iterator>
#include <memory>
#include <vector>

#include "cadcam/toolpath/krcncmove.h"

namespace cadcam {

class KR_EXPORT krMoveList {
 public:
  using Move = misc::krAutoPointer<krCNCMove>;

  class iterator {
   public:
    using iterator_category = std::bidirectional_iterator_tag;
    using value_type = Move;
    using difference_type = std::ptrdiff_t;
    using pointer = const Move*;
    using reference = const Move&;

    iterator() = default;
    reference operator*() const { return list_->At(link_).move; }
    pointer operator->() const { return &**this; }
    iterator& operator++() {
      link_ = list_->At(link_).next;
      return *this;
    }
    iterator& operator--() {
      link_ = list_->At(link_).previous;
      return *this;
    }
    iterator operator++(int) { return std::exchange(*this, std::next(*this)); }
    iterator operator--(int) { return std::exchange(*this, std::prev(*this)); }
    bool IsAtEnd() const { return link_ == kEnd; }
    friend bool operator==(const iterator&, const iterator&) = default;

   private:
    friend krMoveList;
    iterator(const krMoveList* list, uint32_t link) : list_(list), link_(link) {}

    const krMoveList* list_ = nullptr;
    uint32_t link_ = kEnd;
  };

  krMoveList() { AddBlock(); }
  krMoveList(const krMoveList& other);
  krMoveList& operator=(krMoveList other) noexcept;

  iterator begin() const { return {this, At(kEnd).next}; }
  iterator end() const { return {this, kEnd}; }
  size_t GetCount() const { return count_; }

  // Puts the move before the position and returns where it stands. An empty pointer raises.
  iterator Insert(const iterator& position, Move move);
  // Removes the moves from first up to last and returns last.
  iterator Erase(const iterator& first, const iterator& last);
  void Replace(const iterator& position, Move move);

 private:
  struct Link {
    Move move;
    uint32_t previous = kEnd, next = kEnd;
  };
  static constexpr uint32_t kEnd = 0;  // the link that closes the ring
  static constexpr uint32_t kBlock = 8;
  using Block = std::array<Link, kBlock>;

  Link& At(uint32_t link) { return (*blocks_[link / kBlock])[link % kBlock]; }
  const Link& At(uint32_t link) const { return (*blocks_[link / kBlock])[link % kBlock]; }
  void AddBlock() { blocks_.push_back(std::make_unique<Block>()); }
  uint32_t GetFreeLink();

  // Small blocks that stay where they are. An array that grows leaves holes behind, and the next moves would
  // lie scattered in them: a walk then took two thirds longer.
  std::vector<std::unique_ptr<Block>> blocks_;
  uint32_t used_ = 1;     // links, with the erased ones
  uint32_t free_ = kEnd;  // erased links, chained by next
  size_t count_ = 0;
};

}  // namespace cadcam
