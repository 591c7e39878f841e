// Tells parts of a layer in which a ball collides everywhere or nowhere.
//
// A slicer asks for many places side by side, and most of them lie where nothing is near, or deep inside of
// the body. The layer is halved until its parts lie on one side of all outlines, or are so small that places
// are asked one by one.
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "collision/checking/krcollopmeshset.h"
#include "engine/slicer/krcollcheck2manifold.h"
#include "engine/slicer/krlayerdefinition.h"
#include "misc/krautopointer.h"

namespace RotConfSpace {

// Many threads ask at once. A cell is made when one of its places is asked for.
class krLayerCells {
 public:
  // Null if the tool is more than a ball, or the layer can't tell how it bends.
  static std::unique_ptr<krLayerCells> Create(const misc::krAutoPointer<krLayerDefinition>& layer,
                                              const cc::krCollOpMeshSet& meshes);

  // From a place to the end of its cell; nothing for places close to an outline, or beyond the layer's range.
  std::optional<krCollCheck2Manifold::krStretch> Find(double u, double v);

 private:
  using Touch = cc::krCollOpMeshSet::Touch;
  struct Cell {
    ~Cell() {
      for (auto& half : halves) delete half.load();
    }

    Touch touch = Touch::Unknown;
    bool isLong = false, isSmall = false;  // along u; to be halved no more
    std::atomic<Cell*> halves[2] = {nullptr, nullptr};
  };

  krLayerCells(const misc::krAutoPointer<krLayerDefinition>& layer, const cc::krCollOpMeshSet& meshes,
               double height);
  void Fill(Cell& cell, const krLayerRange& range) const;

  misc::krAutoPointer<krLayerDefinition> layer_;
  cc::krCollOpMeshSet meshes_;
  double height_;
  krLayerRange range_;
  Cell whole_;
};

}  // namespace RotConfSpace
