#pragma once

#include <mutex>

#include "QORPolyPPPosition.h"

/// Derive from it to follow how the trees of a solver grow. The threads of a run take turns to call it.
class QOR_EXPORT QORPolyPathPlanningSolverCallback : public QORPolyRefCounted {
 public:
  /// A tree grew by a configuration; the parent is null for its root. `onContact`: an obstacle stopped it
  /// there.
  virtual void AddConfiguration(QORPolyPPPosition& configuration, QORPolyPPRRTNode* parent, bool onContact,
                                bool fromTarget) = 0;
  /// The same for one that the caller asked for.
  virtual void AddManualConfiguration(QORPolyPPPosition& configuration, QORPolyPPRRTNode* parent,
                                      bool onContact, bool fromTarget) {
    AddConfiguration(configuration, parent, onContact, fromTarget);
  }
  virtual void TestConfiguration(const QORPolyPPPosition& /*configuration*/, int /*result*/) {}
  /// Nothing could be reached from there towards the sample.
  virtual void RejectConfiguration(const QORPolyPPPosition& /*sample*/, const QORPolyPPPosition& /*from*/) {}
  virtual void ReachedTarget(const QORPolyPPPosition& /*target*/, bool /*last*/) {}
  virtual void RewireNode(const QORPolyPPRRTNode& /*node*/, const QORPolyPPRRTNode* /*oldParent*/,
                          const QORPolyPPRRTNode* /*newParent*/) {}

  /// Held around the operations above whenever several threads may be calling.
  void Lock() { _mutex.lock(); }
  void UnLock() { _mutex.unlock(); }
  /// Whether the call comes from an attempt to reach the goal or to join the trees.
  bool GetTryConnect() const { return _tryConnect; }
  void SetTryConnect(bool tryConnect) { _tryConnect = tryConnect; }

 private:
  std::mutex _mutex;
  bool _tryConnect = false;
};
