/*
 * Draws people, alone, in groups or with a sign beside them. Where one shape stands before
 * another, a wider form of the front one is first cut out of the back one, and then the front one
 * is drawn into the gap. Each cut carries an identifier that has to be unique among all glyphs,
 * since they share a page.
 */
import { box, cut, disc, fill, glyph, holes, line, shoulders } from "./drawing.ts";

/** A person who leaves the lower right corner for a sign. */
const PERSON = fill(disc(112, 78, 52), shoulders(112, 146, 92, 228));

/**
 * Kept apart because the one behind is cut before the one in front is added.
 */
const PAIR = {
  front: fill(disc(98, 92, 44), shoulders(98, 150, 78, 220)),
  behind: fill(disc(172, 84, 38), shoulders(170, 138, 70, 206)),
};

/**
 * A cut and the sign in it have to move together: UserBadge cuts a disc of radius 58 and draws one
 * of 42 round the same centre, which leaves a ring of 16. UsersStaggered cuts twice, one cut
 * within the other, and so needs two identifiers.
 */
export const PEOPLE_GLYPHS = {
  PersonWaving: glyph(
    cut(
      "person-waving-arm",
      line(62, "M164 150c22-16 38-46 40-94"),
      fill(
        disc(112, 64, 40),
        "M112 118c42 0 66 26 66 70v30a14 14 0 0 1-14 14H60a14 14 0 0 1-14-14v-30c0-44 24-70 66-70z",
      ),
    ),
    line(32, "M164 150c22-16 38-46 40-94"),
  ),
  User: glyph(fill(disc(128, 78, 54), shoulders(128, 146, 100, 232))),
  UserBadge: glyph(
    cut("user-badge-cut", fill(disc(190, 188, 58)), PERSON),
    holes(disc(190, 188, 42), disc(190, 188, 20)),
  ),
  UserCircle: glyph(
    cut(
      "user-circle-cut",
      fill(disc(128, 98, 38), shoulders(128, 150, 74, 280), disc(204, 204, 46)),
      fill(disc(128, 128, 104)),
    ),
    fill(disc(204, 204, 28)),
  ),
  UserMinus: glyph(cut("user-minus-cut", line(64, "M158 198h66"), PERSON), line(22, "M158 198h66")),
  UserPlus: glyph(cut("user-plus-cut", line(64, "M192 164v68M158 198h68"), PERSON), line(22, "M192 164v68M158 198h68")),
  Users: glyph(
    fill(
      disc(92, 84, 44),
      disc(184, 92, 34),
      "M180 142c36 0 58 26 60 64a14 14 0 0 1-14 15h-26c0-32-12-58-34-74 4-3 9-5 14-5z",
    ),
    line(44, "M42 199c3-24 23-36 50-36s47 12 50 36z"),
  ),
  UsersPlus: glyph(
    cut(
      "users-plus-cut",
      line(62, "M200 166v64M168 198h64"),
      fill(disc(92, 84, 44), shoulders(92, 142, 76, 222)) +
        line(32, "M162 58a30 30 0 0 1 0 52M182 146c12 5 22 14 28 26"),
    ),
    line(22, "M200 166v64M168 198h64"),
  ),
  UsersStaggered: glyph(
    cut(
      "users-staggered-cut",
      fill(disc(98, 92, 60)),
      cut("users-staggered-arms", fill(shoulders(98, 134, 94, 236), box(0, 206, 256, 50, 0)), PAIR.behind),
    ),
    PAIR.front,
  ),
};
