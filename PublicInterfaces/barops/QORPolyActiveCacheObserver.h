#pragma once

#include "QORPolyObserver.h"

/// Hears of the records that enter and leave the queue of a cache, and may keep them out.
template <class Record>
class QORPolyActiveCacheObserver : public QORPolyObserver<QORPolyActiveCacheObserver<Record>> {
 public:
  /// Asked before the record enters the queue; false keeps it out.
  virtual bool AcceptBar(const Record&) { return true; }
  // The answers to these are ignored.
  virtual HRESULT ReactToAddBar(const Record&) { return S_OK; }
  virtual HRESULT ReactToRemoveBar(const Record&) { return S_OK; }
  /// The record is about to be used again: the moment to release its data.
  virtual HRESULT ReactToFreeBar(const Record&) { return S_OK; }
};
