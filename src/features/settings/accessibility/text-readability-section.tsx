/*
 * Draws the chat font slider and the switch for underlined links. The font size is one field of
 * the look settings, so it is read from their store and written through the look change hook,
 * whereas the switch works by its flag name alone.
 */
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { useLookChange } from "../appearance/use-look-change.ts";
import { useLookMarks } from "../appearance/use-look-marks.ts";
import { ACCESSIBILITY_WORDS } from "../failure-words.ts";
import { ACCESSIBILITY_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { FlagRow } from "../rows/flag-row.tsx";
import { LookSlider } from "../slider/look-slider.tsx";

const { subsections, rows } = ACCESSIBILITY_SECTION_WORDS;

/** How large the chat's text is, and how plain its links. */
export function TextReadabilitySection({ core }: { readonly core: Core }) {
  // Undefined as long as the store has no look to give; the slider is still drawn then, with no
  // value.
  const look = useStore(core.setting("lookSettings"));
  const marks = useLookMarks(core);
  // Takes a part of the look, so { fontSize: 18 } names nothing but the size.
  const change = useLookChange(core, ACCESSIBILITY_WORDS);
  return (
    <>
      <SubsectionHeading tight subsection={subsections.textReadability} />
      <LookSlider
        row={rows.textSize}
        sentence="Adjust the size of the chat font."
        marks={marks?.fontSizes}
        value={look?.fontSize}
        unit="px"
        onChange={(fontSize) => change({ fontSize })}
      />
      <FlagRow
        core={core}
        flag="UnderlineLinks"
        row={rows.underlineLinks}
        sentence="Make links stand out more."
        words={ACCESSIBILITY_WORDS}
      />
    </>
  );
}
