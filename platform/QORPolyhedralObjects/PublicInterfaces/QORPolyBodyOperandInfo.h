#pragma once

#include "QORPolyBody.h"

class QORMathTransformation;

/// One operand of an operation on several bodies; nothing is owned.
struct QORPolyBodyOperandInfo {
  QORPolyBody* body = nullptr;
  const QORMathTransformation* transformation = nullptr;  ///< null: identity
  int tag = 0;  ///< the caller's number for the operand, different for each of them
};

/// A cell of an operand, from which a cell of a result comes.
struct QORPolyBodyOperandCell {
  QORPolyBody* body = nullptr;
  QORPolyCell* cell = nullptr;
  int tag = 0;          ///< that of the operand
  int orientation = 1;  ///< -1: a face is turned over. Edges made by an overlay say 1 whichever way they run
};
