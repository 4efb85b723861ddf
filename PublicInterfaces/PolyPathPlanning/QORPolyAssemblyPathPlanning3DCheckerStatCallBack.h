#pragma once

#include <map>
#include <mutex>

#include "QORPolyPPConfigurationChecker.h"

/// Counts the rejected configurations by the first body that was in the way, and prints the counts when it
/// ends.
class QOR_EXPORT QORPolyAssemblyPathPlanning3DCheckerStatCallBack
    : public QORPolyPPConfigurationChecker::StatCallBack {
 public:
  using Collision = QORPolyPPConfigurationChecker::Collision;
  struct RejectInfo {
    int count = 0;
    std::vector<QORMathPoint> points;  ///< where it happened, as far as that is known
  };

  void OnRejectConfig(const Collision& collision, const QORPolyPPPosition&, int) override;
  std::map<int, RejectInfo> GetRejectStat() const;

 private:
  ~QORPolyAssemblyPathPlanning3DCheckerStatCallBack() override;

  mutable std::mutex _mutex;
  std::map<int, RejectInfo> _rejects;  ///< by body; -1 where none was named
};
