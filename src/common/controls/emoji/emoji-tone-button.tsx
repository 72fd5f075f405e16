import type { SkinTone } from "../../../shared/core-port/emoji.ts";
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import styles from "./emoji-tone-button.module.css";
import { SKIN_TONE_NAMES, SKIN_TONES, toneHand } from "./skin-tones.ts";

interface EmojiToneButtonProps {
  /** The reader's tone, once it is known. */
  readonly tone: SkinTone | undefined;
  readonly isChoosing: boolean;
  readonly onToggle: () => void;
  readonly onChoose: (tone: SkinTone) => void;
}

/** The picker's skin tone, with the choice of another one laid over it while it is open. */
export function EmojiToneButton({ tone, isChoosing, onToggle, onChoose }: EmojiToneButtonProps) {
  return (
    <>
      <Tooltip text="Skin tone" placement="Above" shut={isChoosing}>
        <button
          {...FOCUS_AWAY}
          type="button"
          aria-label="Skin tone"
          aria-expanded={isChoosing}
          className={styles.tone}
          onClick={onToggle}
        >
          {toneHand(tone ?? "Default")}
        </button>
      </Tooltip>
      {isChoosing && (
        <div role="group" aria-label="Skin tones" className={styles.tones}>
          {SKIN_TONES.map((each) => (
            <button
              key={each}
              {...FOCUS_AWAY}
              type="button"
              aria-label={SKIN_TONE_NAMES[each]}
              aria-pressed={each === tone}
              className={styles.tone}
              onClick={() => onChoose(each)}
            >
              {toneHand(each)}
            </button>
          ))}
        </div>
      )}
    </>
  );
}
