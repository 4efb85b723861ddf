#pragma once

#include <cstddef>
#include <vector>

/// The blocks of one node's quadric, as `QORPolyQMSolver` describes them; null where there is none.
struct QORPolyQMQuadricView {
  double *data = nullptr, *cross = nullptr, *position = nullptr;
  unsigned dataBlockSize = 0, crossBlockSize = 0, positionBlockSize = 0;
};

/// A quadric for each node of a bar graph: that of its position in one frame, or the terms of one data layer.
class QORPolyBodyBarGraphNodeQMDataLayer {
 public:
  enum Type { Empty = 0, Position = 1, Data = 2 };

  /// Positions have `dimension` coordinates, the values of the layer `dataDimension`. All numbers start as 0.
  QORPolyBodyBarGraphNodeQMDataLayer(Type type, unsigned dimension, unsigned dataDimension,
                                     unsigned nodeCount);

  void Resize(unsigned nodeCount);
  QORPolyQMQuadricView GetView(int node);
  double* GetDataBlock(int node) { return _type == Data ? GetBlock(node) : nullptr; }
  double* GetCrossBlock(int node) { return _type == Data ? GetBlock(node) + _dataBlockSize : nullptr; }
  double* GetPositionBlock(int node) { return _type == Position ? GetBlock(node) : nullptr; }
  /// Adds a quadric of a layer with the same sizes, or of this one.
  void Add(int node, const QORPolyBodyBarGraphNodeQMDataLayer& from, int fromNode);
  void Clear();

  /// Writes all numbers to a new file when "DumpQORPolyBodyBarGraphNodeQMDataLayerFilename" gives the start
  /// of its name.
  void Dump() const;

 private:
  std::size_t GetStride() const { return _dataBlockSize + _crossBlockSize + _positionBlockSize; }
  double* GetBlock(int node) { return _values.data() + (node - 1) * GetStride(); }

  std::vector<double> _values;
  unsigned _nodeCount = 0, _dimension, _dataDimension;
  unsigned _positionBlockSize, _dataBlockSize, _crossBlockSize;
  Type _type;
};
