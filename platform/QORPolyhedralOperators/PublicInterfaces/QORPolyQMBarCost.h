#pragma once

/// What a decimator keeps in its heap for one possible collapse.
struct QORPolyQMBarCost {
  double cost = 0;
  unsigned id = 0;   ///< of the bar or node that would go
  unsigned end = 0;  ///< the decimator's own: the end that stays, a class of priority, or a frame
};
