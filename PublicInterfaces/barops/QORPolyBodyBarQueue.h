#pragma once

#include <vector>

#include "QORIPolyBodyBarCache.h"

/// Records of bars in the order of a comparer; no two of them are equal. They lie side by side in short
/// sorted runs, so that a search reads few places in memory.
class QOR_EXPORT QORPolyBodyBarQueue {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;

  /// What the queue keeps beside a record, to order most records without reading them.
  struct Rank {
    double value = 0;
    unsigned long long number = 0;
  };

  /// The order of a queue.
  class QOR_EXPORT Comparer {
   public:
    virtual ~Comparer() = default;
    /// Below 0 when `a` comes first, above 0 when `b` does, 0 when they are equal.
    virtual int Compare(const Bar_Data* a, const Bar_Data* b) const = 0;
    /// A record of lower rank must come first; `Compare` is only asked about records of the same rank.
    virtual Rank GetRank(const Bar_Data&) const { return {}; }
  };

  /// A position in the queue, which goes both ways. It holds only until the queue changes.
  class QOR_EXPORT Iterator {
   public:
    bool End() const { return _run >= _queue->_runs.size(); }
    Bar_Data* Get() const { return End() ? nullptr : _queue->_runs[_run][_position].bar; }
    Iterator& operator++();
    /// Before the first record it is at the end as well.
    Iterator& operator--();

   private:
    friend class QORPolyBodyBarQueue;
    Iterator(const QORPolyBodyBarQueue& queue, std::size_t run, std::size_t position)
        : _queue(&queue), _run(run), _position(position) {}

    const QORPolyBodyBarQueue* _queue;
    std::size_t _run, _position;
  };

  /// The comparer has to outlive the queue.
  explicit QORPolyBodyBarQueue(const Comparer& comparer) : _comparer(comparer) {}

  /// Returns the record itself, or the equal one that is there already and stays.
  Bar_Data* Insert(Bar_Data* bar);
  /// The equal record, or null.
  Bar_Data* Find(const Bar_Data* bar) const;
  /// Takes the equal record out; S_FALSE when there is none.
  HRESULT Remove(const Bar_Data* bar);
  void Clear();

  int Size() const { return _size; }
  Iterator First() const { return {*this, 0, 0}; }
  Iterator Last() const;

 private:
  struct Entry {
    Rank rank;
    Bar_Data* bar;
  };

  Entry MakeEntry(const Bar_Data* bar) const;
  bool IsBefore(const Entry& a, const Entry& b) const;
  /// The first position whose record does not come before the entry; the end if there is none.
  Iterator LowerBound(const Entry& entry) const;
  bool IsAt(const Iterator& position, const Entry& entry) const;

  const Comparer& _comparer;
  std::vector<std::vector<Entry>> _runs;  ///< none is empty
  std::vector<Entry> _lasts;              ///< of each run
  int _size = 0;
};
