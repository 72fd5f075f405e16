import { type KeyboardEvent, type Ref, useEffect, useEffectEvent, useRef } from "react";
import { SKIN_TONES, type SkinTone } from "../../../shared/core-port/emoji.ts";
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { rovedIndex } from "../focus/roving-focus.ts";
import styles from "./emoji-tone-button.module.css";
import { SKIN_TONE_NAMES, toneHand } from "./skin-tones.ts";

/** Enter and Space press the focused button here; the picker must not take them for a pick. */
function keepPress(event: KeyboardEvent): void {
  if (event.key === "Enter" || event.key === " ") event.stopPropagation();
}

interface EmojiToneButtonProps {
  /** The reader's tone, once it is known. */
  readonly tone: SkinTone | undefined;
  readonly isChoosing: boolean;
  readonly onToggle: () => void;
  readonly onChoose: (tone: SkinTone) => void;
  readonly ref?: Ref<HTMLButtonElement> | undefined;
}

/** The picker's skin tone, with the choice of another one laid over it while it is open. */
export function EmojiToneButton({ tone, isChoosing, onToggle, onChoose, ref }: EmojiToneButtonProps) {
  return (
    <>
      <Tooltip text="Skin tone" placement="Above" shut={isChoosing}>
        <button
          {...FOCUS_AWAY}
          ref={ref}
          type="button"
          aria-label="Skin tone"
          aria-expanded={isChoosing}
          className={classNames(styles.tone, ring.ring)}
          onKeyDown={keepPress}
          onClick={onToggle}
        >
          {toneHand(tone ?? "Default")}
        </button>
      </Tooltip>
      {isChoosing && <ToneChoices tone={tone} onChoose={onChoose} />}
    </>
  );
}

type ToneChoicesProps = Pick<EmojiToneButtonProps, "tone" | "onChoose">;

function ToneChoices({ tone, onChoose }: ToneChoicesProps) {
  const group = useRef<HTMLDivElement>(null);
  const choices = () => [...(group.current?.querySelectorAll("button") ?? [])];

  // Opened by the keyboard, the choices take the focus from their button; else the search field keeps it.
  const opened = useEffectEvent(() => {
    if (document.activeElement instanceof HTMLButtonElement) choices()[SKIN_TONES.indexOf(tone ?? "Default")]?.focus();
  });
  useEffect(() => opened(), []);

  const answerKey = (event: KeyboardEvent): void => {
    keepPress(event);
    const buttons = choices();
    const index = buttons.indexOf(event.target as HTMLButtonElement);
    const next = rovedIndex(index, event.key, buttons.length);
    if (next === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    buttons[next]?.focus();
  };

  return (
    <div ref={group} role="group" aria-label="Skin tones" className={styles.tones} onKeyDown={answerKey}>
      {SKIN_TONES.map((each) => (
        <button
          key={each}
          {...FOCUS_AWAY}
          type="button"
          aria-label={SKIN_TONE_NAMES[each]}
          aria-pressed={each === tone}
          className={classNames(styles.tone, ring.ring)}
          onClick={() => onChoose(each)}
        >
          {toneHand(each)}
        </button>
      ))}
    </div>
  );
}
