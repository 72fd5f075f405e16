/*
 * Shows the invited or the banned people of a room, with one page serving both kinds. The hook
 * reads the list and gives one of three states, and the page returns early for reading and
 * failure, so the rows are drawn only from a list that was read. Whether a row can act is decided
 * here by mayAct: without it the row gets no handler and so shows no button.
 */
import { GrowingRows } from "../../../common/controls/growing-rows.tsx";
import { ProgressLine } from "../../../common/controls/notices/progress-line.tsx";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import words from "../settings-words.module.css";
import styles from "./moderation-list-page.module.css";
import { LIST_WORDS } from "./moderation-words.ts";
import { PersonRow } from "./person-row.tsx";
import { type ListCore, type ListKind, useModeratedList } from "./use-moderated-list.ts";

interface ModerationListPageProps {
  readonly core: ListCore;
  readonly roomId: RoomId;
  readonly kind: ListKind;
  /** Whether the reader may revoke the invitations or lift the bans. */
  readonly mayAct: boolean;
  /** Leads to inviting somebody, where the reader may. */
  readonly onInvite?: (() => void) | undefined;
}

/** The people who are invited to a room and have not joined yet, or those who are banned from it. */
export function ModerationListPage({ core, roomId, kind, mayAct, onInvite }: ModerationListPageProps) {
  const list = useModeratedList(core, roomId, kind);
  if (list.kind === "Reading") return <ProgressLine text="Loading the list" />;
  if (list.kind === "Failed") return <p className={words.problem}>{list.problem}</p>;

  // The kind is "Read" from here on, as the other two have returned. An empty list is an answer of
  // its own and gets a sentence instead of an empty list element.
  const { entries, act } = list;
  const { label, empty } = LIST_WORDS[kind];
  return (
    <>
      {kind === "Invites" && <InvitesLead onInvite={onInvite} />}
      {entries.length === 0 ? (
        <p className={styles.empty}>{empty}</p>
      ) : (
        <ul aria-label={label} className={styles.list}>
          <GrowingRows rows={entries}>
            {(entry) => (
              <PersonRow
                key={entry.person.userId}
                entry={entry}
                kind={kind}
                onAct={mayAct ? () => act(entry) : undefined}
              />
            )}
          </GrowingRows>
        </ul>
      )}
    </>
  );
}

/**
 * Without onInvite the same words stand as plain text, so the sentence reads alike for everybody.
 */
function InvitesLead({ onInvite }: { readonly onInvite: (() => void) | undefined }) {
  return (
    <p className={words.note}>
      Here's a list of everyone invited who has not joined yet. You can revoke any invitation or{" "}
      {onInvite ? (
        <button type="button" onClick={() => onInvite()} className={styles.link}>
          invite someone
        </button>
      ) : (
        "invite someone"
      )}
      .
    </p>
  );
}
