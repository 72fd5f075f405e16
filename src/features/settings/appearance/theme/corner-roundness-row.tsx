/*
 * Shows the slider for the factor by which corners are rounded: 0 is square, 1 the usual look and
 * 2 twice that. The value comes from the stored look, and a change replaces this one field and
 * keeps the others. The marks are read from the core separately, so they are undefined at first
 * and stay so if that read fails.
 */
import type { Core } from "../../../../common/core/core.ts";
import { useStorePart } from "../../../../common/core/use-store.ts";
import { LOOK_WORDS } from "../../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../../navigation/section-words.ts";
import { LookSlider } from "../../slider/look-slider.tsx";
import { useLookChange } from "../use-look-change.ts";
import { useLookMarks } from "../use-look-marks.ts";

const row = APPEARANCE_SECTION_WORDS.rows.cornerRoundness;

/** How round everything in the window is. */
export function CornerRoundnessRow({ core }: { readonly core: Pick<Core, "setting" | "setSetting" | "lookMarks"> }) {
  const roundness = useStorePart(core.setting("lookSettings"), (look) => look?.roundness);
  const marks = useLookMarks(core);
  const change = useLookChange(core, LOOK_WORDS);
  return (
    <div>
      <LookSlider
        row={row}
        as="h3"
        sentence="How round the corners of cards, buttons and pictures are, from square to twice today's."
        marks={marks?.roundness}
        value={roundness}
        unit="×"
        onChange={(next) => change({ roundness: next })}
      />
    </div>
  );
}
