/*
 * Lays out the moderator's view: the member's card above, and a second card with a refresh button
 * and the scrolled details. One hook reads everything for both, so a refresh renews them together.
 * The person's card shows at once with its rights still absent, while the details stay empty until
 * their answers are there.
 */
import { useLayoutEffect, useRef } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { KeyCapRow } from "../../common/controls/shortcuts/key-cap-row.tsx";
import { useEscapeCloses } from "../../common/controls/use-escape-closes.ts";
import { isByKeyboard } from "../../common/core/reader-input.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import styles from "./mod-view.module.css";
import { ModViewBody } from "./mod-view-body.tsx";
import type { ModViewHost } from "./mod-view-host.ts";
import { ModViewPerson } from "./mod-view-person.tsx";
import { useModView } from "./use-mod-view.ts";

interface ModViewProps {
  readonly host: ModViewHost;
  readonly person: PersonFace;
  readonly roomId: RoomId;
  readonly onMessage: () => void;
  readonly onClose: () => void;
}

/**
 * Names both the outer aside and the card inside it; they differ in role, complementary and
 * region, so a search by name needs the role as well.
 */
const TITLE = "Mod View";
const REFRESH = "Refresh";

/** Who a member is and what they may do, with what a moderator does about them. */
export function ModView({ host, person, roomId, onMessage, onClose }: ModViewProps) {
  // Read here and handed down, so the two cards judge by the same answers.
  const read = useModView(host.core, roomId, person.userId);
  const { moderation } = read;
  useEscapeCloses(onClose);
  const view = useRef<HTMLElement>(null);
  // Runs once when the view is mounted, so a refresh or a new answer never pulls the focus away.
  useLayoutEffect(() => {
    // The first button in the markup is Close, as the person's card comes first. Somebody who
    // opened the view by pointer keeps the focus where it was.
    if (isByKeyboard()) view.current?.querySelector("button")?.focus();
  }, []);
  return (
    <aside ref={view} aria-label={TITLE} className={styles.view}>
      <ModViewPerson
        host={host}
        person={person}
        roomId={roomId}
        rights={moderation === "Reading" ? undefined : moderation?.rights}
        onMessage={onMessage}
        onClose={onClose}
      />
      <section aria-label={TITLE} className={styles.card}>
        <header className={styles.head}>
          <Glyph name="UserBadge" className={styles.glyph} />
          <h2 className={styles.title}>{TITLE}</h2>
          <Tooltip text={REFRESH} placement="Above">
            <IconButton label={REFRESH} icon="ArrowsClockwise" onClick={read.refresh} />
          </Tooltip>
          <span aria-hidden="true">
            <KeyCapRow caps={["ESC"]} size="Compact" />
          </span>
        </header>
        <ScrollArea bar="Thin" className={styles.scroller}>
          <ModViewBody host={host} person={person} roomId={roomId} read={read} />
        </ScrollArea>
      </section>
    </aside>
  );
}
