// Stops operators wherever they ask, in the order of a single thread.
#include <gtest/gtest.h>

#include <functional>
#include <utility>

#include "Bodies.h"
#include "PolyStopQuestion.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyNaryCombine.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNarySplitter.h"
#include "QORPolyBodySplitter.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

namespace {

TEST(StoppedRuns, LeaveOperandsAloneAndNoResult) {
  // With a single thread the questions come in a fixed order, so that each pass below stops one
  // question later than the last.
  const Poly::ThreadLimit oneAfterTheOther(1);
  // Gives a cube with sides of 2, so the bodies at 0 and 1 overlap in the cube from 1 to 2.
  const auto makeBody = [](double low) {
    test::Triangles box;
    box.AddBox({low, low, low}, {2, 2, 2});
    return QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*test::MakeMesh(box));
  };
  const test::Body box = makeBody(0), other = makeBody(1);
  const auto before = test::Describe(*box), otherBefore = test::Describe(*other);
  // Counts runs that have begun but not ended. It must be back at 0 even when an exception leaves
  // the run; cases that do not pass the observer on leave it at 0 anyway.
  struct : QORPolyBodyNaryObserver {
    void Begins(Operands) override { ++nbOpen; }
    void Ends(HRESULT) override { --nbOpen; }
    int nbOpen = 0;
  } observer;
  // Shared by all cases. Each run has to find it null, which the end of the loop below takes care
  // of.
  QORPolyBody* result = nullptr;
  const struct {
    const char* name;
    std::function<HRESULT()> run;
  } cases[] = {
      {"boolean",
       [&] {
         return QORPolyBodyBoolean().Run(*box, nullptr, *other, nullptr, QORPolyBoolean::eBooleanUnion,
                                         result, &observer);
       }},
      {"splitter",
       [&] {
         QORPolyBodySplitter splitter;
         const HRESULT code = splitter.Run(*box, nullptr, *other, nullptr, 0);
         // The code of a failed run is passed on, and a result is asked for only after success.
         return FAILED(code) ? code : splitter.GetResult(result, nullptr, QORPolyBodySplitter::eLHS, 0);
       }},
      {"splitter by many tools",
       [&] {
         QORPolyBodyNarySplitter splitter;
         splitter.SetOptions(QORPolyBodyNarySplitter::Options(QORGetDefaultTolerance()));
         splitter.SetOperandToSplit(*box, nullptr, 0);
         splitter.AddSplitterOperand(*other, nullptr, 1);
         const HRESULT code = splitter.Run();
         return FAILED(code) ? code : splitter.GetResult(result);
       }},
      {"combine",
       [&] {
         QORPolyBodyOverlayOptions options;
         options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
         QORPolyBodyNaryCombine combine;
         combine.SetOptions(options);
         combine.SetObserver(&observer);
         combine.AddPolyBody(*box, nullptr);
         combine.AddPolyBody(*other, nullptr);
         const HRESULT code = combine.Run();
         return FAILED(code) ? code : combine.GetResult(result);
       }},
      {"healing",
       [&] {
         QORPolyBodyHealingWithOverlay healing;
         const HRESULT code = healing.Run(*box, nullptr, 0);
         return FAILED(code) ? code : healing.GetResult(result, nullptr);
       }},
  };
  for (const auto& [name, run] : cases) {
    int nbStops = 0;
    // Pass n lets n questions through and stops at the next: 0 stops at the first, 3 at the
    // fourth. The first run with no question left to stop at finishes and ends the loop.
    for (bool isStopped = true; isStopped; ++nbStops) {
      isStopped = false;
      int left = nbStops;
      const std::function<bool()> mayGoOn = [&] { return left-- > 0; };
      // Holds the address of `mayGoOn`, so it is declared after it and destroyed before it.
      const Poly::StopQuestion question(&mayGoOn);
      try {
        // A stop has to arrive as the exception Poly::Stopped; a failure code returned instead
        // counts as an error.
        EXPECT_TRUE(SUCCEEDED(run())) << name << ", stop " << nbStops;
      } catch (const Poly::Stopped&) {
        isStopped = true;
      }
      // Works both ways: a stopped run may not leave a result, and a finished one must.
      ASSERT_EQ(result == nullptr, isStopped) << name << ", stop " << nbStops;
      ASSERT_EQ(observer.nbOpen, 0) << name << ", stop " << nbStops;
      // Releases the result and sets the pointer back to null for the next pass.
      test::Body::Attach(std::exchange(result, nullptr)).Reset();
    }
    // The finishing pass is counted too, so an operator that never asks would end with 1.
    EXPECT_GT(nbStops, 1) << name;
  }
  // Compared once after all cases, so a difference here does not tell which operator caused it.
  EXPECT_EQ(test::Describe(*box), before);
  EXPECT_EQ(test::Describe(*other), otherBefore);
}

}  // namespace
