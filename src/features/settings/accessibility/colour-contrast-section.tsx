/*
 * Draws a saturation slider, three switches and the way to the Appearance settings. The slider
 * reads the shared look settings and sends its new value through the look change hook, while the
 * switches get the core and a flag name and need nothing else from here. Failures in both use the
 * same accessibility words.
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
import { RelatedSettings } from "./related-settings.tsx";

const { subsections, rows } = ACCESSIBILITY_SECTION_WORDS;

interface ColourContrastSectionProps {
  readonly core: Core;
  readonly onOpenAppearance: () => void;
}

/** How strong colours are, and what is told by more than a colour. */
export function ColourContrastSection({ core, onOpenAppearance }: ColourContrastSectionProps) {
  // Both the look and its marks can be undefined, so the slider is drawn at once and gets
  // undefined for whichever is absent. It must cope with either coming first.
  const look = useStore(core.setting("lookSettings"));
  const marks = useLookMarks(core);
  // The slider passes just the field it changes, as in { saturation: 50 }. Building a whole look
  // here from the drawn one could write back old values of the other fields.
  const change = useLookChange(core, ACCESSIBILITY_WORDS);
  return (
    <>
      <SubsectionHeading tight subsection={subsections.colourContrast} />
      <LookSlider
        row={rows.saturation}
        sentence="Reduce the saturation of colours within the app, for those with colour sensitivities. This does not affect the saturation of images, videos, name colours or other user content."
        marks={marks?.saturations}
        value={look?.saturation}
        unit="%"
        onChange={(saturation) => change({ saturation })}
      />
      <FlagRow
        core={core}
        flag="SaturateCustomColours"
        row={rows.saturateCustomColours}
        sentence="Apply the above setting to custom colour choices, like name colours."
        words={ACCESSIBILITY_WORDS}
      />
      <FlagRow
        core={core}
        flag="SyncContrast"
        row={rows.syncContrast}
        sentence="This allows Talvero to use your computer's contrast theme."
        words={ACCESSIBILITY_WORDS}
      />
      <FlagRow
        core={core}
        flag="SwitchIndicators"
        row={rows.switchIndicators}
        sentence="On forms, menus and settings, on/off toggles will have icons."
        words={ACCESSIBILITY_WORDS}
        showsIndicator
      />
      <RelatedSettings onOpenAppearance={onOpenAppearance} />
    </>
  );
}
