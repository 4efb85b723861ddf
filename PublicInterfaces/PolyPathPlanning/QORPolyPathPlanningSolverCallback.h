#pragma once

#include <mutex>

#include "QORPolyPPPosition.h"

/// Derive from it to follow how the trees of a solver grow. The threads of a run take turns to call it.
class QOR_EXPORT QORPolyPathPlanningSolverCallback : public QORPolyRefCounted {
 public:
  /// Is told that a tree grew by a configuration. The parent is null for its root. `onContact` is 1 where an
  /// obstacle stopped the extension, and `fromTarget` is 1 for the tree that grows from the target.
  virtual void AddConfiguration(QORPolyPPPosition* configuration, QORPolyPPRRTNode* parent,
                                unsigned char onContact, int fromTarget) = 0;
  /// Is told the same of a configuration that the caller asked for.
  virtual void AddManualConfiguration(QORPolyPPPosition* configuration, QORPolyPPRRTNode* parent,
                                      unsigned char onContact, int fromTarget) {
    AddConfiguration(configuration, parent, onContact, fromTarget);
  }
  /// Is told that a checker has tested a configuration by itself, and its
  /// `QORPolyPPConfigurationChecker::CollisionType`. Most of a straight way needs no such test.
  virtual void TestConfiguration(const QORPolyPPPosition* /*configuration*/, int /*result*/) {}
  /// Is told that nothing could be reached from there towards the sample. The straight way to the target is
  /// tried before there are samples, and nobody is told when it is not free.
  virtual void RejectConfiguration(const QORPolyPPPosition* /*sample*/, const QORPolyPPPosition* /*from*/) {}
  virtual void ReachedTarget(QORPolyPPPosition* /*target*/, unsigned char /*last*/) {}
  virtual void RewireNode(QORPolyPPRRTNode& /*node*/, const QORPolyPPRRTNode* /*oldParent*/,
                          const QORPolyPPRRTNode* /*newParent*/) {}

  /// Whenever several threads may be calling, the solver holds this lock around the operations above. They
  /// may test configurations themselves, so one thread can take it several times.
  void Lock() { _mutex.lock(); }
  void UnLock() { _mutex.unlock(); }
  /// Returns true if the call comes from an attempt to reach the goal or to join the trees. Tests do not say
  /// what they are for: when the solver calls `TestConfiguration`, this is false.
  bool GetTryConnect() const { return _tryConnect; }
  void SetTryConnect(bool tryConnect) { _tryConnect = tryConnect; }

 private:
  std::recursive_mutex _mutex;
  bool _tryConnect = false;
};
