/*
 * Draws the items of the suggestion card, with one shape of row for all three kinds of suggestion.
 * The kind decides where the rows come from, and a press hands the picked value to the callback
 * for that kind, so the field's state is not touched here. The items come back as a bare array,
 * and the caller has to supply the list element around them.
 */
import type { ReactNode } from "react";
import { RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { SearchContent } from "../../../shared/core-port/reading.ts";
import styles from "./search-card.module.css";
import { CONTENT_WORDS } from "./search-chips.ts";
import { FILTERS, type FilterPick, type SearchSuggestions } from "./suggestions.ts";

/**
 * The record type makes the compiler ask for a glyph as soon as another kind of content exists.
 */
const CONTENT_GLYPHS: Readonly<Record<SearchContent, GlyphName>> = {
  Link: "Link",
  File: "File",
  Picture: "Image",
  Video: "FileVideo",
};

/** What each kind of row does with the field. */
export interface SuggestionPicks {
  readonly filter: (pick: FilterPick) => void;
  readonly person: (person: PersonFace) => void;
  readonly content: (content: SearchContent) => void;
}

interface SuggestionRowsProps {
  readonly suggestions: SearchSuggestions;
  readonly picks: SuggestionPicks;
}

export function SuggestionRows({ suggestions, picks }: SuggestionRowsProps) {
  if (suggestions.kind === "Filters") {
    // The row for more filters has no key, so its second line is the hint alone; the first row's
    // reads `from: user`.
    return FILTERS.map(({ pick, glyph, title, key, hint }) => (
      <Row key={pick} picture={<Glyph name={glyph} />} title={title} onPick={() => picks.filter(pick)}>
        {key && <span className={styles.hintKey}>{key} </span>}
        {hint}
      </Row>
    ));
  }
  if (suggestions.kind === "Contents") {
    return suggestions.contents.map((content) => (
      <Row
        key={content}
        picture={<Glyph name={CONTENT_GLYPHS[content]} />}
        title={CONTENT_WORDS[content]}
        onPick={() => picks.content(content)}
      />
    ));
  }
  // After the two returns above, the type leaves just people. The id on the second line tells
  // apart members who share a display name.
  return suggestions.people.map((person) => (
    <Row
      key={person.userId}
      picture={<FacePicture face={person} size={AVATAR_SIZES.Compact} />}
      title={person.displayName}
      onPick={() => picks.person(person)}
    >
      {person.userId}
    </Row>
  ));
}

interface RowProps {
  readonly picture: ReactNode;
  readonly title: string;
  readonly onPick: () => void;
  /** A second line. */
  readonly children?: ReactNode;
}

/**
 * The card stands only while the input has the focus, so a press that took the focus would remove
 * the row before its click arrived. Without children, as for kinds of content, there is no second
 * line.
 */
function Row({ picture, title, onPick, children }: RowProps) {
  return (
    <li>
      <RowButton selected={false} keepsFocusAway inCard onClick={onPick} className={styles.row}>
        <span className={styles.picture}>{picture}</span>
        <span className={styles.words}>
          <span className={styles.title}>{title}</span>
          {children && <span className={styles.hint}>{children}</span>}
        </span>
      </RowButton>
    </li>
  );
}
