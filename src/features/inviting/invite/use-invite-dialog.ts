/*
 * Holds the state behind the invite dialogue and makes its calls to the core. Rows are put
 * together from the candidates read on opening, the people the directory finds for the words, and
 * those already asked here. A press moves a candidate from "Invite" to "Sending" and then to
 * "Sent", or back to "Invite" with a toast on failure. The statuses live in one map by candidate
 * key, so they outlast any change of the words.
 */
import { useCallback, useMemo, useState } from "react";
import { copyOrSay } from "../../../common/controls/menus/clipboard-copy.ts";
import { inviteProblemOf } from "../../../common/controls/person-menus/invite-to-space.ts";
import { moderationWrites } from "../../../common/controls/person-menus/moderation-writes.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import type { InviteCandidate, InviteLink } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import { candidateKey, isPerson, nobodyLine, shownCandidates } from "../candidates.ts";
import { useDirectory } from "../use-directory.ts";
import { useOpeningRead } from "../use-opening-read.ts";
import type { InviteStatus } from "./invite-button.ts";
import type { InviteSubject } from "./invite-subject.ts";

const logger = new Logger("features/inviting/invite/use-invite-dialog");

/**
 * The whole candidate is kept beside the status, because its row must be drawable after the core
 * stops listing that person.
 */
interface AskedCandidate {
  readonly candidate: InviteCandidate;
  readonly status: InviteStatus;
}

interface Inviting {
  readonly term: string;
  readonly setTerm: (term: string) => void;
  readonly rows: readonly InviteCandidate[];
  /** Stands in place of the rows. */
  readonly nobody: string | undefined;
  /** There are no rows yet, and the homeserver is asked for some. */
  readonly isSearching: boolean;
  /**
   * Takes the key from candidateKey, not a user or room ID.
   */
  readonly statusOf: (key: string) => InviteStatus;
  /** Stays the same function. */
  readonly invite: (candidate: InviteCandidate) => void;
  /** None until it is read. */
  readonly link: InviteLink | undefined;
  /** The link was copied once. */
  readonly copied: boolean;
  readonly copy: () => void;
}

/** Invites people to a room, and sends its link to group conversations. */
export function useInviteDialog(
  core: Core,
  system: Pick<System, "copyText">,
  toast: ShowToast,
  { roomId }: Pick<InviteSubject, "roomId">,
): Inviting {
  const [term, setTerm] = useState("");
  /** Whom the reader has invited here. The core finds them no more, as they are invited. */
  const [asked, setAsked] = useState<ReadonlyMap<string, AskedCandidate>>(new Map());
  const [copied, setCopied] = useState(false);
  // The callback changes only with the core or the room. Written inline it would be a new function
  // in each render.
  const offered = useOpeningRead(
    useCallback(() => core.inviteCandidates(roomId), [core, roomId]),
    "candidates",
  );
  const link = useOpeningRead(
    useCallback(() => core.inviteLink(roomId), [core, roomId]),
    "link",
  );
  const directory = useDirectory(core, toast, roomId);
  // Asked for the current words in each render, so the people found belong to the term that the
  // rows are filtered by.
  const found = directory.peopleFor(term);
  // Those asked are filtered by the words first, so an invited Leander shows for "leander" but not
  // for "jonas". Only people are added back from them; groups come from the offered candidates.
  const rows = useMemo(() => {
    const invited = shownCandidates(
      [...asked.values()].map(({ candidate }) => candidate),
      [],
      term,
    );
    // Behind the others: a row stays where it was pressed.
    return shownCandidates(offered ?? [], [...found, ...invited.filter(isPerson)], term);
  }, [offered, asked, found, term]);

  // A candidate never pressed has no entry and counts as "Invite".
  const statusOf = (key: string): InviteStatus => asked.get(key)?.status ?? "Invite";
  const invite = useLatest(async (candidate: InviteCandidate): Promise<void> => {
    const { kind, displayName } = candidate;
    const key = candidateKey(candidate);
    // This is what stops a second sending: the button is only aria-disabled, so a press on a row
    // that reads "Sending…" or "Sent" still arrives here.
    if (statusOf(key) !== "Invite") return;
    // Builds on the newest map rather than the one from this render, because several invitations
    // can be under way: if Léa's fails while Jonas's waits, his "Sending" must survive. The copy
    // is needed as React ignores a state set to the same object.
    const setStatus = (status: InviteStatus): void =>
      setAsked((newest) => new Map(newest).set(key, { candidate, status }));
    setStatus("Sending");
    try {
      if (kind === "GroupDirectMessage") await core.sendRoomLink(candidate.roomId, roomId);
      else {
        // The counter rises only after the core has accepted; a refusal jumps past it to the
        // catch.
        await core.invite(roomId, candidate.userId);
        // The room's settings list who is invited, and lie under this dialogue.
        moderationWrites.increase();
      }
      setStatus("Sent");
    } catch (error) {
      logger.warn("an invitation could not be sent", { roomId, kind, error });
      // The entry stays in the map with the status "Invite", so the row remains and can be pressed
      // again.
      setStatus("Invite");
      toast({ kind: "Failure", text: inviteProblemOf(displayName, error) });
    }
  });
  const copy = async (): Promise<void> => {
    // Before the link is read there is nothing to copy, and the press passes without a message.
    if (link === undefined) return;
    // The button changes to "Copied" only on success; a failure is told by the toast with the
    // given text.
    if (await copyOrSay(system, toast, link.address, "The link could not be copied.")) setCopied(true);
  };
  return {
    term,
    // Both must hear the words: the state redraws and filters the rows at once, while the
    // directory looks for further people.
    setTerm: (words) => {
      setTerm(words);
      directory.type(words);
    },
    rows,
    nobody:
      rows.length > 0
        ? undefined
        : nobodyLine(term, {
            isRead: offered !== undefined,
            hasAnswered: directory.hasAnswered(term),
            isForRoom: true,
          }),
    isSearching: rows.length === 0 && directory.isSearching,
    statusOf,
    invite,
    link,
    copied,
    // Drops the promise, as the button's handler expects nothing back.
    copy: () => void copy(),
  };
}
