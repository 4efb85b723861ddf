#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "QORExport.h"
#include "QORResult.h"
#include "QORUnicodeString.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyBarGraph;
class QORPolyBodyPreAllocatedFrameLayers;
class QORPolyCell;

/// Which data of a body go into its bar graph.
struct QORPolyBodyBarGraphBuilderParameter {
  bool normals = false;
  /// Texture coordinates; and, when both lists below are empty, all layers of doubles.
  bool dataLayers = false;
  std::vector<QORUnicodeString> layerNames = {};       ///< layers of doubles that are carried along
  std::vector<QORUnicodeString> constraintNames = {};  ///< layers of doubles that are constraints, in order
  /// Without names, so many of the layers of doubles, in the order in which they are met, are constraints.
  unsigned nbConstraints = 0;
};

/// Adds bodies to a body bar graph. Faces are turned so that their normals point out of the material, and
/// volumes are not kept. A triangle that a face has twice, so that the body is not closed, counts once. One
/// builder never gives a tag twice, also in different graphs.
class QOR_EXPORT QORPolyBodyBarGraphBuilder {
 public:
  class Observer {
   public:
    virtual ~Observer() = default;
    /// Once for each vertex, edge and face of the body, with the cell of the graph that stands for it.
    virtual void ReactToCell(QORPolyCell* cell, unsigned tag) = 0;
  };

  explicit QORPolyBodyBarGraphBuilder(QORPolyBodyBarGraphBuilderParameter parameter = {})
      : _parameter(std::move(parameter)) {}

  /// Frame f of the graph gets frame f + 1 of the layers, and the body's own values where they have none.
  /// Layers, transformation and observer may be null. E_FAIL when the body cannot be read and E_INVALIDARG
  /// when a position is not finite; the graph is then as it was.
  HRESULT Run(const QORPolyBody& body, const QORPolyBodyPreAllocatedFrameLayers* layers,
              const QORMathTransformation* transformation, QORPolyBodyBarGraph& graph,
              Observer* observer = nullptr);

  int GetHighestTag() const { return _highestTag; }
  /// Later tags lie above this one.
  void SkipTags(int highest) { _highestTag = std::max(_highestTag, highest); }

 private:
  class Conversion;

  QORPolyBodyBarGraphBuilderParameter _parameter;
  int _highestTag = 0;
};
