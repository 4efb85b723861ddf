#pragma once

#include <limits>

#include "QORIPolyBodyBarCache.h"

class QORPolyBody;

/// From the bars of a body to the records of a cache.
namespace BarOps {

using Bar_Data = QORIPolyBodyBarCache::Bar_Data;
using BarDataManager = QORIPolyBodyBarCache::BarDataManager;

/// A new record without data, the smaller number first. Null without a cell, and for a body vertex.
Bar_Data* MakeBarData(int first, int second, QORPolyCell* cell, QORIPolyBodyBarCache& cache);

/// Names the bar between two vertices of a face's mesh: by the edge that it lies on, else by the face.
/// Returns false, and leaves `bar` alone, when some face of that edge cannot be edited.
bool ResolveFaceBar(int a, int b, QORPolyFace& face, QORPolyBodyBarLight& bar);
/// The same as a new record, or null.
Bar_Data* MakeFaceBarData(int a, int b, QORPolyFace& face, QORIPolyBodyBarCache& cache);

/// Offers a bar to the cache, with its data, unless it is queued already. Returns the code of `ComputeData`.
HRESULT ComputeDataAndAdd(const QORPolyBodyBarLight& bar, BarDataManager& manager,
                          QORIPolyBodyBarCache& cache);

/// Squares of the lengths of bars. No cache that goes by length takes most bars of a body, and their ends
/// tell that before they are named and looked up.
struct SquareLengths {
  bool Contain(double square) const { return !(square < least) && !(square > most); }

  double least = 0, most = std::numeric_limits<double>::infinity();
};

/// Offers the bars of `source` that belong to the body, or without one all bars of its editable faces.
/// Leaves out those of other lengths.
HRESULT FillCacheFromBody(const QORPolyBody& body, BarDataManager& manager, QORIPolyBodyBarCache& cache,
                          QORIPolyBodyBarCache* source, const SquareLengths& lengths);

inline HRESULT RemoveBarData(const Bar_Data* bar, QORIPolyBodyBarCache& cache, bool free) {
  return cache.Remove(bar, free, true);
}

}  // namespace BarOps

/// Lets a filter choose the bars of a cache, and a manager release their data. Either may be null.
class QORPolyBodyBarDataObserver final : public QORIPolyBodyBarCache::Observer {
 public:
  QORPolyBodyBarDataObserver(BarOps::BarDataManager* manager, QORIPolyBodyBarCache::BarFilter* filter)
      : _manager(manager), _filter(filter) {}

  bool AcceptBar(const BarOps::Bar_Data& bar) override { return !_filter || _filter->IsCandidate(bar); }
  HRESULT ReactToFreeBar(const BarOps::Bar_Data& bar) override {
    if (_manager) _manager->FreeData(bar);
    return S_OK;
  }

 private:
  zul::SharedPtr<BarOps::BarDataManager> _manager;
  zul::SharedPtr<QORIPolyBodyBarCache::BarFilter> _filter;
};
