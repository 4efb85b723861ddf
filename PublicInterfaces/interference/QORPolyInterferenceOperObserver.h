#pragma once

#include "QORPolyRefCounted.h"

class QORBVHTreeSet;
class QORIPolyInterfInputCoupleFilter;
class QORPolyInterfWarningList;
class QORPolyInterferenceList;
class QORPolyInterferenceOper;

/// Follows the life of one interference operator, on the thread that calls it.
class QOR_EXPORT QORPolyInterferenceOperObserver : public QORPolyRefCounted {
 public:
  virtual void OnSetFirstOperand(const char* operatorName, QORBVHTreeSet* set) = 0;
  virtual void OnSetSecondOperand(const char* operatorName, QORBVHTreeSet* set) = 0;
  /// The check point of an operand is 0, or -1 when it is not set. The collision and the ACM operator tell
  /// nothing of their runs.
  virtual void OnRunBegin(int firstCheckPoint, int secondCheckPoint) = 0;
  virtual void OnRunEnd() = 0;
  /// The list that is about to be handed out; null before the first run.
  virtual void OnGetResult(QORPolyInterferenceList* list) = 0;
  virtual void OnGetWarnings(QORPolyInterfWarningList* warnings) = 0;
  virtual void OnAddInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) = 0;
  virtual void OnRemoveInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) = 0;
  virtual void OnAddRepCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) = 0;
  virtual void OnRemoveRepCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) = 0;
  virtual void OnSetObserver(QORPolyInterferenceOper* oper) = 0;
};
