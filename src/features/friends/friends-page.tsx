/*
 * Shows the reader's friends under tabs and a search, and keeps the keyboard on the page when rows
 * vanish. Friends, presence and the reader's own status come from the core's stores; the chosen
 * tab and the typed words are kept here, and together they decide the rows. The rows are drawn bit
 * by bit, and the number drawn flows back to limit which of them the arrow keys can reach. What a
 * row reports goes on to the actions of the owner.
 */
import { type ReactNode, useCallback, useRef, useState } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import { countedHeading } from "../../common/controls/counted-heading.ts";
import { SearchField } from "../../common/controls/fields/search-field.tsx";
import { focusStop, useRovingFocus } from "../../common/controls/focus/roving-focus.ts";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { watchFocus } from "../../common/controls/focus/watch-focus.ts";
import { GrowingRows } from "../../common/controls/growing-rows.tsx";
import { EmptyState } from "../../common/controls/notices/empty-state.tsx";
import { personDot } from "../../common/controls/people/presence-dots.ts";
import type { WindowPoint } from "../../common/controls/people/profile-host.ts";
import { useSpokenResults } from "../../common/controls/speak.ts";
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import { FriendRow } from "./friend-row.tsx";
import { FriendsHeader } from "./friends-header.tsx";
import styles from "./friends-page.module.css";
import { emptySentenceOf, type FriendsTab, friendStatusLine, offeredTabs, shownFriends } from "./shown-friends.ts";

const HEADING_WORDS: Readonly<Record<FriendsTab, string>> = { Online: "Online", All: "All Friends" };

interface FriendsPageProps {
  readonly core: Core;
  /** Drawn under the page's header. */
  readonly notices: ReactNode;
  /** The person whose profile menu is open. */
  readonly menuFor: UserId | undefined;
  /**
   * The first two go straight to the memoised rows, so keeping the same functions between renders
   * spares the rows a redraw.
   */
  readonly actions: {
    readonly openMenu: (person: PersonFace, button: Element, point: WindowPoint) => void;
    readonly message: (person: PersonFace) => void;
    readonly newMessage: () => void;
  };
}

/** The people with whom the reader has conversations. Home shows it while none is open. */
export function FriendsPage({ core, notices, menuFor, actions }: FriendsPageProps) {
  const friends = useStore(core.friends);
  const people = useStore(core.presence);
  const own = useStore(core.ownStatus);
  // Undefined until the reader presses a tab, so that the first tab on offer is shown until then.
  const [chosen, setChosen] = useState<FriendsTab>();
  const [typed, setTyped] = useState("");
  const tabs = offeredTabs(own);
  // A chosen tab may cease to be offered. If Online was chosen and only All remains, All is shown.
  const shown = tabs.find((tab) => tab === chosen) ?? tabs[0] ?? "All";
  // Undefined means not yet known and draws neither list nor sentence; an empty array means that
  // nobody fits, and says so.
  const rows = friends && shownFriends(friends, shown, typed, people);
  // Reported by the growing list, which starts over under a new key whenever the tab or the words
  // change.
  const [drawn, setDrawn] = useState(0);
  // Only drawn rows can take the focus. With 60 of 1000 drawn, the arrow keys move among those 60.
  const roving = useRovingFocus(rows?.slice(0, drawn).map(({ person }) => person.userId) ?? []);
  const field = useRef<HTMLInputElement>(null);
  useSpokenResults(field, typed, rows?.length);
  // A friend who goes offline takes their row along. Whoever has answered a notice searches for nobody.
  const keptFocus = useCallback((page: HTMLElement | null) => {
    // React calls a ref with null when the element goes. The empty dependency list keeps the
    // function the same, as a new one would be detached and attached on each render.
    if (!page) return;
    return watchFocus(page, (left) => {
      // Finds the section that the lost element belonged to. If that is one nested in the page,
      // such as a region of notices, it takes the focus itself.
      const part = left.closest("section");
      if (part && part !== page) return part.focus();
      // The list's current stop is tried first. If the focus is still outside the page afterwards,
      // as when no row is left, the search field gets it.
      focusStop(page);
      if (!page.contains(document.activeElement)) field.current?.focus();
    });
  }, []);
  return (
    <section ref={keptFocus} aria-label="Friends" className={styles.page}>
      <FriendsHeader tabs={tabs} shown={shown} onTab={setChosen} onAddFriend={actions.newMessage} />
      {notices}
      <SearchField
        ref={field}
        value={typed}
        onChange={setTyped}
        placeholder="Search"
        label="Search"
        className={styles.search}
      />
      {/* Always there: words that come together with their region may not be read out. A search tells its results itself. */}
      <div role="status" aria-live={typed === "" ? "polite" : "off"} className={styles.said}>
        {rows?.length === 0 && (
          <EmptyState
            icon="PersonWaving"
            text={emptySentenceOf(friends ?? [], typed)}
            className={classNames(styles.empty, typed === "" && styles.untyped)}
          />
        )}
      </div>
      {rows && rows.length > 0 && (
        <>
          <h3 className={styles.heading}>{countedHeading(HEADING_WORDS[shown], rows.length)}</h3>
          <ScrollArea bar="Thin" className={styles.list} contentClassName={styles.content}>
            <ul aria-label="Friends" onKeyDown={roving.onKeyDown} className={styles.rows}>
              <GrowingRows key={`${shown} ${typed}`} rows={rows} onDrawn={setDrawn}>
                {(friend) => {
                  const { userId } = friend.person;
                  return (
                    <FriendRow
                      key={userId}
                      friend={friend}
                      dot={personDot({ userId }, people, own)}
                      line={friendStatusLine(people.get(userId))}
                      menuOpen={userId === menuFor}
                      isStop={userId === roving.stop}
                      onFocused={roving.focused}
                      onOpen={actions.message}
                      onMenu={actions.openMenu}
                    />
                  );
                }}
              </GrowingRows>
            </ul>
          </ScrollArea>
        </>
      )}
    </section>
  );
}
