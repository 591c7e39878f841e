// The inner levels of a toolpath: passes hold slices, slices hold sections, sections hold fits.
//
// Every level is also one sequence of all moves below it, in path order. Moves can be added at any level; the
// levels below are created where they are missing.
#pragma once

#include <list>

#include "cadcam/toolpath/krmovelist.h"

namespace cadcam {

template <class Child>
class KR_EXPORT krMovesAccessor {
 public:
  using Children = std::list<misc::krAutoPointer<Child>>;
  using Move = misc::krAutoPointer<krCNCMove>;

  // Stands on a move or at the end. It stays there when moves are inserted.
  class iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = Move;
    using difference_type = std::ptrdiff_t;
    using pointer = const Move*;
    using reference = const Move&;

    iterator() = default;
    reference operator*() const { return *inner_; }
    pointer operator->() const { return &*inner_; }
    iterator& operator++() {
      if ((++inner_).IsAtEnd()) SkipEmpty(std::next(child_));
      return *this;
    }
    iterator operator++(int) { return std::exchange(*this, std::next(*this)); }
    bool IsAtEnd() const { return child_ == level_->children_.end(); }
    friend bool operator==(const iterator&, const iterator&) = default;

   private:
    friend krMovesAccessor;
    using ChildPosition = typename Children::const_iterator;

    iterator(const krMovesAccessor* level, ChildPosition child) : child_(child), level_(level) {}
    // Goes to the first move from that child on.
    void SkipEmpty(ChildPosition child) {
      for (child_ = child; !IsAtEnd(); ++child_) {
        inner_ = (*child_)->begin();
        if (!inner_.IsAtEnd()) return;
      }
      inner_ = {};
    }

    ChildPosition child_{};
    const krMovesAccessor* level_ = nullptr;
    typename Child::iterator inner_;  // empty at the end
  };

  krMovesAccessor() = default;
  krMovesAccessor(const krMovesAccessor&) = default;
  krMovesAccessor(krMovesAccessor&&) = default;
  krMovesAccessor& operator=(const krMovesAccessor&) = default;
  krMovesAccessor& operator=(krMovesAccessor&&) = default;
  virtual ~krMovesAccessor() = default;

  Children& GetChildren() { return children_; }
  const Children& GetChildren() const { return children_; }

  iterator begin() const {
    iterator first(this, children_.end());
    first.SkipEmpty(children_.begin());
    return first;
  }
  iterator end() const { return {this, children_.end()}; }
  size_t GetMovesCount() const {
    size_t count = 0;
    for (const auto& child : children_) count += child->GetMovesCount();
    return count;
  }

  // Appends the move to the last fit of this level.
  void AddMove(Move move) { InsertMove(end(), std::move(move)); }
  // Puts the move before the first one.
  void PrependMove(Move move) { InsertMove(begin(), std::move(move)); }
  // Puts the move before the one at the position, into the same fit, and returns where it stands.
  // An empty pointer raises.
  iterator InsertMove(const iterator& position, Move move) {
    EnsureChild();
    iterator result = position;
    if (position.IsAtEnd()) {
      --result.child_;
      result.inner_ = (*result.child_)->end();
    }
    result.inner_ = (*result.child_)->InsertMove(result.inner_, std::move(move));
    return result;
  }

 protected:
  // Makes sure that a move can be appended to the last child.
  virtual void EnsureChild() = 0;

 private:
  Children children_;
};

}  // namespace cadcam
