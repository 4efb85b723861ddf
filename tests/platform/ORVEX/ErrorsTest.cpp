/*
 * Checks that a fatal error ends the process and prints the place before the message.
 */
#include <gtest/gtest.h>

#include "QORFatalErrorSimple.h"

namespace {

TEST(Errors, FatalOnesSayWhatAndWhere) {
  EXPECT_DEATH(QORFatalErrorSimple("rings are closed", "sweep"), "sweep: rings are closed");
}

}  // namespace
