#pragma once

#include <bit>
#include <utility>
#include <vector>

#include "PolyLargeArray.h"

namespace PolyOverlay {

/// The records of one kind, in chunks that never move: a pointer stays valid as long as the pool, also after
/// the record was released. A record is in use while its `serial` is not 0.
///
/// Each chunk is twice as large as the one before, so that most records of a large overlay lie in huge pages.
template <class Record>
class RecordPool {
 public:
  /// The number of records ever made, in use or not.
  unsigned Size() const { return _size; }
  Record* At(unsigned position) const {
    const unsigned place = position + FirstChunkSize, chunk = std::bit_width(place / FirstChunkSize) - 1;
    return const_cast<Record*>(&_chunks[chunk][place - (FirstChunkSize << chunk)]);
  }
  /// Makes one more empty record.
  Record* Append() {
    if (const std::size_t next = std::size_t{FirstChunkSize} << _chunks.size();
        _size + FirstChunkSize == next) {
      std::vector<Record> chunk;
      Poly::ReserveLarge(chunk, next, Poly::CallingThread);
      _chunks.push_back(std::move(chunk));
    }
    Record* const record = &_chunks.back().emplace_back();
    ++_size;
    return record;
  }

 private:
  static constexpr unsigned FirstChunkSize = 128;

  std::vector<std::vector<Record>> _chunks;
  unsigned _size = 0;
};

/// Walks the stored records of one kind in the order in which their places were first made. Records may be
/// added and removed on the way: a removed one is not met, a new one only if it takes a free place further
/// on.
template <class Record>
class ElementTableIterator {
 public:
  explicit ElementTableIterator(const RecordPool<Record>& pool) : _pool(&pool), _end(pool.Size()) { Skip(); }

  Record* operator*() const { return _pool->At(_position); }
  ElementTableIterator& operator++() {
    ++_position;
    Skip();
    return *this;
  }
  bool operator==(const ElementTableIterator& other) const { return _position == other._position; }

  ElementTableIterator begin() const { return *this; }
  ElementTableIterator end() const {
    ElementTableIterator last = *this;
    last._position = _end;
    return last;
  }
  /// The records as they are now, as pointers to `As`.
  template <class As = Record>
  std::vector<As*> ToVector() const {
    std::vector<As*> records;
    for (Record* record : *this) records.push_back(record);
    return records;
  }

 private:
  void Skip() {
    while (_position < _end && _pool->At(_position)->serial == 0) ++_position;
  }

  const RecordPool<Record>* _pool;
  unsigned _position = 0;
  unsigned _end;
};

}  // namespace PolyOverlay
