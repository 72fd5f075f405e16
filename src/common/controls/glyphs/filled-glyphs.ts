/*
 * Builds the filled glyphs as SVG strings when the module loads. Shapes that several glyphs share,
 * or that have to be computed, come first, and the table puts them together with the pen's
 * functions. Some of these are finished elements that go straight into a glyph. Others are bare
 * path data that must first pass through `fill`, `holes` or `edge`: put into a glyph as they are,
 * they would be mere text and draw nothing.
 */
import { MARK_PATH } from "../../../shared/look/mark-path.ts";
import {
  bar,
  box,
  cut,
  disc,
  edge,
  fill,
  foldedSheet,
  glyph,
  holes,
  line,
  onCanvas,
  polygon,
  turned,
} from "./drawing.ts";

/**
 * The body ends at 195 and the clapper starts at 210, so a gap of 15 parts them. Both are in one
 * element, so that the slashed bell can cut through them together.
 */
const BELL = fill(
  "M128 20c42 0 72 32 72 74 0 42 10 62 23 78a14 14 0 0 1-11 23H44a14 14 0 0 1-11-23c13-16 23-36 23-78 0-42 30-74 72-74z",
  "M94 210h68c-3 17-17 28-34 28s-31-11-34-28z",
);

/** A round speech bubble whose tail is a corner at its lower left. */
const BUBBLE = "M128 24a100 100 0 1 1-46 189l-38 12a14 14 0 0 1-17-17l11-38A100 100 0 0 1 128 24z";

/**
 * The outline of a plus around its centre, for use as a hole. `arm` runs from the centre to the
 * tip, round end included, and must not be less than `width`. It is one outline and not two
 * crossed bars: under the even-odd rule of `holes` the square where two bars cross would be filled
 * again.
 */
const PLUS = (x: number, y: number, arm: number, width: number): string => {
  const half = width / 2;
  // Where the straight part of an arm ends and its round end begins. For an arm of 52 and a width
  // of 24 that is 52 - 12 = 40: around 128 128 the path starts at 116 88, and the cap rises
  // another 12 to 76, which is 52 above the centre.
  const long = arm - half;
  const end = `a${half} ${half} 0 0 1 `;
  return (
    `M${x - half} ${y - long}${end}${width} 0v${long - half}h${long - half}${end}0 ${width}h${half - long}v${long - half}` +
    `${end}${-width} 0v${half - long}h${half - long}${end}0 ${-width}h${long - half}z`
  );
};

/** A frame with a sun in it and hills along its foot. */
const PICTURE = holes(
  box(24, 40, 208, 176, 28),
  "M44 66a6 6 0 0 1 6-6h156a6 6 0 0 1 6 6v90l-29-29a18 18 0 0 0-25 0l-34 34-20-20a18 18 0 0 0-25 0l-35 35z",
  disc(96, 100, 16),
);

/**
 * The outline of the gear without its hole. The teeth reach 96 from the centre, and the glyph's
 * stroke of 16 adds 8 outside, so the drawn gear reaches about 104 and keeps the canvas's margin
 * of 24. The same stroke narrows the hole from a radius of 42 to 34.
 */
const COG = (() => {
  const teeth = 8;
  const points: [number, number][] = [];
  for (let tooth = 0; tooth < teeth; tooth++) {
    // Each tooth has four corners: up from the root circle, across the flat top and down again.
    // Turns are shares of one tooth's pitch, so the root between two teeth runs from 0.3 to 0.7 of
    // it. They must stay in rising order, because `polygon` wants its points clockwise.
    for (const [turn, radius] of [
      [-0.3, 72],
      [-0.17, 96],
      [0.17, 96],
      [0.3, 72],
    ] as const) {
      // Measured clockwise from the top, hence the sine for x and the negative cosine for y. The
      // first corner is at -0.3 / 8 of a full turn, or -13.5 degrees, which puts it near 111 58.
      const angle = ((tooth + turn) / teeth) * 2 * Math.PI;
      points.push([128 + radius * Math.sin(angle), 128 - radius * Math.cos(angle)]);
    }
  }
  return polygon(4, ...points);
})();

/**
 * One upright sword, centred on x = 128 so that turning it about the canvas's centre makes two of
 * them cross. It spans 4 to 246, but at 45 degrees it reaches only about 88 from the centre each
 * way, which fits the smaller view of 192 that the crossed pair uses. There the front blade, 26
 * wide, lies in a cut of 50, so 12 stay clear on either side.
 */
const SWORD = (() => {
  const blade = polygon(3, [128, 4], [141, 36], [141, 166], [115, 166], [115, 36]);
  return fill(blade, bar(94, 176, 162, 176, 18), bar(128, 176, 128, 224, 18), disc(128, 232, 14));
})();

/**
 * A mark over a shape is mostly drawn twice: wide in the mask, then narrower on top. In BellSlash
 * 58 against 22 leaves 18 clear on either side. Each `cut` needs an identifier that no other glyph
 * uses, since a reference takes the first mask of that name in the page. In Compass the white
 * diamond inside the removed part brings the hub back. The tick of CheckCircle is a hole; the path
 * over it has no stroke until a style gives its tone one.
 */
export const FILLED_GLYPHS = {
  Bell: glyph(BELL),
  BellSlash: glyph(cut("bell-slash-cut", line(58, "M36 220L220 36"), BELL), line(22, "M36 220L220 36")),
  CalendarBlank: glyph(
    holes(
      "M60 40h8V28a12 12 0 0 1 24 0v12h72V28a12 12 0 0 1 24 0v12h8a28 28 0 0 1 28 28v132a28 28 0 0 1-28 28H60a28 28 0 0 1-28-28V68a28 28 0 0 1 28-28z",
      box(52, 96, 152, 112, 8),
    ),
  ),
  ChatArrow: glyph(
    cut("chat-arrow-cut", line(58, "M132 196h88M186 160l36 36-36 36"), fill(BUBBLE)),
    line(23, "M136 196h84M186 160l36 36-36 36"),
  ),
  ChatCircle: glyph(fill(BUBBLE)),
  CheckCircle: glyph(
    cut("check-circle-cut", line(24, "M84 132l30 30 58-62"), fill(disc(128, 128, 104))),
    `<path data-tone="tick" fill="none" stroke="none" stroke-width="24" stroke-linecap="round" stroke-linejoin="round" d="M84 132l30 30 58-62"/>`,
  ),
  Compass: glyph(
    cut(
      "compass-cut",
      `${fill(polygon(8, [184, 72], [150, 150], [72, 184], [106, 106]))}<path fill="#fff" d="${polygon(4, [128, 112], [144, 128], [128, 144], [112, 128])}"/>`,
      fill(disc(128, 128, 104)),
    ),
  ),
  Copy: glyph(fill(foldedSheet(80, 76, 152, 156, 48)), line(22, "M39 176V58a19 19 0 0 1 19-19h118")),
  DotsThree: glyph(fill(disc(52, 128, 22), disc(128, 128, 22), disc(204, 128, 22))),
  DotsThreeVertical: glyph(fill(disc(128, 52, 22), disc(128, 128, 22), disc(128, 204, 22))),
  Eye: glyph(
    line(22, "M21 128C46 82 84 56 128 56s82 26 107 72c-25 46-63 72-107 72S46 174 21 128z"),
    cut("eye-light", fill(disc(142, 114, 13)), fill(disc(128, 128, 38))),
  ),
  FileArrowUp: glyph(
    cut("file-arrow-up-cut", line(58, "M184 228v-74M152 184l32-32 32 32"), fill(foldedSheet(36, 20, 160, 216, 56))),
    line(22, "M184 228v-72M152 184l32-32 32 32"),
  ),
  FolderSimple: glyph(
    fill(
      "M24 72a28 28 0 0 1 28-28h46a28 28 0 0 1 20 8l20 20h66a28 28 0 0 1 28 28v84a28 28 0 0 1-28 28H52a28 28 0 0 1-28-28z",
    ),
  ),
  FolderSimplePlus: glyph(
    holes(
      "M24 72a28 28 0 0 1 28-28h46a28 28 0 0 1 20 8l20 20h66a28 28 0 0 1 28 28v84a28 28 0 0 1-28 28H52a28 28 0 0 1-28-28z",
      PLUS(128, 140, 42, 22),
    ),
  ),
  Gavel: glyph(
    turned(
      45,
      fill(box(96, 30, 64, 68, 2), box(58, 20, 28, 88, 12), box(170, 20, 28, 88, 12)),
      line(32, "M128 106v122"),
    ),
  ),
  Gear: glyph(edge(16, COG, disc(128, 128, 42))),
  Hash: glyph(
    fill(bar(46, 94, 222, 94, 22), bar(34, 162, 210, 162, 22), bar(108, 36, 80, 220, 22), bar(176, 36, 148, 220, 22)),
  ),
  HashLock: glyph(
    fill(bar(46, 94, 124, 94, 22), bar(34, 162, 210, 162, 22), bar(108, 36, 80, 220, 22), bar(156, 164, 148, 220, 22)),
    line(14, "M174 72V54a20 20 0 0 1 40 0v18"),
    fill(box(154, 70, 80, 60, 14)),
  ),
  IdSquare: glyph(
    holes(
      box(28, 28, 200, 200, 32),
      box(70, 84, 22, 88, 11),
      "M124 84h24a44 44 0 0 1 0 88h-24a11 11 0 0 1-11-11V95a11 11 0 0 1 11-11z",
      "M135 106v44h12a22 22 0 0 0 0-44z",
    ),
  ),
  Image: glyph(PICTURE),
  ImageSquarePlus: glyph(
    cut("image-square-plus-cut", line(58, "M196 152v72M160 188h72"), PICTURE),
    line(22, "M196 152v72M160 188h72"),
  ),
  Keyboard: glyph(
    holes(
      box(16, 52, 224, 152, 28),
      ...[48, 93, 138, 183].map((x) => box(x, 84, 25, 22, 6)),
      ...[48, 93, 138, 183].map((x) => box(x, 120, 25, 22, 6)),
      box(80, 156, 96, 20, 6),
    ),
  ),
  Lock: glyph(fill(box(40, 104, 176, 128, 28)), line(28, "M84 112V76a44 44 0 0 1 88 0v36")),
  Monitor: glyph(fill(box(20, 36, 216, 148, 28), box(112, 176, 32, 36, 0), bar(88, 216, 168, 216, 20))),
  TalveroMark: onCanvas("24 26 80 62", fill(MARK_PATH)),
  PaintBrush: glyph(
    turned(
      45,
      fill(
        "M112 10a16 16 0 0 1 32 0l6 98a12 12 0 0 1-12 12h-20a12 12 0 0 1-12-12z",
        "M104 134h48a8 8 0 0 1 8 7c4 28 22 34 22 62 0 25-22 43-66 43a10 10 0 0 1-7-17c8-8-13-22-13-48 0-16 0-28 1-40a8 8 0 0 1 7-7z",
      ),
    ),
  ),
  Pause: glyph(fill(box(52, 36, 56, 184, 16), box(148, 36, 56, 184, 16))),
  PencilSimple: glyph(
    turned(
      45,
      fill(
        "M98 12a18 18 0 0 1 18-18h24a18 18 0 0 1 18 18v12H98z",
        "M98 40h60v150a14 14 0 0 1-2 7l-21 46a8 8 0 0 1-14 0l-21-46a14 14 0 0 1-2-7z",
      ),
    ),
  ),
  Play: glyph(edge(24, "M80 52v152l128-76z")),
  PlusCircle: glyph(holes(disc(128, 128, 104), PLUS(128, 128, 52, 24))),
  Scroll: glyph(
    cut(
      "scroll-cut",
      line(18, "M92 68h72M92 104h72M92 140h72") + line(14, "M36 179h184"),
      fill(box(52, 24, 152, 180, 24), box(28, 179, 200, 53, 26)),
    ),
  ),
  Smiley: glyph(
    holes(
      disc(128, 128, 104),
      disc(92, 104, 16),
      disc(164, 104, 16),
      "M87 146a10 10 0 0 0-9 15c11 19 29 31 50 31s39-12 50-31a10 10 0 0 0-9-15z",
    ),
  ),
  SpeakerHigh: glyph(
    edge(12, "M28 96h42l62-48v160l-62-48H28z"),
    line(21, "M168 98a42 42 0 0 1 0 60M200 66a86 86 0 0 1 0 124"),
  ),
  Spool: glyph(
    turned(
      45,
      fill(
        box(60, 30, 136, 36, 16),
        box(60, 190, 136, 36, 16),
        ...[78, 105, 132, 159].map((y) => box(78, y, 100, 19, 9)),
      ),
    ),
  ),
  StarFour: glyph(
    fill(
      "M120 28c2-10 14-10 16 0 12 58 34 80 92 92 10 2 10 14 0 16-58 12-80 34-92 92-2 10-14 10-16 0-12-58-34-80-92-92-10-2-10-14 0-16 58-12 80-34 92-92z",
    ),
  ),
  Swords: onCanvas(
    "32 32 192 192",
    cut("swords-cut", turned(45, line(50, "M128 20v150")), turned(-45, SWORD)),
    turned(45, SWORD),
  ),
  Trash: glyph(
    holes(
      "M96 24h64a14 14 0 0 1 14 14v14h38a12 12 0 0 1 0 24H44a12 12 0 0 1 0-24h38V38a14 14 0 0 1 14-14z",
      "M56 92h144l-9 118a24 24 0 0 1-24 22H89a24 24 0 0 1-24-22z",
      box(96, 120, 20, 80, 10),
      box(140, 120, 20, 80, 10),
    ),
  ),
  Tray: glyph(
    holes(
      box(28, 28, 200, 200, 32),
      "M50 62a12 12 0 0 1 12-12h132a12 12 0 0 1 12 12v82h-35a12 12 0 0 0-10 6l-10 16a12 12 0 0 1-10 6h-26a12 12 0 0 1-10-6l-10-16a12 12 0 0 0-10-6H50z",
    ),
  ),
  WarningCircle: glyph(holes(disc(128, 128, 104), box(116, 68, 24, 76, 12), disc(128, 176, 15))),
  XCircle: glyph(cut("x-circle-cut", line(24, "M92 92l72 72M164 92l-72 72"), fill(disc(128, 128, 104)))),
};
