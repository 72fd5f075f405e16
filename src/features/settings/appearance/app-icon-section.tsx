/*
 * Offers the app icons as a group of swatches. The chosen one comes from the core's setting and
 * not from local state, and a click writes the setting and hands the pending write to a helper
 * together with the words for a failure.
 */
import { useId } from "react";
import { APP_ICON_EXPORTS } from "../../../common/controls/marks/app-icon.tsx";
import { Swatch, SwatchGroup } from "../../../common/controls/marks/swatch.tsx";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { markUrl } from "../../../common/look/product-mark.ts";
import { APP_ICON_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { useKept } from "../rows/use-kept.ts";

/**
 * Builds a CSS background shorthand: "a.png" gives url("a.png") center / cover, which fills the
 * swatch and crops what sticks out. The quotes allow brackets and spaces in the address.
 */
const covering = (picture: string): string => `url("${picture}") center / cover`;

/**
 * The const assertion keeps the choices as literal types, which the setting's write can check.
 * "Flat" is drawn at 70% over a plain ground, so it needs no-repeat, or the mark would tile into
 * the rim.
 */
const APP_ICON_OPTIONS = [
  { choice: "Flat", face: `url("${markUrl}") center / 70% no-repeat var(--brush-selected)` },
  { choice: "Default", face: covering(APP_ICON_EXPORTS.Default) },
  { choice: "Dark", face: covering(APP_ICON_EXPORTS.Dark) },
] as const;

/** The face that the app has in its window and on the system's task bar. */
export function AppIconSection({ core }: { readonly core: Pick<Core, "setting" | "setSetting"> }) {
  const headingId = useId();
  const icon = useStore(core.setting("appIcon"));
  const keep = useKept();
  return (
    <>
      <SubsectionHeading subsection={APPEARANCE_SECTION_WORDS.subsections.appIcon} id={headingId} />
      <SwatchGroup labelledBy={headingId}>
        {APP_ICON_OPTIONS.map(({ choice, face }) => (
          <Swatch
            key={choice}
            kind="Theme"
            name={choice}
            face={face}
            chosen={icon === choice}
            onChoose={() => keep(core.setSetting("appIcon", choice), APP_ICON_WORDS)}
          />
        ))}
      </SwatchGroup>
    </>
  );
}
