#include "QORPolyBodyMakeManifold.h"
