/*
 * Keeps moves in a ring of numbered links closed by link 0, so inserting and erasing need no
 * special case at either end. Erased links form a chain from which GetFreeLink serves the next
 * insertions before it takes unused numbers.
 */
#include "cadcam/toolpath/krmovelist.h"

#include <limits>
#include <stdexcept>

namespace cadcam {

krMoveList::krMoveList(const krMoveList& other) : krMoveList() {
  for (const Move& move : other) Insert(end(), move);
}

krMoveList& krMoveList::operator=(krMoveList other) noexcept {
  std::swap(blocks_, other.blocks_);
  std::swap(used_, other.used_);
  std::swap(free_, other.free_);
  std::swap(count_, other.count_);
  return *this;
}

uint32_t krMoveList::GetFreeLink() {
  if (free_ != kEnd) return std::exchange(free_, At(free_).next);
  if (used_ == std::numeric_limits<uint32_t>::max()) throw std::length_error("list<T> too long");
  // The blocks are full when used_ is a multiple of 8: links 0 to 7 fill the first, and link 8
  // needs a second.
  if (used_ % kBlock == 0) AddBlock();
  return used_++;
}

krMoveList::iterator krMoveList::Insert(const iterator& position, Move move) {
  KR_ASSERT(position.list_ == this);
  // Raises before a link is taken, so the list stays unchanged.
  move.GetChecked();
  const uint32_t link = GetFreeLink(), next = position.link_, previous = At(next).previous;
  At(link) = {std::move(move), previous, next};
  At(previous).next = At(next).previous = link;
  ++count_;
  return {this, link};
}

krMoveList::iterator krMoveList::Erase(const iterator& first, const iterator& last) {
  KR_ASSERT(first.list_ == this && last.list_ == this);
  // Starting afresh also gives the blocks back, and new moves are numbered in order again.
  if (first == begin() && last == end()) {
    *this = krMoveList();
    return end();
  }
  const uint32_t previous = At(first.link_).previous;
  for (uint32_t link = first.link_; link != last.link_; --count_) {
    // Read first, because the next line reuses this field for the chain. After erasing links 3 and
    // 4, the next insertion takes 4.
    const uint32_t next = At(link).next;
    At(link) = {{}, kEnd, std::exchange(free_, link)};
    link = next;
  }
  At(previous).next = last.link_;
  At(last.link_).previous = previous;
  return last;
}

void krMoveList::Replace(const iterator& position, Move move) {
  KR_ASSERT(position.list_ == this);
  move.GetChecked();
  At(position.link_).move = std::move(move);
}

}  // namespace cadcam
