/*
 * Checks that an environment variable keeps the answer of its first reading, even when the
 * environment changes afterwards.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "QORGetEnv.h"

namespace {

TEST(GetEnv, KeepsTheFirstAnswer) {
  ::setenv("QOR_TEST_SWITCH", "12", 1);
  const char* text = QORGetEnv("QOR_TEST_SWITCH");
  ::setenv("QOR_TEST_SWITCH", "a much longer text than before", 1);
  EXPECT_STREQ(text, "12");
  // Comparing pointers, not text, shows that the second call hands out the same stored string.
  EXPECT_EQ(QORGetEnv("QOR_TEST_SWITCH"), text);
  EXPECT_EQ(QORGetEnvInteger("QOR_TEST_SWITCH"), 12);
  EXPECT_EQ(QORGetEnv("QOR_TEST_ABSENT"), nullptr);
  EXPECT_EQ(QORGetEnvInteger("QOR_TEST_ABSENT"), 0);
}

}  // namespace
