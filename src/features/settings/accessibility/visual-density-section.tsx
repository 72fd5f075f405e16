/*
 * Draws two radio lists and two sliders that all edit fields of the same look settings. One store
 * read supplies the chosen values, one hook supplies the slider marks, and one change function
 * takes whichever field was touched. The platform matters only for the key named in the zoom
 * sentence.
 */
import { RadioList } from "../../../common/controls/marks/radio-list.tsx";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import type { MessageDisplay, UiDensity } from "../../../shared/core-port/settings.ts";
import { useLookChange } from "../appearance/use-look-change.ts";
import { useLookMarks } from "../appearance/use-look-marks.ts";
import { ACCESSIBILITY_WORDS } from "../failure-words.ts";
import { ACCESSIBILITY_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { SettingText } from "../rows/setting-text.tsx";
import { LookSlider } from "../slider/look-slider.tsx";
import styles from "./visual-density-section.module.css";

const { subsections, rows } = ACCESSIBILITY_SECTION_WORDS;

/**
 * Turns keys into radio choices whose visible text is the key itself: "Compact" becomes { key:
 * "Compact", content: "Compact" }. Renaming a key therefore also renames what the reader sees.
 */
const choicesOf = <Key extends string>(...keys: readonly Key[]) => keys.map((key) => ({ key, content: key }));
/**
 * The type argument makes a misspelt key a compile error. A member added to the union but not
 * listed here raises no error, so the list has to be extended by hand.
 */
const DENSITY_CHOICES = choicesOf<UiDensity>("Compact", "Default", "Spacious");
const DISPLAY_CHOICES = choicesOf<MessageDisplay>("Default", "Compact");

interface VisualDensitySectionProps {
  readonly core: Core;
  readonly platform: DesktopPlatform;
}

/** How much of everything the window shows at once. */
export function VisualDensitySection({ core, platform }: VisualDensitySectionProps) {
  // The radio lists wait for this value, since they need a chosen key, but their wrappers and
  // captions are drawn without it. The sliders accept undefined and are drawn from the start.
  const look = useStore(core.setting("lookSettings"));
  const marks = useLookMarks(core);
  const change = useLookChange(core, ACCESSIBILITY_WORDS);
  return (
    <>
      <SubsectionHeading tight subsection={subsections.visualDensity} />
      <SettingText row={rows.uiDensity} sentence="Adjust the space between space, channel and member lists." />
      <div className={styles.choices}>
        {look && (
          <RadioList
            label={rows.uiDensity.label}
            choices={DENSITY_CHOICES}
            chosen={look.uiDensity}
            onChoose={(uiDensity) => change({ uiDensity })}
          />
        )}
      </div>
      <SettingText row={rows.messageDisplay} sentence="Change the appearance of chat messages." />
      <div className={styles.choices}>
        {look && (
          <RadioList
            label={rows.messageDisplay.label}
            choices={DISPLAY_CHOICES}
            chosen={look.messageDisplay}
            onChoose={(messageDisplay) => change({ messageDisplay })}
          />
        )}
      </div>
      <LookSlider
        row={rows.groupSpacing}
        sentence="Adjust the spacing between message groups."
        marks={marks?.groupSpacings}
        value={look?.groupSpacing}
        unit="px"
        onChange={(groupSpacing) => change({ groupSpacing })}
      />
      <LookSlider
        row={rows.zoom}
        sentence={zoomSentenceOf(platform)}
        marks={marks?.zooms}
        value={look?.zoom}
        settles
        onChange={(zoom) => change({ zoom })}
      />
    </>
  );
}

/**
 * Names Cmd for "macOS" and Ctrl for every other platform. Being a const, it has no value until
 * the module has run past this line; the component above may use it because it calls it while
 * rendering, not while the module loads.
 */
const zoomSentenceOf = (platform: DesktopPlatform): string =>
  `Adjust the size of the interface. You can also change this with ${platform === "macOS" ? "Cmd" : "Ctrl"} +/-.`;
