/*
 * Stores the quadrics of all nodes in one array, with a block of equal length for each node. The
 * type of the layer decides which parts a block has, and quadrics are summed by adding whole
 * blocks.
 */
#include "QORPolyBodyBarGraphNodeQMDataLayer.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <string>

#include "QORGetEnv.h"

using Layer = QORPolyBodyBarGraphNodeQMDataLayer;

// A position block holds half a symmetric matrix, a vector and a constant: for dimension 3 that is
// 6 + 3 + 1 = 10 values. A data block has no constant, so dimension 3 gives 9, and the cross block
// then has 3 * 3 = 9.
Layer::QORPolyBodyBarGraphNodeQMDataLayer(Type type, unsigned dimension, unsigned dataDimension,
                                          unsigned nodeCount)
    : _dimension(dimension),
      _dataDimension(dataDimension),
      _positionBlockSize(type == Position ? dimension * (dimension + 3) / 2 + 1 : 0),
      _dataBlockSize(type == Data ? dataDimension * (dataDimension + 3) / 2 : 0),
      _crossBlockSize(type == Data ? dimension * dataDimension : 0),
      _type(type) {
  Resize(nodeCount);
}

void Layer::Resize(unsigned nodeCount) {
  _values.resize(GetStride() * nodeCount);
  _nodeCount = nodeCount;
}

QORPolyQMQuadricView Layer::GetView(int node) {
  return {GetDataBlock(node), GetCrossBlock(node), GetPositionBlock(node),
          _dataBlockSize,     _crossBlockSize,     _positionBlockSize};
}

void Layer::Add(int node, const Layer& from, int fromNode) {
  const std::size_t stride = GetStride();
  // Nodes count from 1, blocks from 0. Both layers need the same type and dimensions, since the
  // stride of this one is used for both.
  const double* const source = from._values.data() + (fromNode - 1) * stride;
  double* const sum = GetBlock(node);
  for (std::size_t i = 0; i < stride; ++i) sum[i] += source[i];
}

void Layer::Clear() { std::fill(_values.begin(), _values.end(), 0.0); }

void Layer::Dump() const {
  // The variable is read once per process, and the counter is shared by all layers, so each dump
  // gets a file of its own.
  static const char* const start = QORGetEnv("DumpQORPolyBodyBarGraphNodeQMDataLayerFilename");
  static std::atomic<unsigned> nbDumps = 0;
  if (!start) return;
  std::ofstream file(start + std::to_string(nbDumps++) + ".txt");
  file << _type << ' ' << _nodeCount << ' ' << _dimension << ' ' << _dataDimension << ' '
       << _positionBlockSize << ' ' << _dataBlockSize << ' ' << _crossBlockSize << '\n';
  for (std::size_t node = 0; node < _nodeCount; ++node) {
    for (std::size_t i = 0; i < GetStride(); ++i) file << _values[node * GetStride() + i] << ' ';
    file << '\n';
  }
}
