#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "QORMathPoint.h"
#include "QORMathVector.h"
#include "QORPolyBarGraph.h"
#include "QORPolyBodyBarGraphSurfaceLayers.h"

class QORMathTransformation;
class QORPolyBody;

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
  class Builder;

  void CopySide(int node, int bar, int toNode, int toBar) override;

  std::vector<std::vector<QORMathPoint>> _positions;  ///< by frame, then node n at n-1
  std::vector<int> _faces;  ///< of bar b at 2(b-1) and after: beside its first and second node
  std::vector<std::unique_ptr<QORPolyBodyBarGraphSurfaceLayers>> _surfaceLayers;
};
