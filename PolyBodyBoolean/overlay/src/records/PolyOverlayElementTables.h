#pragma once

#include <algorithm>
#include <vector>

#include "PolyOverlayOrderings.h"
#include "PolyOverlayRecordPool.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

/// The counters from which the six tables number their records.
struct RecordCounters {
  unsigned lastElementId[2] = {0, 1};  ///< of the even and of the odd family; each goes in steps of 2
  unsigned lastSerial = 0;
};

/// The tips, the bars or the triangles. A released record keeps its id, and is used again for an operand of
/// the same parity.
template <class Record>
class ElementPool {
 public:
  explicit ElementPool(RecordCounters& counters) : _counters(counters) {}

  /// Returns a stored copy of the prototype.
  Record* Acquire(const Record& prototype, int operandIndex) {
    const int family = operandIndex & 1;
    Record* record = nullptr;
    if (_free[family].empty()) {
      record = _records.Append();
      record->id = _counters.lastElementId[family] += 2;
    } else {
      record = _free[family].back();
      _free[family].pop_back();
    }
    *record = prototype;
    record->serial = ++_counters.lastSerial;
    return record;
  }

  void Release(Record* record) {
    *record = Record();
    record->serial = 0;
    _free[record->id & 1].push_back(record);
  }

  const RecordPool<Record>& GetRecords() const { return _records; }

 private:
  RecordCounters& _counters;
  RecordPool<Record> _records;
  std::vector<Record*> _free[2];
};

/// The points, the segments or the patches, found by what they say. The chains of the hash table run through
/// the records, which remember their hash: a record is taken out by identity, whatever has happened to it
/// since.
template <class Record>
class ElementTable {
 public:
  explicit ElementTable(RecordCounters& counters) : _counters(counters) {}

  /// Returns the stored record that says the same, or null.
  Record* Find(const Record& prototype) const {
    const unsigned hash = Hash(prototype);
    for (QORPolyOverlayContact* other = _buckets[Bucket(hash)]; other; other = other->nextInBucket)
      if (other->filedHash == hash && IsSame(*static_cast<Record*>(other), prototype))
        return static_cast<Record*>(other);
    return nullptr;
  }

  /// Stores a copy of the prototype, or returns S_FALSE with the record that says the same.
  HRESULT Insert(const Record& prototype, Record*& record) {
    record = Find(prototype);
    if (record) return S_FALSE;
    if (_free.empty()) {
      if (_records.Size() == _buckets.size()) Grow();
      record = _records.Append();
      record->id = _records.Size();
    } else {
      record = _free.back();
      _free.pop_back();
    }
    *record = prototype;
    record->serial = ++_counters.lastSerial;
    File(record);
    return S_OK;
  }

  void Remove(Record* record) {
    Unfile(record);
    *record = Record();
    record->serial = 0;
    _free.push_back(record);
  }

  /// Files the record again after its supports or ends have changed.
  void Refile(Record* record) {
    Unfile(record);
    File(record);
  }

  const RecordPool<Record>& GetRecords() const { return _records; }

 private:
  static constexpr unsigned NbFirstBuckets = 64;

  static unsigned Hash(const QORPolyOverlayPoint& point) { return point.HashBySupports(); }
  static unsigned Hash(const QORPolyOverlaySegment& segment) { return HashContact(&segment); }
  static unsigned Hash(const QORPolyOverlayPatch& patch) { return patch.Hash(); }
  static bool IsSame(const QORPolyOverlayPoint& a, const QORPolyOverlayPoint& b) {
    return HaveSameSupports(&a, &b);
  }
  static bool IsSame(const QORPolyOverlaySegment& a, const QORPolyOverlaySegment& b) {
    return IsSameContact(&a, &b);
  }
  static bool IsSame(const QORPolyOverlayPatch& a, const QORPolyOverlayPatch& b) { return a.IsSame(&b); }

  std::size_t Bucket(unsigned hash) const { return hash & (_buckets.size() - 1); }

  void File(Record* record) {
    record->filedHash = Hash(*record);
    Chain(record);
  }
  void Chain(Record* record) {
    QORPolyOverlayContact*& head = _buckets[Bucket(record->filedHash)];
    record->nextInBucket = head;
    head = record;
  }
  void Unfile(Record* record) {
    QORPolyOverlayContact** link = &_buckets[Bucket(record->filedHash)];
    while (*link != record) link = &(*link)->nextInBucket;
    *link = record->nextInBucket;
  }
  void Grow() {
    std::vector<QORPolyOverlayContact*>(4 * _buckets.size()).swap(_buckets);
    for (Record* record : ElementTableIterator(_records)) Chain(record);
  }

  RecordCounters& _counters;
  RecordPool<Record> _records;
  std::vector<Record*> _free;
  std::vector<QORPolyOverlayContact*> _buckets = std::vector<QORPolyOverlayContact*>(NbFirstBuckets);
};

/// The store of all records of one overlay.
struct ElementTables {
  RecordCounters counters;
  ElementPool<QORPolyOverlayTip> tips{counters};
  ElementPool<QORPolyOverlayBar> bars{counters};
  ElementPool<QORPolyOverlayTriangle> triangles{counters};
  ElementTable<QORPolyOverlayPoint> points{counters};
  ElementTable<QORPolyOverlaySegment> segments{counters};
  ElementTable<QORPolyOverlayPatch> patches{counters};
};

}  // namespace PolyOverlay
