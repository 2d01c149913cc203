#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

using Lines = Drawing;

struct Line {
  Point p0, p1;
  int end0, end1, radius;

  void draw(Memimage* i, const Rectangle& clipr) const {
    Memimageline_(i, p0, p1, end0, end1, radius, Memopaque, ZP, clipr, S);
  }
};

constexpr int arrow(int meet, int back, int out) {
  return int(uint32_t(Endarrow) | meet << 5 | back << 14 | uint32_t(out) << 23);
}

TEST_F(Lines, LookLikeThis) {
  struct {
    Line line;
    std::string picture;
  } cases[] = {
      {{{2, 2}, {6, 2}, Endsquare, 3, 1},
       "..........\n"
       "..#####...\n"
       "..#####...\n"
       "..#####...\n"
       "..........\n"},
      {{{4, 3}, {4, 3}, Endsquare, Endsquare, 2},
       "..........\n"
       "..........\n"
       "..........\n"
       "..#####...\n"
       "..........\n"},
      {{{1, 2}, {8, 2}, Endsquare, arrow(3, 3, 2), 0},
       "......#...\n"
       "......##..\n"
       ".########.\n"
       "......##..\n"
       "......#...\n"},
      {{{2, 2}, {7, 2}, Enddisc, Enddisc, 1},
       "..........\n"
       "..######..\n"
       ".########.\n"
       "..######..\n"
       "..........\n"},
      {{{1, 0}, {5, 4}, Endsquare, Endsquare, 0},
       ".#........\n"
       "..#.......\n"
       "...#......\n"
       "....#.....\n"
       ".....#....\n"},
      {{{1, 1}, {8, 3}, Endsquare, Endsquare, -1},
       "..........\n"
       "..........\n"
       "..........\n"
       "..........\n"
       "..........\n"},
  };
  for (const auto& c : cases) {
    Image i = make(Rect(0, 0, 10, 5), GREY1);
    c.line.draw(i.get(), i->R);
    EXPECT_EQ(show(i.get()), c.picture);
  }
}

TEST_F(Lines, HaveHalvesOfOneLength) {
  for (Line line : {Line{{1, 1}, {21, 2}, 0, 0, 0}, {{21, 2}, {1, 1}, 0, 0, 0}}) {
    Image i = make(Rect(0, 0, 23, 3), GREY1);
    line.draw(i.get(), i->R);
    EXPECT_EQ(show(i.get()),
              ".......................\n"
              ".###########...........\n"
              "...........###########.\n")
        << "from " << line.p0.String();
  }
}

TEST_F(Lines, AreTheSameBackwardsAndInPieces) {
  const Rectangle all = Rect(0, 0, 40, 40);
  for (int round = 0; round < 3000; round++) {
    auto end = [&] {
      return from(0, 3) ? from(0, 2) : arrow(from(0, 20), from(0, 20), from(0, 9));
    };
    Line line = {
        {from(-9, 49), from(-9, 49)}, {from(-9, 49), from(-9, 49)}, end(), end(), from(0, 4)};
    if (round % 4 == 0) line.p1.Y = line.p0.Y;
    if (line.p0 == line.p1) continue;
    Image whole = make(all, GREY1);
    line.draw(whole.get(), all);

    Image backwards = make(all, GREY1);
    Line{line.p1, line.p0, line.end1, line.end0, line.radius}.draw(backwards.get(), all);
    ASSERT_EQ(show(backwards.get()), show(whole.get()));

    // Only the box needs to be drawn, and it may be cut anywhere.
    Image pieces = make(all, GREY1);
    Rectangle box = Memlinebbox(line.p0, line.p1, line.end0, line.end1, line.radius);
    Point cut = {from(1, 39), from(1, 39)};
    for (Rectangle r : {Rect(0, 0, cut.X, cut.Y), Rect(cut.X, 0, 40, cut.Y),
                        Rect(0, cut.Y, cut.X, 40), Rect(cut.X, cut.Y, 40, 40)})
      if (Rectclip(&r, box)) line.draw(pieces.get(), r);
    ASSERT_EQ(show(pieces.get()), show(whole.get()))
        << line.p0.String() << line.p1.String() << " ends " << line.end0 << "," << line.end1
        << " radius " << line.radius;
    ASSERT_EQ(pieces->Clipr, all);
  }
}

TEST_F(Lines, HaveABox) {
  const Point a = {0, 0}, b = {10, 0};
  EXPECT_EQ(Memlinebbox(a, b, 0, 0, 1), Rect(-1, -1, 12, 2));
  EXPECT_EQ(Memlinebbox(a, b, 0, Endarrow, 1), Rect(-4, -4, 15, 5));
  EXPECT_EQ(Memlinebbox(a, b, 0, Endarrow | 1 << 5, 1), Rect(-1, -1, 12, 2));
  EXPECT_EQ(Memlinebbox(a, b, 0, arrow(5, 30, 4), 0), Rect(-19, -4, 15, 5));
}

TEST_F(Lines, MayBeginAndEndFarAway) {
  constexpr int64_t far = int64_t(1) << 31;
  for (Line line : {Line{{-far, 1}, {far, 1}, 0, 0, 0},
                    {{1, far}, {1, -far}, 0, 0, 0},
                    {{-far, -far}, {far, far}, 0, 0, 0},
                    {{1, 1}, {1, 1}, 0, 0, INT32_MAX}}) {
    Image i = make(Rect(0, 0, 3, 3), GREY1);
    Memimageline_(i.get(), line.p0, line.p1, 0, 0, line.radius, Memopaque, line.p0, i->R, S);
    EXPECT_TRUE(isset(i.get(), 1, 1)) << line.p0.String();
  }
}

TEST_F(Lines, JoinWithDiscs) {
  const Point corner[] = {{1, 1}, {6, 1}, {6, 4}};
  Image i = make(Rect(0, 0, 9, 6), GREY1);
  Mempoly(i.get(), corner, Endsquare, Endsquare, 1, Memopaque, ZP, S);
  EXPECT_EQ(show(i.get()),
            ".######..\n"
            ".#######.\n"
            ".#######.\n"
            ".....###.\n"
            ".....###.\n"
            ".........\n");
}

}  // namespace
}  // namespace memdraw
