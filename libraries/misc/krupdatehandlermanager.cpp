#include "misc/krupdatehandlermanager.h"

namespace interact {

krUpdateHandlerManager::krUpdateHandlerManager(misc::krAutoPointer<krUpdateHandlerOperationTree> tree)
    : tree_(std::move(tree)) {}

krUpdateHandlerManager::~krUpdateHandlerManager() = default;

const misc::krAutoPointer<krUpdateHandlerExecutant>& krUpdateHandlerManager::GetRootExecutant() {
  const misc::krCriticalSectionGuard guard(lock_);
  if (!root_.IsSet())
    root_ = misc::MakeAutoPointer<krUpdateHandlerExecutant>(L"ROOT", tree_.GetChecked(), nullptr,
                                                            tree_->GetRootNode(), &registry_, 0, 0.0, 1.0);
  return root_;
}

krUpdateHandlerExecutant krUpdateHandlerManager::CreateFakeRootExecutant(misc::krstring name) {
  // Never destroyed: executants may be kept for as long as the process lives, and move between threads.
  static auto& tree = *new krUpdateHandlerOperationTree({});
  static auto& registry = *new krOperationRegistry;
  // Without a node, since nodes would pile up in the tree.
  return krUpdateHandlerExecutant(name + L"_ROOT_FAKE", &tree, nullptr, {}, &registry, 0, 0.0, 1.0);
}

}  // namespace interact
