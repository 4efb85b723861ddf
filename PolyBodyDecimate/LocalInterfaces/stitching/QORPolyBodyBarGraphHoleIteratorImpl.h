#pragma once

#include <memory>
#include <vector>

#include "QORPolyBodyBarGraphHoleIterator.h"
#include "SnapRegistry.h"

/// Owns the holes that the snapper has found, and the iterators over their bars.
class QORPolyBodyBarGraphHoleIteratorImpl final : public QORPolyBodyBarGraphHoleIterator {
 public:
  explicit QORPolyBodyBarGraphHoleIteratorImpl(const std::shared_ptr<const QORPolyBodyBarGraph>& graph)
      : _graph(graph) {}

  int Size() const override { return static_cast<int>(registry.holes.size()); }
  QORPolyBodyBarGraphHoleIterator& Begin() override {
    _current = 1;
    return *this;
  }
  bool End() const override { return _current > Size(); }
  QORPolyBodyBarGraphHoleIterator& operator++() override {
    ++_current;
    return *this;
  }
  QORPolyBodyBarGraphHoleBarIterator* GetHoleBarIterator() override;
  double GetHoleValue() const override { return 0; }

  /// Null once the stitcher has let go of it.
  std::shared_ptr<const QORPolyBodyBarGraph> GetGraph() const { return _graph.lock(); }

  Poly::Decimate::SnapRegistry registry;

 private:
  std::weak_ptr<const QORPolyBodyBarGraph> _graph;
  std::vector<std::unique_ptr<QORPolyBodyBarGraphHoleBarIterator>> _handedOut;  ///< of hole h at h-1
  int _current = 1;
};
