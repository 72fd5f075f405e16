import { type RefObject, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { FOCUS_AWAY } from "../../../common/controls/buttons/focus-away.ts";
import face from "../../../common/controls/cards/card-face.module.css";
import { BUTTON_GAP, clientSize, placeCard, WINDOW_MARGIN } from "../../../common/controls/cards/placing.ts";
import { classNames } from "../../../common/controls/class-names.ts";
import styles from "./search-card.module.css";
import { type SuggestionPicks, SuggestionRows } from "./suggestion-rows.tsx";
import type { SearchSuggestions } from "./suggestions.ts";

const PEOPLE_TITLES = { from: "From", mentions: "Mentions" } as const;

function titleOf(suggestions: SearchSuggestions): string {
  if (suggestions.kind === "People") return PEOPLE_TITLES[suggestions.key];
  return suggestions.kind === "Contents" ? "Has" : "Filters";
}

interface SearchCardProps {
  readonly suggestions: SearchSuggestions;
  /** The frame of the field, under which the card hangs. */
  readonly frame: RefObject<HTMLElement | null>;
  readonly picks: SuggestionPicks;
}

/** What the reader could type next, for the pointer. The focus and every key stay with the field. */
export function SearchCard({ suggestions, frame, picks }: SearchCardProps) {
  const card = useRef<HTMLDivElement>(null);
  // Other rows make another card, and the field may have moved with its header.
  useLayoutEffect(() => {
    const element = card.current;
    const target = frame.current?.getBoundingClientRect();
    if (!element || !target) return;
    const client = clientSize();
    // It scrolls in a low window, where it would lie over what the reader types.
    element.style.maxHeight = `${client.height - WINDOW_MARGIN - target.bottom - BUTTON_GAP}px`;
    const place = placeCard({ kind: "UnderRightEdge", target }, element.getBoundingClientRect(), client);
    element.style.left = `${place.left}px`;
    element.style.top = `${place.top}px`;
  });
  return createPortal(
    <div
      ref={card}
      role="group"
      tabIndex={-1}
      aria-label={titleOf(suggestions)}
      onMouseDown={FOCUS_AWAY.onMouseDown}
      className={classNames(face.face, styles.card)}
    >
      <div aria-hidden="true" className={styles.heading}>
        {titleOf(suggestions)}
      </div>
      <ul className={styles.rows}>
        <SuggestionRows suggestions={suggestions} picks={picks} />
      </ul>
    </div>,
    document.body,
  );
}
