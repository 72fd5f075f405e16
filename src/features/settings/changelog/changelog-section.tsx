/*
 * Turns the changelog's text into blocks on the settings page. The text is parsed once for each
 * new value, and the parsed versions pass down through nested components: version, kind of change,
 * item. Each level spreads its record into the props of the next, so the parser's types are also
 * the shape of the view. Order is kept as the parser gives it.
 */
import { useMemo } from "react";
import styles from "./changelog-section.module.css";
import {
  type ChangelogGroup,
  type ChangelogItem,
  type ChangelogVersion,
  FIRST_RELEASE_NOTES,
  readChangelog,
} from "./read-changelog.ts";

const EMPTY_CHANGELOG = "The changelog comes with installed builds.";

/** What each version brought. */
export function ChangelogSection({ text }: { readonly text: string }) {
  const versions = useMemo(() => readChangelog(text), [text]);
  // Text without a single version in the expected form ends here too, not just empty text.
  if (versions.length === 0) return <p className={styles.empty}>{EMPTY_CHANGELOG}</p>;
  return versions.map((version) => <VersionBlock key={version.version} {...version} />);
}

function VersionBlock({ version, date, first, groups }: ChangelogVersion) {
  return (
    <section className={styles.version}>
      <h2 className={styles.heading}>
        {version} <span className={styles.date}>{date}</span>
      </h2>
      {first && <p className={styles.line}>{FIRST_RELEASE_NOTES}</p>}
      {groups.map((group) => (
        <KindOfChange key={group.title} {...group} />
      ))}
    </section>
  );
}

function KindOfChange({ title, items }: ChangelogGroup) {
  return (
    <div className={styles.kind}>
      <h3 className={styles.title}>{title}</h3>
      <ul className={styles.list}>
        {items.map((item, index) => (
          <ItemLines key={index} {...item} />
        ))}
      </ul>
    </div>
  );
}

function ItemLines({ scope, entries }: ChangelogItem) {
  // One entry stands on the item's own line, after its scope if it has one. Two entries under
  // "settings" become a nested list instead. An item with no entries shows its scope alone.
  const isLine = entries.length <= 1;
  return (
    <li className={styles.line}>
      {scope !== undefined && (
        <>
          <b className={styles.scope}>{scope}:</b>{" "}
        </>
      )}
      {isLine && entries[0]}
      {!isLine && (
        <ul className={styles.nested}>
          {entries.map((entry, index) => (
            <li key={index}>{entry}</li>
          ))}
        </ul>
      )}
    </li>
  );
}
