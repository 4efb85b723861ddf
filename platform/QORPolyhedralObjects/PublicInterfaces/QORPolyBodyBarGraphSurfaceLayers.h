#pragma once

#include <cmath>
#include <deque>
#include <limits>
#include <string>
#include <vector>

#include "QORExport.h"
#include "QORMathVector.h"

/// The values of one layer of a body bar graph, by frame and surface vertex.
class QOR_EXPORT QORPolyBodyBarGraphDataVector {
 public:
  enum DataType { Doubles = 1, Normals = 2, TextureCoordinates = 4, AllTypes = 7 };

  int type = Doubles;
  std::string name;           ///< only layers of doubles have one
  bool isConstraint = false;  ///< its values count as further coordinates when a collapse is costed

  /// How many coordinates of a value are used; the others are 0.
  int GetDimension() const { return type == Normals ? 3 : type == TextureCoordinates ? 2 : 1; }
  /// Null when the vertex has no value, as vertex 0 never has. Valid until the next `Set`.
  const QORMathVector* Get(int frame, int vertex) const {
    const std::vector<QORMathVector>& values = _values[frame];
    const bool isThere = vertex >= 1 && vertex <= static_cast<int>(values.size());
    return isThere && !std::isnan(values[vertex - 1].x) ? &values[vertex - 1] : nullptr;
  }
  void Set(int frame, int vertex, QORMathVector value) {
    std::vector<QORMathVector>& values = _values[frame];
    if (vertex > static_cast<int>(values.size()))
      values.resize(vertex, {std::numeric_limits<double>::quiet_NaN(), 0, 0});
    if (vertex >= 1) values[vertex - 1] = value;
  }

 private:
  friend class QORPolyBodyBarGraphSurfaceLayers;

  std::vector<std::vector<QORMathVector>> _values;  ///< by frame, then vertex v at v-1; not a number: none
};

/// The data that the faces of a body bar graph carry at their corners.
///
/// A **surface vertex** is one set of values, numbered from 1. It belongs to one node, and serves the corners
/// there that show the same values: as a rule all corners of one face. All faces draw on this one store, so
/// triangles take their data along when they change their face.
class QOR_EXPORT QORPolyBodyBarGraphSurfaceLayers {
 public:
  using DataVector = QORPolyBodyBarGraphDataVector;

  explicit QORPolyBodyBarGraphSurfaceLayers(int nbFrames) : _nbFrames(nbFrames) {}

  int GetNbLayers() const { return static_cast<int>(_layers.size()); }
  DataVector& GetLayer(int layer) { return _layers[layer]; }  ///< from 0
  const DataVector& GetLayer(int layer) const { return _layers[layer]; }
  /// Returns the layer of that type and name, which is made, without values, when there is none.
  DataVector& AddVertexDataCoordLayer(int type, const std::string& name = {});
  /// Null when there is none.
  const DataVector* FindLayer(int type, const std::string& name = {}) const;
  DataVector* FindLayer(int type, const std::string& name = {});

  /// Returns a vertex without values.
  int AddSurfaceVertex() { return ++_nbVertices; }
  int GetNbSurfaceVertices() const { return _nbVertices; }

  /// Returns true if two vertices agree in all frames of all layers of these types. A missing value agrees
  /// with any.
  bool HaveEqualData(int first, int second, int types) const;
  /// Gives `vertex` the values (1 - t) first + t second; where one of the two has none, those of the other.
  void Interpolate(int vertex, int first, int second, double t);

 private:
  int _nbFrames;
  int _nbVertices = 0;
  std::deque<DataVector> _layers;
};
