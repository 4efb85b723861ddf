#pragma once

#include "QORPolyActiveCacheObserver.h"
#include "QORPolyBodyBarLight.h"

/// The bars that wait for an operation: an ordered queue of records, which can also be looked up by their
/// bar.
///
/// A record is handed out by `New`, queued by `Add`, and free again after `Free` or a removal. It belongs to
/// its cache and is never deleted by the user. One thread uses a cache at a time.
class QOR_EXPORT QORIPolyBodyBarCache : public QORPolyRefCounted {
 public:
  struct Bar_Data : QORPolyBodyBarLight {
    /// Belongs to the manager of bar data, which uses one of the two.
    union {
      double value;  ///< for the managers of lengths, the square of the bar's length
      void* pointer;
    } data{};
    Bar_Data* link = nullptr;  ///< the cache's own
    int index = 0;             ///< from 1, in the order in which the cache has made its records
  };
  using Observer = QORPolyActiveCacheObserver<Bar_Data>;

  /// Walk over the queue in its order. The cache may not change meanwhile.
  class QOR_EXPORT Iterator : public QORPolyRefCounted {
   public:
    virtual Bar_Data* Get() const = 0;  ///< null past the end
    virtual Iterator& Next() = 0;
    virtual void Begin() = 0;
    virtual bool End() const = 0;
  };

  /// Says what data a bar carries and how bars are ordered.
  class QOR_EXPORT BarDataManager : public virtual QORPolyRefCounted {
   public:
    /// Stores the bar's data in the record.
    virtual HRESULT ComputeData(Bar_Data& bar) = 0;
    /// Releases what `ComputeData` has attached; also called for records that have no data yet.
    virtual void FreeData(const Bar_Data& /*bar*/) {}
    /// Below 0 when `a` comes first, above 0 when `b` does, 0 when they tie. The answer for two queued
    /// records must never change.
    virtual int Compare(const Bar_Data* a, const Bar_Data* b) const = 0;
    /// The same with a tolerance.
    virtual int TolCompare(const Bar_Data* a, const Bar_Data* b) const { return Compare(a, b); }
  };

  /// Says which bars may enter the queue.
  class QOR_EXPORT BarFilter : public virtual QORPolyRefCounted {
   public:
    virtual bool IsCandidate(const Bar_Data& bar) = 0;
  };

  /// With one reference for the caller.
  virtual Iterator* GetIterator() = 0;
  /// A record to fill; one that is used again still has its old bar and data.
  virtual Bar_Data* New() = 0;
  /// For a record that is not queued.
  virtual void Free(const Bar_Data* const& bar) = 0;
  /// Returns the record that stands for the bar from now on. If the bar is known already, that is the known
  /// record and the one passed stays the caller's. If an observer refuses the bar, the record is freed and
  /// the answer is null.
  virtual Bar_Data* Add(Bar_Data* bar) = 0;
  /// Null when no such bar is queued.
  virtual Bar_Data* Find(const QORPolyBodyBarLight& key) const = 0;
  virtual Bar_Data* Find(const Bar_Data* bar) const = 0;
  /// Takes the bar out of the queue and frees its record. S_FALSE when it is not queued.
  virtual HRESULT Remove(const QORPolyBodyBarLight& key) = 0;
  /// The same for the queued record that is equal to this one, with `exact` only for this very record. It is
  /// freed only if told so.
  virtual HRESULT Remove(const Bar_Data* bar, bool free, bool exact) = 0;
  virtual int Size() const = 0;
  /// Frees all queued records.
  virtual void Clear() = 0;
  /// The cache holds a reference. E_INVALIDARG for null and for an observer that is there already.
  virtual HRESULT RegisterObserver(Observer* observer) = 0;
  virtual HRESULT UnregisterObserver(Observer* observer) = 0;
};

/// An empty cache that keeps its bars in the order of their numbers, with one reference for the caller.
QOR_EXPORT QORIPolyBodyBarCache* CreateBarBucketsQueueCache();
