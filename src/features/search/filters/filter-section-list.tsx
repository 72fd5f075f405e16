/*
 * Lays out the sections of the search filters, each with a heading, a sentence and a control. The
 * values come in as one sections object, and a choice goes out as a whole new object, so the
 * caller owns the state and the parts here only translate. Pickers work with string keys, so
 * contents, author types and the pinned flag are turned into keys on the way in and back into
 * their own types on the way out. Dates go through a component of their own, which gets the same
 * object and the same callback.
 */
import { type ComponentProps, type ReactNode, useId, useMemo } from "react";
import { Picker } from "../../../common/controls/fields/picker.tsx";
import type { PickerOption } from "../../../common/controls/fields/picker-choice.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { SearchAuthorType, SearchContent } from "../../../shared/core-port/reading.ts";
import { AUTHOR_TYPES, AUTHOR_WORDS, CONTENT_WORDS, SEARCH_CONTENTS } from "../field/search-chips.ts";
import { FilterDates } from "./filter-dates.tsx";
import type { FilterSections } from "./filter-sections.ts";
import styles from "./filters-dialog.module.css";

/** A word as the label of an option. */
const labelOf = (word: string): string => `${word.charAt(0).toUpperCase()}${word.slice(1)}`;

/**
 * The keys stay the content values themselves, so chosen keys can go straight back into the
 * sections; just the label is made from the word, `link` becoming `Link`.
 */
const CONTENT_OPTIONS = SEARCH_CONTENTS.map((content) => ({ key: content, label: labelOf(CONTENT_WORDS[content]) }));

const AUTHOR_TYPE_OPTIONS = AUTHOR_TYPES.map((type) => ({ key: type, label: labelOf(AUTHOR_WORDS[type]) }));

/**
 * The keys must match what String gives for a boolean, since the chosen value is looked up that
 * way and compared with `true` on its return.
 */
const PINNED_OPTIONS = [
  { key: "true", label: "True" },
  { key: "false", label: "False" },
];

/** Whoever is chosen stays on offer, also when they are no member, or not yet known as one. */
function peopleOptions(chosen: readonly UserId[], members: readonly PersonFace[]): readonly PickerOption[] {
  // Keeps a chosen member from being listed twice, once by id and once by name.
  const known = new Set(members.map(({ userId }) => userId));
  // With `a` and `b` chosen and `b` and `c` as members, the options are `a` under its bare id,
  // then `b` and `c` by name.
  return [
    ...chosen.filter((userId) => !known.has(userId)).map((userId) => ({ key: userId, label: userId })),
    ...members.map(({ userId, displayName }) => ({ key: userId, label: displayName, hint: userId })),
  ];
}

interface FilterSectionListProps {
  readonly sections: FilterSections;
  readonly members: readonly PersonFace[];
  readonly onChange: (sections: FilterSections) => void;
}

export function FilterSectionList({ sections, members, onChange }: FilterSectionListProps) {
  const { from, has, mentions, authorTypes, pinned } = sections;
  // Replaces the named fields and keeps the rest as drawn. A pinned value of undefined is written
  // too, which is how that filter is taken off.
  const change = (changed: Partial<FilterSections>): void => onChange({ ...sections, ...changed });
  // Senders and mentioned people need lists of their own, because each also holds those chosen in
  // its own section. They are built anew only when that choice or the members change.
  const senders = useMemo(() => peopleOptions(from, members), [from, members]);
  const mentioned = useMemo(() => peopleOptions(mentions, members), [mentions, members]);
  return (
    <>
      <PickerSection
        name="From"
        sentence="Sent by any of the selected users"
        kind="Many"
        placeholder="Anyone"
        options={senders}
        chosen={from}
        onChoose={(keys) => change({ from: keys })}
      />
      <PickerSection
        name="Has"
        sentence="Includes any of the selected types of data"
        kind="Many"
        placeholder="Any content"
        options={CONTENT_OPTIONS}
        chosen={has}
        onChoose={(keys) => change({ has: keys as readonly SearchContent[] })}
      />
      <PickerSection
        name="Mentions"
        sentence="Mentions any of the selected users"
        kind="Many"
        placeholder="Anyone"
        options={mentioned}
        chosen={mentions}
        onChoose={(keys) => change({ mentions: keys })}
      />
      <FilterSection name="Date" sentence="When the message was sent">
        <FilterDates sections={sections} onChange={onChange} />
      </FilterSection>
      <PickerSection
        name="Author Type"
        sentence="Sent by any of the selected types of author"
        kind="Many"
        placeholder="e.g. Bot"
        options={AUTHOR_TYPE_OPTIONS}
        chosen={authorTypes}
        onChoose={(keys) => change({ authorTypes: keys as readonly SearchAuthorType[] })}
      />
      <PickerSection
        name="Pinned"
        sentence="If the message is pinned or not"
        kind="AtMostOne"
        placeholder="e.g. True"
        options={PINNED_OPTIONS}
        chosen={pinned === undefined ? undefined : String(pinned)}
        onChoose={(key) => change({ pinned: key === undefined ? undefined : key === "true" })}
      />
    </>
  );
}

/**
 * The condition is met by every type and serves to spread Omit over a union, one member at a time.
 * A plain Omit on a union would merge its members and lose which onChoose belongs to which kind.
 */
type PickerOf<Props> = Props extends unknown ? Omit<Props, "label"> : never;
type PickerSectionProps = Omit<FilterSectionProps, "children"> & PickerOf<ComponentProps<typeof Picker>>;

/** A section whose filter is chosen from a list. */
function PickerSection({ name, sentence, ...picker }: PickerSectionProps) {
  // The name is both the visible heading and the picker's label, which is why the props type
  // leaves the label out.
  return (
    <FilterSection name={name} sentence={sentence}>
      <Picker label={name} {...picker} />
    </FilterSection>
  );
}

interface FilterSectionProps {
  readonly name: string;
  readonly sentence: string;
  readonly children: ReactNode;
}

function FilterSection({ name, sentence, children }: FilterSectionProps) {
  // Ties the section to its heading for assistive technology. An id made for each instance keeps
  // the sections apart, where a fixed one would be repeated on the page.
  const id = useId();
  return (
    <section aria-labelledby={id} className={styles.section}>
      <h3 id={id} className={styles.name}>
        {name}
      </h3>
      <p className={styles.sentence}>{sentence}</p>
      {children}
    </section>
  );
}
