#pragma once

#include "QORPolyBodySimpleClashFaceEdgeIterator.h"

/// Walk over the pairs of objects that meet, each with the pairs of cells in which they do. A copy has a
/// position of its own, but shares the entries.
class QOR_EXPORT QORPolyBodySimpleClashResultIterator : public QORPolyRefCounted {
 public:
  using ClashStatus = QORPolyBodySimpleClashOper::ClashStatus;

  enum SortType { InsertionOrder };

  void Add(int firstId, int secondId, zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> cells,
           ClashStatus status) {
    _entries.push_back({firstId, secondId, std::move(cells), nullptr, status});
  }
  /// An entry with the curves of the two objects as a whole.
  void Add(int firstId, int secondId, std::unique_ptr<QORIPolyCurveIterator> curves, ClashStatus status) {
    _entries.push_back({firstId, secondId, nullptr, std::move(curves), status});
  }

  /// Starts again in that order.
  void Sort(SortType = InsertionOrder) { Begin(); }
  void Begin() { _position = 0; }
  bool End() const { return _position >= _entries.size(); }
  QORPolyBodySimpleClashResultIterator& operator++() {
    ++_position;
    return *this;
  }

  // About the current pair; past the end: -1, null or Unknown.
  int GetFirstID() const { return Current().firstId; }
  int GetSecondID() const { return Current().secondId; }
  ClashStatus GetClashStatus() const { return Current().status; }
  zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> GetFaceEdgeIterator() const {
    return Current().cells;
  }
  QORIPolyCurveIterator* GetCurveIterator() const { return Current().curves.get(); }

 private:
  struct Entry {
    int firstId = -1, secondId = -1;
    zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> cells;
    std::shared_ptr<QORIPolyCurveIterator> curves;
    ClashStatus status = QORPolyBodySimpleClashOper::Unknown;
  };
  const Entry& Current() const;

  std::vector<Entry> _entries;
  std::size_t _position = 0;
};
