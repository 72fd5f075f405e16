/*
 * Draws the heading of the friends page with its tabs and the button that begins a new
 * conversation. It keeps no state: a press reports the tab, and the button looks pressed only once
 * the owner passes that tab back as the shown one.
 */
import { Button } from "../../common/controls/buttons/button.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import styles from "./friends-header.module.css";
import type { FriendsTab } from "./shown-friends.ts";

interface FriendsHeaderProps {
  /**
   * Drawn in this order. Each value is both the key and the visible label, so no tab may occur
   * twice.
   */
  readonly tabs: readonly FriendsTab[];
  readonly shown: FriendsTab;
  readonly onTab: (tab: FriendsTab) => void;
  /**
   * Called without the click event, so the owner's function gets no argument.
   */
  readonly onAddFriend: () => void;
}

export function FriendsHeader({ tabs, shown, onTab, onAddFriend }: FriendsHeaderProps) {
  return (
    <header className={styles.header}>
      <Glyph name="PersonWaving" className={styles.glyph} />
      <h2 className={styles.title}>Friends</h2>
      <span aria-hidden="true" className={styles.dot} />
      <div role="group" aria-label="Friends tabs" className={styles.tabs}>
        {tabs.map((tab) => (
          <button
            key={tab}
            type="button"
            aria-pressed={tab === shown}
            onClick={() => onTab(tab)}
            className={classNames(styles.tab, ring.ring)}
          >
            {tab}
          </button>
        ))}
      </div>
      <Button kind="Primary" type="button" onClick={() => onAddFriend()} className={styles.add}>
        Add Friend
      </Button>
    </header>
  );
}
