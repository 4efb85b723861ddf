#pragma once

#include "QORPolyInterferenceOper.h"

namespace Poly::Planning {

/// Knows how near two objects come before an interference operator has something to say.
class OperatorGaps {
 public:
  explicit OperatorGaps(QORPolyInterferenceOper& oper);

  /// Returns false for an operator that is none of the library's own and may refuse whatever it likes.
  bool AreKnown() const { return _areKnown; }
  /// Returns false if the operator's filters leave out these two objects.
  bool IsSeen(int firstId, int secondId) const;
  /// Returns how far apart two objects have to be for no clearance to be found.
  double GetClearance() const { return _clearance; }
  /// Returns true if the operator tells objects that only touch from those that clash.
  bool HasContacts() const { return _oper.CastToClashContactOper() != nullptr; }
  /// Returns how deep two objects may be in each other and still only touch.
  double GetContactDepth(const QORBVHTree& first, const QORBVHTree& second) const;

 private:
  QORPolyInterferenceOper& _oper;
  bool _areKnown;
  double _clearance = 0;
};

}  // namespace Poly::Planning
