#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "QORMathVector.h"
#include "QORResult.h"

/// Data of one face of a body bar graph: which surface vertex each node is there, and named values by surface
/// vertex.
class QOR_EXPORT QORPolyBodyBarGraphSurfaceLayers {
 public:
  enum DataType { Doubles = 1, Normals = 2 };
  /// The values of one layer; a double stands in the first coordinate.
  struct DataVector {
    int type;
    std::string name;
    int frame;                          ///< position layer that the values belong to, from 0
    std::vector<QORMathVector> values;  ///< surface vertex v at v-1
  };

  /// 0 when the node is not on the face.
  int GetSurfaceVertex(int node) const;
  void SetSurfaceVertex(int node, int vertex);

  /// Makes the layer, with zero values; 1 when the face has one of that type, name and frame.
  HRESULT AddVertexDataCoordLayer(int type, const std::string& name, int frame);
  /// Null when there is none. Without a name the first of that type.
  DataVector* FindLayer(int type, const std::string& name, int frame);

 private:
  std::unordered_map<int, int> _vertexOfNode;
  int _nbVertices = 0;
  std::vector<std::unique_ptr<DataVector>> _layers;
};
