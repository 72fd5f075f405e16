/*
 * Lets the reader set the accent by picking a swatch or typing a hex colour. Both ways end in the
 * same change of the stored look, and the stored accent in turn marks the chosen swatch and fills
 * the field. The one piece of local state is the typed text, which takes the place of the stored
 * accent in the field until the field loses focus or a swatch is picked.
 */
import { useId, useState } from "react";
import { TextField } from "../../../../common/controls/fields/text-field.tsx";
import { Swatch, SwatchGroup } from "../../../../common/controls/marks/swatch.tsx";
import type { Core } from "../../../../common/core/core.ts";
import { useStorePart } from "../../../../common/core/use-store.ts";
import { isAccent } from "../../../../shared/look/colour-rules.ts";
import { LOOK_WORDS } from "../../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../../navigation/section-words.ts";
import { SettingText } from "../../rows/setting-text.tsx";
import { useLookChange } from "../use-look-change.ts";
import styles from "./theme-section.module.css";

/**
 * The colours are in upper case because the chosen swatch is found by comparing strings with the
 * stored accent, which is put in upper case when read. A lower-case entry would never show as
 * chosen. The first colour is also the field's placeholder.
 */
const ACCENT_SWATCHES = [
  ["Indigo", "#5865F2"],
  ["Teal", "#1ABC9C"],
  ["Green", "#2ECC71"],
  ["Blue", "#3498DB"],
  ["Purple", "#9B59B6"],
  ["Magenta", "#E91E63"],
  ["Yellow", "#F1C40F"],
  ["Orange", "#E67E22"],
  ["Red", "#E74C3C"],
  ["Grey", "#95A5A6"],
  ["Slate", "#607D8B"],
] as const;

/** The colour that the reader's buttons and switches have. */
export function AccentColourRow({ core }: { readonly core: Pick<Core, "setting" | "setSetting"> }) {
  const headingId = useId();
  const accent = useStorePart(core.setting("lookSettings"), (look) => look?.accent.toUpperCase());
  const change = useLookChange(core, LOOK_WORDS);
  /** What the field holds while the reader types: most of it is no colour yet. */
  const [typed, setTyped] = useState<string>();
  // Keeps each text as typed, but saves it only once it is a whole colour: #1abc9 just stays in
  // the field, while #1abc9c is saved as #1ABC9C.
  const type = (text: string): void => {
    setTyped(text);
    const next = text.toUpperCase();
    if (isAccent(next)) change({ accent: next });
  };
  return (
    <div>
      <SettingText
        row={APPEARANCE_SECTION_WORDS.rows.accentColour}
        as="h3"
        id={headingId}
        sentence="The colour of buttons, switches and mentions of you. Pick one or enter it as #RRGGBB."
      />
      <SwatchGroup labelledBy={headingId} className={styles.accents}>
        {ACCENT_SWATCHES.map(([name, colour]) => (
          <Swatch
            key={name}
            kind="Accent"
            name={name}
            face={colour}
            chosen={colour === accent}
            onChoose={() => {
              // Without this, text still held from typing would hide the picked colour in the
              // field.
              setTyped(undefined);
              change({ accent: colour });
            }}
          />
        ))}
      </SwatchGroup>
      <TextField
        kind="Text"
        label="Accent colour as hex"
        placeholder={ACCENT_SWATCHES[0][1]}
        maxLength={9}
        autoComplete="off"
        value={typed ?? accent ?? ""}
        disabled={accent === undefined}
        onChange={type}
        onBlur={() => setTyped(undefined)}
        className={styles.hex}
      />
    </div>
  );
}
