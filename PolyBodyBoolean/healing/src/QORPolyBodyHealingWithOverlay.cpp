#include "QORPolyBodyHealingWithOverlay.h"
