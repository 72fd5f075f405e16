/*
 * Draws the invite dialogue from top to bottom: where people land, the search, the rows of
 * candidates, and the link to copy. It holds no invitation state itself; useInviteDialog supplies
 * the rows, statuses and actions, and each row reports its press back to the hook. The list is
 * drawn only in part, and scrolling lets it grow. Notices about privacy and a closed link appear
 * only when the subject or the link that was read calls for them.
 */
import { useRef } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { DialogHead } from "../../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../../common/controls/dialogs/dialog-overlay.tsx";
import { SearchField } from "../../../common/controls/fields/search-field.tsx";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { useSpokenResults } from "../../../common/controls/speak.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import { candidateKey } from "../candidates.ts";
import { NobodyLine } from "../nobody-line.tsx";
import { useGrowingRows } from "../use-growing-rows.ts";
import styles from "./invite-dialog.module.css";
import { InviteRow } from "./invite-row.tsx";
import type { InviteSubject } from "./invite-subject.ts";
import { useInviteDialog } from "./use-invite-dialog.ts";

/**
 * Serves as both placeholder and accessible name, so the field keeps its name once words hide the
 * placeholder.
 */
const SEARCH = "Search for friends";

interface InviteDialogProps {
  readonly core: Core;
  readonly subject: InviteSubject;
  readonly system: System;
  readonly onClose: () => void;
}

/** Invites people to a room or space, and gives its link to those who are found nowhere. */
export function InviteDialog({ core, subject, system, onClose }: InviteDialogProps) {
  // A room invited to on its own has no landing, and the line about where recipients land is then
  // left out.
  const { name, landing, isPrivate } = subject;
  // The link is undefined until it is read. Until then the address field is empty and the
  // closed-link notice stays away, since that notice tests for isOpen being exactly false rather
  // than merely missing.
  const { term, setTerm, rows, nobody, isSearching, statusOf, invite, link, copied, copy } = useInviteDialog(
    core,
    system,
    useToast(),
    subject,
  );
  // Shared by two users: the overlay focuses this field on opening, and the spoken results refer
  // to it.
  const field = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLDivElement>(null);
  // A count of 3 is passed on as 3, but 0 becomes undefined: an empty list has its own status text
  // in NobodyLine.
  useSpokenResults(field, term, rows.length || undefined);
  // The count limits how many rows are drawn, not how many were found. The hook needs the same
  // element that ScrollArea scrolls, so the ref and the scroll handler belong together.
  const growing = useGrowingRows(term, list);
  const title = `Invite friends to ${name}`;
  return (
    <DialogOverlay label={title} initialFocus={field} onClose={onClose} onBackdrop={onClose}>
      <div className={styles.card}>
        <DialogHead title={title} onClose={onClose} wraps />
        {landing !== undefined && <p className={styles.landing}>Recipients will land in #{landing}</p>}
        <SearchField
          ref={field}
          value={term}
          onChange={setTerm}
          placeholder={SEARCH}
          label={SEARCH}
          className={styles.search}
        />
        {isPrivate && (
          <p className={styles.private}>
            <Glyph name="WarningCircle" className={styles.warning} />
            This channel is private, only select members and roles can view this channel.
          </p>
        )}
        <ScrollArea ref={list} bar="Regular" onScroll={growing.scrolled} className={styles.list}>
          <NobodyLine text={nobody} isSearching={isSearching} />
          <ul className={styles.rows}>
            {rows.slice(0, growing.count).map((candidate) => {
              // One key serves both React and the status lookup. It has to come from candidateKey,
              // as the hook files its statuses under that; another key would show every row as
              // "Invite".
              const key = candidateKey(candidate);
              // The row gets the status as a plain string and an invite function that stays the
              // same, so a change in one row lets the memoised others skip drawing.
              return <InviteRow key={key} candidate={candidate} status={statusOf(key)} onInvite={invite} />;
            })}
          </ul>
        </ScrollArea>
        <hr className={styles.line} />
        <h3 className={styles.heading}>Or send a server invite link to a friend</h3>
        {link?.isOpen === false && (
          <p className={styles.closed}>
            <Glyph name="WarningCircle" className={styles.warning} />
            This link lets in only those who are invited.
          </p>
        )}
        <div className={styles.link}>
          <TextField
            kind="Text"
            label="Invite link"
            value={link?.address ?? ""}
            onChange={() => {}}
            onFocus={(event) => event.target.select()}
            readOnly
            className={styles.address}
          />
          <Button kind="Primary" type="button" onClick={copy} className={styles.copy}>
            {copied ? "Copied" : "Copy"}
          </Button>
        </div>
      </div>
    </DialogOverlay>
  );
}
