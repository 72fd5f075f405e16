/*
 * Draws a heading and three switches for motion. No value is read here: the core is handed to the
 * switch rows, and the flag name tells a row which setting it stands for. Flag and row words are
 * separate props, so a new switch needs a matching pair, while the explaining sentence may be left
 * out.
 */
import type { Core } from "../../../common/core/core.ts";
import { ACCESSIBILITY_WORDS } from "../failure-words.ts";
import { ACCESSIBILITY_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { FlagRow } from "../rows/flag-row.tsx";

const { subsections, rows } = ACCESSIBILITY_SECTION_WORDS;

/** How much moves by itself. */
export function ReducedMotionSection({ core }: { readonly core: Core }) {
  return (
    <>
      <SubsectionHeading tight subsection={subsections.reducedMotion} />
      <FlagRow
        core={core}
        flag="ReducedMotion"
        row={rows.reducedMotion}
        sentence="Reduce the amount and intensity of animations, hover effects and other moving effects."
        words={ACCESSIBILITY_WORDS}
      />
      <FlagRow core={core} flag="SyncMotion" row={rows.syncMotion} words={ACCESSIBILITY_WORDS} />
      <FlagRow core={core} flag="GifsWhenFocused" row={rows.gifsWhenFocused} words={ACCESSIBILITY_WORDS} />
    </>
  );
}
