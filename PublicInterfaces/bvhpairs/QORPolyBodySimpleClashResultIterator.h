#pragma once

#include "QORPolyBodySimpleClashFaceEdgeIterator.h"

/// Walk over the pairs of objects that meet, each with the pairs of cells in which they do.
class QOR_EXPORT QORPolyBodySimpleClashResultIterator : public QORPolyRefCounted {
 public:
  using ClashStatus = QORPolyBodySimpleClashOper::ClashStatus;

  QORPolyBodySimpleClashResultIterator() = default;
  QORPolyBodySimpleClashResultIterator(const QORPolyBodySimpleClashResultIterator&) = delete;
  QORPolyBodySimpleClashResultIterator& operator=(const QORPolyBodySimpleClashResultIterator&) = delete;

  void Add(int firstId, int secondId, zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> cells,
           ClashStatus status) {
    _entries.push_back({firstId, secondId, std::move(cells), status});
  }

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

 private:
  struct Entry {
    int firstId = -1, secondId = -1;
    zul::SharedPtr<QORPolyBodySimpleClashFaceEdgeIterator> cells;
    ClashStatus status = QORPolyBodySimpleClashOper::Unknown;
  };
  Entry Current() const { return End() ? Entry() : _entries[_position]; }

  std::vector<Entry> _entries;
  std::size_t _position = 0;
};
