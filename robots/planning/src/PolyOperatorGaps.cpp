/*
 * Works out from an interference operator's type and settings at what distance or depth it starts
 * to report two objects. The type and the clearance are read once in the constructor, so a
 * clearance changed later is not noticed, while filters and contact accuracy are asked of the
 * operator on each call.
 */
#include "PolyOperatorGaps.h"

#include <algorithm>
#include <typeinfo>

#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyInterfClashClearanceOper.h"
#include "QORPolyInterfClashContactClearanceOper.h"
#include "QORPolyInterfCollisionOper.h"

using namespace Poly::Planning;

OperatorGaps::OperatorGaps(QORPolyInterferenceOper& oper) : _oper(oper) {
  // Compares the exact type, so a class derived from one of these counts as unknown.
  const std::type_info& type = typeid(oper);
  _areKnown = type == typeid(QORPolyInterfClashOper) || type == typeid(QORPolyInterfClashContactOper) ||
              type == typeid(QORPolyInterfClashClearanceOper) ||
              type == typeid(QORPolyInterfClashContactClearanceOper) ||
              type == typeid(QORPolyInterfCollisionOper);
  if (auto* const withContact = oper.CastToClashContactClearanceOper())
    _clearance = withContact->GetClearanceTolerance();
  else if (auto* const withClash = oper.CastToClashClearanceOper())
    _clearance = withClash->GetClearanceTolerance();
  _clearance = std::max(_clearance, 0.0);
}

bool OperatorGaps::IsSeen(int firstId, int secondId) const {
  QORRawCollPV filters;
  _oper.GetInputCoupleFilterList(filters);
  // A filter that returns true leaves the pair out, and one is enough. Without filters all pairs
  // are seen.
  return std::none_of(filters.begin(), filters.end(), [&](void* filter) {
    return static_cast<QORIPolyInterfInputCoupleFilter*>(filter)->Filter(firstId, secondId);
  });
}

double OperatorGaps::GetContactDepth(const QORBVHTree& first, const QORBVHTree& second) const {
  QORPolyInterfClashContactOper* const oper = _oper.CastToClashContactOper();
  if (!oper) return 0;
  double depth = 0;
  // Both sags add up: 0.2 and 0.1 without a chooser allow a depth of 0.3. Each tree needs a root
  // whose attribute leads to its body.
  for (const QORBVHTree* const tree : {&first, &second}) {
    const double sag = QORPolyGetSag(*QORPolyBVHAttribute::Get(*tree->GetRoot())->GetPolyBody());
    depth += oper->GetContactAccuracyChooser() ? oper->GetContactAccuracyChooser()->ChooseAccuracy(sag) : sag;
  }
  return depth;
}
