#include "QORZULOutput.h"

#include <iostream>
#include <limits>

QORZULOutput::QORZULOutput(const char* fileName) : std::ofstream(fileName ? fileName : "") {
  precision(std::numeric_limits<double>::max_digits10);
}

std::ostream& QORZULOutput::GetOut() { return std::cout; }
