#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "QORMathPoint.h"
#include "QORMathVector.h"
#include "QORPolyBarGraph.h"

class QORMathTransformation;
class QORPolyBody;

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

/// The bar graph of one or more bodies: a node for each point, a bar for each line between two triangles.
/// Where more than two triangles meet, several bars join the same two nodes.
class QOR_EXPORT QORPolyBodyBarGraph : public QORPolyBarGraph {
 public:
  explicit QORPolyBodyBarGraph(int nbFrames = 1) : _positions(nbFrames > 0 ? nbFrames : 1) {}

  /// Adds the faces of a body, behind those that are there. All frames get its positions.
  HRESULT AddBody(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr);

  int GetNbFrames() const { return static_cast<int>(_positions.size()); }
  /// E_FAIL when the node has none; frames count from 0.
  HRESULT GetNodePosition(int frame, int node, QORMathPoint& position) const;
  HRESULT SetNodePosition(int frame, int node, const QORMathPoint& position);

  /// The face on that side of the bar, from 1; false when there is none.
  bool GetAdjacentFace(int node, int bar, int& face) const;
  int GetNbFaces() const { return static_cast<int>(_surfaceLayers.size()); }
  /// Null when there is no such face.
  QORPolyBodyBarGraphSurfaceLayers* GetSurfaceLayers(int face) const;

 private:
  std::vector<std::vector<QORMathPoint>> _positions;  ///< by frame, then node n at n-1
  std::vector<int> _faces;  ///< of bar b at 2(b-1) and after: beside its first and second node
  std::vector<std::unique_ptr<QORPolyBodyBarGraphSurfaceLayers>> _surfaceLayers;
};
