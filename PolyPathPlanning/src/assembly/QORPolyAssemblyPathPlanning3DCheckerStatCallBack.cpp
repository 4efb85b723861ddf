/*
 * Counts rejected configurations by the first body of the collision and writes the totals on
 * destruction. A mutex guards the table during recording and copying, so callers read their copy
 * without a lock.
 */
#include "QORPolyAssemblyPathPlanning3DCheckerStatCallBack.h"

#include "QORPolyPPReport.h"
#include "QORTolerance.h"

QORPolyAssemblyPathPlanning3DCheckerStatCallBack::~QORPolyAssemblyPathPlanning3DCheckerStatCallBack() {
  for (const auto& [body, info] : _rejects)
    QORPolyPPReport::Write("Body:", body, " was reject ", info.count, "\n");
}

void QORPolyAssemblyPathPlanning3DCheckerStatCallBack::OnRejectConfig(const Collision& collision,
                                                                      const QORPolyPPPosition&, int) {
  std::lock_guard lock(_mutex);
  RejectInfo& info = _rejects[collision.m_firstId];
  ++info.count;
  // A point at the origin counts as not set, so there can be fewer points than rejects.
  if (collision.m_point.ToVector().Norm() > QORGetDefaultTolerance().GetNumericEpsilon())
    info.points.push_back(collision.m_point);
}

std::map<int, QORPolyAssemblyPathPlanning3DCheckerStatCallBack::RejectInfo>
QORPolyAssemblyPathPlanning3DCheckerStatCallBack::GetRejectStat() const {
  std::lock_guard lock(_mutex);
  return _rejects;
}
