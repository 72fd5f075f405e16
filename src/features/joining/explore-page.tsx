/*
 * Lets the reader search a directory of rooms and passes a chosen one on. Typed text goes two
 * ways: into local state, which keeps the field exactly as typed, and into the directory store,
 * whose snapshots come back through useStore and drive the title and the list. The list asks the
 * store for further pages and for another try, while a choice leaves through onOpen or onJoin.
 */
import { type ReactNode, useCallback, useEffect, useId, useRef, useState } from "react";
import { SearchField } from "../../common/controls/fields/search-field.tsx";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { watchFocus } from "../../common/controls/focus/watch-focus.ts";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { DirectoryRoom, JoinedRoom } from "../../shared/core-port/rooms.ts";
import { ExploreBody } from "./explore-body.tsx";
import { ExploreDirectory } from "./explore-directory.ts";
import styles from "./explore-page.module.css";

interface ExplorePageProps {
  readonly core: Core;
  readonly notices: ReactNode;
  /** Asks to join the room of an address. */
  readonly onJoin: (address: string) => void;
  /** Opens a room that the reader has joined. */
  readonly onOpen: (joined: JoinedRoom) => void;
}

/** The homeserver's public rooms and spaces, to search, to open and to join. */
export function ExplorePage({ core, notices, onJoin, onOpen }: ExplorePageProps) {
  const titleId = useId();
  const [typed, setTyped] = useState("");
  // Made in the initialiser, so that every render works with the same store. Reading begins only
  // in the effect below, which also closes the store.
  const [directory] = useState(() => new ExploreDirectory(core));
  const pages = useStore(directory);
  useEffect(() => {
    directory.start();
    return () => directory.close();
  }, [directory]);

  const field = useRef<HTMLInputElement>(null);
  // The button that tries again goes with the failure that it stands under.
  const keptFocus = useCallback((page: HTMLElement | null) => {
    if (page) return watchFocus(page, () => field.current?.focus());
  }, []);

  const type = (text: string): void => {
    // The field keeps blanks that the search drops: " ab" stays in the field while the title
    // speaks of "ab".
    setTyped(text);
    directory.search(text);
  };
  // A joined room opens by its id. Any other is asked for by its alias, such as "#chess:x", or by
  // its id when it has none.
  const choose = useLatest(({ roomId, alias, isSpace, isJoined }: DirectoryRoom) => {
    if (isJoined) onOpen({ roomId, isSpace });
    else onJoin(alias ?? roomId);
  });
  return (
    <section ref={keptFocus} aria-labelledby={titleId} className={styles.page}>
      <header className={styles.header}>
        <Glyph name="Compass" className={styles.glyph} />
        <h2 id={titleId} aria-live="polite" className={styles.title}>
          {pages.term === "" ? "Servers" : `Search results for "${pages.term}"`}
        </h2>
        <SearchField
          ref={field}
          value={typed}
          onChange={type}
          placeholder="Search"
          label="Search servers"
          placement="Header"
          className={styles.search}
        />
      </header>
      {notices}
      <ScrollArea bar="Regular" className={styles.list} contentClassName={styles.content}>
        <ExploreBody pages={pages} onChoose={choose} onTryAgain={directory.tryAgain} onEnd={directory.readNext} />
      </ScrollArea>
    </section>
  );
}
