/*
 * Lets the function given to RunProgram throw std::bad_alloc, and expects one line on the error
 * stream and the exit code 1.
 */
#include "Program.h"

#include <gtest/gtest.h>

#include <new>

namespace {

TEST(RunProgram, SaysInASentenceThatMemoryIsShort) {
  char name[] = "program";
  char* words[] = {name};
  testing::internal::CaptureStderr();
  const int code = RunProgram(1, words, "program", [](Arguments&) { throw std::bad_alloc(); });
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "program: there is not enough memory\n");
  EXPECT_EQ(code, 1);
}

}  // namespace
