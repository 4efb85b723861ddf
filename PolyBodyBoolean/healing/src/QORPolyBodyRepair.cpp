#include "QORPolyBodyRepair.h"
