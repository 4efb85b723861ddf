#include "QORZULOutput.h"

#include <iostream>

std::ostream& QORZULOutput::GetOut() { return std::cout; }
