#include <QORMathTransformation.h>
#include <QORVersion.h>

#include <cstdio>

int main() {
  const QORMathTransformation turn(1.0, QORMathLine(QORMathPoint(1, 2, 3), QORMathVector(0, 0, 1)));
  QORMathTransformation back;
  if (turn.ComputeInverse(back) != S_OK || !(turn * back).IsIdentity()) return 1;
  std::printf("%s\n", QORGetVersion());
}
