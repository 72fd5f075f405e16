/*
 * Draws the list of completions over a text field and reports which row the pointer lights or
 * presses. The card holds no selection of its own: rows and the selected index come in as props,
 * and indexes go back out through the two callbacks. One branch lays out commands in sections, the
 * other a single headed list, and both build on the same row component. The card's place is
 * measured from the live elements and written straight to its inline style, so moving it needs no
 * new drawing.
 */
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import type { CompletionRow } from "../../../shared/core-port/composing.ts";
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { RowButton } from "../buttons/row-button.tsx";
import face from "../cards/card-face.module.css";
import { clientSize } from "../cards/placing.ts";
import { classNames } from "../class-names.ts";
import { ScrollArea } from "../focus/scroll-area.tsx";
import { Glyph } from "../glyphs/glyph.tsx";
import { AVATAR_SIZES } from "../people/face-geometry.ts";
import { FacePicture } from "../people/face-picture.tsx";
import styles from "./completion-card.module.css";
import { completionPlace, type Edges } from "./completion-place.ts";
import type { CompletionKind } from "./completion-trigger.ts";
import {
  type CommandSection,
  commandGroups,
  completionHeading,
  completionRowKey,
  completionRowWords,
  SECTION_NAMES,
} from "./completion-words.ts";

interface RowsProps {
  /** The card's id, from which its rows take theirs. */
  readonly id: string;
  readonly rows: readonly CompletionRow[];
  /**
   * An index into `rows` as a whole, also where the rows are shown in sections.
   */
  readonly selected: number;
  /** Told the index of the row that the pointer moves over. */
  readonly onLight: (index: number) => void;
  /** Told the index of the row that was pressed. */
  readonly onPick: (index: number) => void;
}

interface CompletionCardProps extends RowsProps {
  readonly kind: CompletionKind;
  /**
   * Chooses the heading and whether the rail stands. It filters nothing here: `rows` are shown as
   * they come.
   */
  readonly query: string;
  /** What the card stands over in the window: the field's host and the caret's line. */
  readonly standing: () => { readonly host: DOMRect; readonly caret: Edges };
}

/** The element id of a card's row, by which the field names the lit one. */
export const completionRowId = (cardId: string, index: number): string => `${cardId}-${index}`;

/** The rows that complete what is being typed, over the field's host. The focus stays in the field. */
export function CompletionCard({ kind, query, standing, ...rows }: CompletionCardProps) {
  const card = useRef<HTMLElement>(null);
  // As an effect event this reads the `standing` of the latest drawing, so the listeners below can
  // be added once and still measure the present field.
  const place = useEffectEvent(() => {
    const element = card.current;
    if (!element) return;
    const { host, caret } = standing();
    element.style.left = `${host.left}px`;
    element.style.width = `${host.width}px`;
    // As high as its rows would have it.
    element.style.maxHeight = "";
    // The height has to be read after the width is set and the old limit is cleared. Measured
    // under the old limit, a card once made low could not grow again. Where there is room above, a
    // host whose top is at 600 and a card that wants 300 give a top of 292, which leaves the gap
    // of 8.
    const { top, height } = completionPlace(host, caret, element.offsetHeight, clientSize().height);
    element.style.top = `${top}px`;
    element.style.maxHeight = `${height}px`;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies(rows.rows): other rows make another card to place.
  useLayoutEffect(() => place(), [rows.rows]);
  useEffect(() => {
    // Scrolling the card's own rows moves neither field nor caret, so it is passed over. A resize
    // has the window as its target, which is no Node, and therefore places the card again.
    const moved = ({ target }: Event): void => {
      if (!(target instanceof Node && card.current?.contains(target))) place();
    };
    const listening = new AbortController();
    for (const type of ["scroll", "resize"]) {
      // Scroll events of inner elements don't bubble up to the window; capturing is what lets it
      // hear of any scroller around the field.
      window.addEventListener(type, moved, { capture: true, signal: listening.signal });
    }
    // One abort takes both listeners away.
    return () => listening.abort();
  }, []);

  // Under the body no scrolling ancestor of the field can clip the card. React's events still
  // bubble to the parents in the component tree, not to those in the page.
  return createPortal(
    <section
      ref={card}
      id={rows.id}
      aria-label="Completions"
      className={classNames(face.face, styles.card)}
      onMouseDown={FOCUS_AWAY.onMouseDown}
    >
      {kind === "Commands" ? (
        <CommandList {...rows} hasRail={query === ""} />
      ) : (
        <CompletionList {...rows} heading={completionHeading(kind, query)} />
      )}
    </section>,
    document.body,
  );
}

/**
 * The visible heading is hidden from assistive technology because the list bears the same words as
 * its label.
 */
function CompletionList({ heading, ...list }: RowsProps & { readonly heading: string }) {
  return (
    <>
      <div aria-hidden="true" className={styles.heading}>
        {heading}
      </div>
      <ScrollArea bar="Thin" className={styles.rows} contentClassName={styles.list}>
        <ul aria-label={heading} className={styles.plainList}>
          {list.rows.map((row, index) => (
            <Row key={completionRowKey(row)} {...list} index={index}>
              <RowContent row={row} />
            </Row>
          ))}
        </ul>
      </ScrollArea>
    </>
  );
}

interface RowProps extends RowsProps {
  readonly index: number;
  readonly children: ReactNode;
}

function Row({ id, selected, onLight, onPick, index, children }: RowProps) {
  const element = useRef<HTMLLIElement>(null);
  const isLit = index === selected;
  // Runs when a row becomes lit, or is lit as it first appears. With "nearest" a row that is
  // already in full view doesn't move, so lighting one by pointer makes no jump.
  useEffect(() => {
    if (isLit) element.current?.scrollIntoView({ block: "nearest" });
  }, [isLit]);
  // `onLight` is called at each move, also over the row that is lit already, so it has to bear
  // repeats.
  return (
    <li ref={element} onPointerMove={() => onLight(index)}>
      <RowButton
        id={completionRowId(id, index)}
        selected={isLit}
        inCard
        litBySelection
        keepsFocusAway
        className={styles.row}
        onClick={() => onPick(index)}
      >
        {children}
      </RowButton>
    </li>
  );
}

interface RowContentProps {
  readonly row: CompletionRow;
}

/**
 * A member has no glyph among its words, so the face is drawn in its place. An emoji row with the
 * shortcode "tada" shows the emoji and then ":tada:".
 */
function RowContent({ row }: RowContentProps) {
  const { glyph, label, detail } = completionRowWords(row);
  return (
    <>
      <span aria-hidden="true" className={styles.sign} data-kind={row.kind}>
        {row.kind === "Member" ? <FacePicture face={row} size={AVATAR_SIZES.Compact} /> : glyph}
      </span>
      <span className={styles.label}>{label}</span>
      {detail && <span className={styles.detail}>{detail}</span>}
    </>
  );
}

/**
 * Each row keeps its index in the whole answer, by which its id, its light and its pick go. After
 * one frequently used command the built-in section starts at index 1, not at 0.
 */
function CommandList({ hasRail, ...list }: RowsProps & { readonly hasRail: boolean }) {
  const groups = commandGroups(list.rows);
  const sections = useRef(new Map<CommandSection, HTMLElement>());
  return (
    <div className={styles.commands}>
      {hasRail && (
        <div className={styles.rail}>
          {groups.map(({ section }) => (
            <button
              key={section}
              type="button"
              {...FOCUS_AWAY}
              aria-label={SECTION_NAMES[section]}
              className={styles.railButton}
              onClick={() => sections.current.get(section)?.scrollIntoView({ block: "start" })}
            >
              <SectionPicture section={section} />
            </button>
          ))}
        </div>
      )}
      <ScrollArea bar="Thin" className={styles.commandRows} contentClassName={styles.list}>
        {groups.map(({ section, rows }) => (
          <section
            key={section}
            aria-label={SECTION_NAMES[section]}
            ref={(element) => {
              // The rail finds the section to scroll to by this map; filling it causes no drawing.
              if (element) sections.current.set(section, element);
              // React calls this cleanup instead of calling the ref with null. The ref is a new
              // function at each drawing, so the entry is removed and set again each time.
              return () => void sections.current.delete(section);
            }}
          >
            <div aria-hidden="true" className={styles.sectionHeading}>
              <SectionPicture section={section} />
              {SECTION_NAMES[section]}
            </div>
            <ul className={styles.plainList}>
              {rows.map(({ row, index }) => (
                <Row key={completionRowKey(row)} {...list} index={index}>
                  <span className={styles.command}>
                    <span className={styles.label}>/{row.name}</span>
                    <span className={styles.description}>{row.description}</span>
                  </span>
                  <span className={styles.source}>{SECTION_NAMES.BuiltIn}</span>
                </Row>
              ))}
            </ul>
          </section>
        ))}
      </ScrollArea>
    </div>
  );
}

function SectionPicture({ section }: { readonly section: CommandSection }) {
  if (section === "FrequentlyUsed") return <Glyph name="Clock" className={styles.clock} />;
  return (
    <span aria-hidden="true" className={styles.slash}>
      /
    </span>
  );
}
