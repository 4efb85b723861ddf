#include "QORPolyInitializeStaticVariablesTS.h"

#include "PolyForEachRange.h"

HRESULT QORPolyInitializeStaticVariablesTS::InitializeStaticVariables() {
  // The mathematics are ready from the start. What is left is the place of the workers, which this makes
  // once.
  Poly::GetNbThreadsForCPUIntensiveUsage();
  return S_OK;
}
