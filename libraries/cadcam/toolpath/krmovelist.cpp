#include "cadcam/toolpath/krmovelist.h"

#include <limits>
#include <stdexcept>

namespace cadcam {

uint32_t krMoveList::GetFreeLink() {
  if (free_ != kEnd) return std::exchange(free_, links_[free_].next);
  if (links_.size() == links_.capacity()) {
    if (links_.size() > std::numeric_limits<uint32_t>::max()) throw std::length_error("list<T> too long");
    // Doubling would leave a quarter of the block unused on average.
    links_.reserve(links_.size() + links_.size() / 4 + 4);
  }
  links_.emplace_back();
  return static_cast<uint32_t>(links_.size() - 1);
}

krMoveList::iterator krMoveList::Insert(const iterator& position, Move move) {
  KR_ASSERT(position.list_ == this);
  move.GetChecked();
  const uint32_t link = GetFreeLink(), next = position.link_, previous = links_[next].previous;
  links_[link] = {std::move(move), previous, next};
  links_[previous].next = links_[next].previous = link;
  ++count_;
  return {this, link};
}

krMoveList::iterator krMoveList::Erase(const iterator& first, const iterator& last) {
  KR_ASSERT(first.list_ == this && last.list_ == this);
  if (first == begin() && last == end()) {
    *this = krMoveList();
    return end();
  }
  const uint32_t previous = links_[first.link_].previous;
  for (uint32_t link = first.link_; link != last.link_; --count_) {
    const uint32_t next = links_[link].next;
    links_[link] = {{}, kEnd, std::exchange(free_, link)};
    link = next;
  }
  links_[previous].next = last.link_;
  links_[last.link_].previous = previous;
  return last;
}

void krMoveList::Replace(const iterator& position, Move move) {
  KR_ASSERT(position.list_ == this);
  move.GetChecked();
  links_[position.link_].move = std::move(move);
}

}  // namespace cadcam
