#pragma once

#include <list>
#include <vector>

#include "QORIPolyInterfBuilder.h"
#include "QORPolyInterfFaceTriangleSets.h"

/// Makes one record for each **region**: a group of pairs of triangles in which each pair is adjacent to the
/// others on both objects. Clash records are held back until the end of the two trees, since they share their
/// way out. In the names of builders "V2" means this: one record for each region, not for each two objects.
class QORPolyInterfBuilderV2 : public QORIPolyInterfBuilder {
 public:
  Answer EndProcessPolyBodies() override;
  Answer EndProcessInputs() override;

 protected:
  struct Group {
    /// What it becomes unless it turns out to be a clash.
    QORIPolyInterference::InterferenceType type;
    QORPolyInterfTrianglePairSets triangles{};
    /// Where only some of those meet, these do.
    std::optional<QORPolyInterfTrianglePairSets> clashing{};
    OffsetFlags flags{};
    bool isDiscarded = false;  ///< it is the rim of a contact, and gives no record
    std::vector<Segment> segments{};
    std::optional<Approach> closest{};

    void Offer(const Approach& approach) {
      if (!closest || approach.square < closest->square) closest = approach;
    }
  };

  QORPolyInterfBuilderV2(const Settings& settings, const QORTolerance& tolerance);

  /// Merges the groups of that type that the pair is adjacent to, adds the pair, and returns the group.
  Group& AddPairToGroups(const Triangle& first, const Triangle& second,
                         QORIPolyInterference::InterferenceType type);
  /// Whether the pair is adjacent to a group of that type.
  bool IsPairInGroups(const Triangle& first, const Triangle& second,
                      QORIPolyInterference::InterferenceType type) const;
  /// Enters a pair that is within the contact distance.
  void AddContact(Triangle& first, Triangle& second, const Approach& approach);
  /// Sets the accuracies, the contact distance and the descent's tolerance for triangles.
  Answer BeginNearBodies();
  /// The squared distance up to which a pair matters.
  double GetSquareReach() const {
    return std::max(_squareContact, _settings.clearanceDistance * _settings.clearanceDistance);
  }

  double _squareContact = 0.0;

 private:
  /// Some groups that were begun one after the other. A descent works its way through space, so that these
  /// are mostly neighbours, and the boxes around them tell a pair which groups it can pass over.
  struct Stretch {
    /// A pair looks at one box for each stretch and at the groups of few: least work for some thousand
    /// groups.
    static constexpr std::size_t MostGroups = 64;
    std::list<Group> groups;
    QORPolyBoxf boxes[2];  ///< of the triangles on both sides

    bool MayHold(const Triangle& first, const Triangle& second) const {
      return boxes[0].IsIntersecting(first.box) && boxes[1].IsIntersecting(second.box);
    }
  };

  bool IsPairInGroup(const Triangle& first, const Triangle& second, const Group& group) const;
  static void MergeGroups(Group& receiving, Group& absorbed);
  std::unique_ptr<QORPolyClashInterf> MakeClash(const Group& group) const;
  std::unique_ptr<QORPolyContactInterf> MakeNearness(const Group& group) const;
  void FillTriangleMaps(const Group& group, QORPolyInterferenceImpl& record) const;
  void SharePenetration();

  std::vector<Stretch> _stretches;  ///< of the groups of the current bodies
  std::vector<std::unique_ptr<QORPolyClashInterf>> _held;
};
