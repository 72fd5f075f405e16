/*
 * Reads a room's permissions and privacy, and writes changes to either. Both kinds of change take
 * the same path: write, read the written part again, then merge it into the state. A refused write
 * leaves the state alone, while a failed reading afterwards falls back to the value just written.
 * A counter shared by the whole module makes an open page read again when a write ends after its
 * own page has gone.
 */
import { useEffect, useState } from "react";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { type ShowToast, useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useIsShown } from "../../../common/controls/use-is-shown.ts";
import type { Core } from "../../../common/core/core.ts";
import { CountStore } from "../../../common/core/count-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Role, RoomAction } from "../../../shared/core-port/people.ts";
import type { PermissionRow, RoomPrivacy } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import { withRole } from "./permission-rows.ts";
import { privacyQuestionOf } from "./privacy-words.ts";

const logger = new Logger("features/room-settings/permissions/use-permissions");

/**
 * Only these four calls are needed, so callers may pass less than a whole core.
 */
export type PermissionsCore = Pick<Core, "roomPermissions" | "roomPrivacy" | "setActionRole" | "setRoomPrivate">;

interface ReadPermissions {
  readonly rows: readonly PermissionRow[];
  /** Absent where the room has none that could be told. */
  readonly privacy: RoomPrivacy | undefined;
}

/** What a room allows to whom. */
type Permissions =
  | { readonly kind: "Reading" }
  | { readonly kind: "Failed"; readonly problem: string }
  | (ReadPermissions & {
      readonly kind: "Read";
      /** What the switch shows: the reader's choice at once. */
      readonly isPrivate: boolean;
      /** A role is being written. */
      readonly picking: boolean;
      /** The privacy is being written. */
      readonly switching: boolean;
      readonly pick: (action: RoomAction, role: Role) => void;
      readonly toggle: (isPrivate: boolean) => void;
    });

/**
 * Both requests run at once, and either one failing rejects the whole reading.
 */
async function readPermissions(core: PermissionsCore, roomId: RoomId): Promise<ReadPermissions> {
  const [rows, privacy] = await Promise.all([core.roomPermissions(roomId), core.roomPrivacy(roomId)]);
  return { rows, privacy };
}

interface Write<Value> {
  readonly write: () => Promise<void>;
  /**
   * Opens the failure toast and is followed by the reason, as in "The permission was not changed:
   * reason."
   */
  readonly refusedLine: string;
  readonly read: () => Promise<Value>;
  readonly take: (value: Value) => void;
  /** Shows what was written where it can't be read again. */
  readonly keep: () => void;
}

/**
 * Handles failures of the write and of the reading itself, so callers can clear their busy flags
 * after awaiting it. The two have separate try blocks because they mean different things: after a
 * refused write nothing changed, but after a failed reading the new value is already in place.
 */
async function writeThenRead<Value>(
  toast: ShowToast,
  { write, refusedLine, read, take, keep }: Write<Value>,
): Promise<void> {
  const fail = (line: string, error: unknown) => toast({ kind: "Failure", text: `${line}: ${reasonOf(error)}.` });
  try {
    await write();
  } catch (error) {
    logger.warn("a permission write was refused", { failed: refusedLine, error });
    fail(refusedLine, error);
    // Stops before the reading: the state on screen still holds the old value, which is right when
    // the write was refused.
    return;
  }
  try {
    take(await read());
  } catch (error) {
    logger.warn("the permissions could not be read after a write", { error });
    // The write went through, so keeping the old value on screen would be wrong. The reader still
    // gets a toast, because the value shown is assumed and not confirmed.
    keep();
    fail("The permissions could not be read again", error);
  }
}

/** Counts the writes that ended after their page had gone: the page opened since has read what was before. */
const lateWrites = new CountStore();

export function usePermissions(core: PermissionsCore, roomId: RoomId): Permissions {
  const toast = useToast();
  const dialogs = useDialogLayer();
  const [read, setRead] = useState<ReadPermissions>();
  const [problem, setProblem] = useState<string>();
  const [picking, setPicking] = useState(false);
  // Holds the privacy being written, or undefined when none is. False is a real choice here,
  // namely making the channel public, so tests must compare with undefined and not rely on
  // truthiness.
  const [asked, setAsked] = useState<boolean>();
  const late = useStore(lateWrites);
  const isShown = useIsShown();

  // biome-ignore lint/correctness/useExhaustiveDependencies(late): a late write changes what is read.
  useEffect(() => {
    // An answer that arrives after the room changed or the page closed must not overwrite newer
    // state; the cleanup turns this off.
    let isCurrent = true;
    readPermissions(core, roomId).then(
      (answer) => {
        if (isCurrent) setRead(answer);
      },
      (error) => {
        logger.warn("a room's permissions could not be read", { roomId, error });
        if (isCurrent) setProblem(`The permissions could not be read: ${reasonOf(error)}.`);
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [core, roomId, late]);

  const run = async <Value>(write: Write<Value>): Promise<void> => {
    await writeThenRead(toast, write);
    // The state of a closed page can't show the result, so the counter goes up instead. Any page
    // then mounted has it as an effect dependency and reads afresh.
    if (!isShown()) lateWrites.increase();
  };
  /** Changes the part of the state that was written; another write may have changed the rest meanwhile. */
  const take = (part: Partial<ReadPermissions>): void => setRead((before) => before && { ...before, ...part });

  const pick = async (action: RoomAction, role: Role): Promise<void> => {
    // Set before the first await, so the role buttons are disabled for the whole write and the
    // reading after it.
    setPicking(true);
    await run({
      write: () => core.setActionRole(roomId, action, role),
      refusedLine: "The permission was not changed",
      read: () => core.roomPermissions(roomId),
      take: (rows) => take({ rows }),
      // Starts from the latest state, so a privacy change that landed in the meantime survives. If
      // an action needed Moderator and Admin was picked, only that row's needed role becomes
      // Admin; its choices stay.
      keep: () => setRead((before) => before && { ...before, rows: withRole(before.rows, action, role) }),
    });
    setPicking(false);
  };

  const toggle = async (isPrivate: boolean): Promise<void> => {
    const privacy = read?.privacy;
    if (!privacy) return;
    const question = privacyQuestionOf(privacy, isPrivate);
    // The question comes before asked is set: declining it leaves the switch where it was, with no
    // write and no busy state.
    if (question && !(await dialogs.confirm(question))) return;
    setAsked(isPrivate);
    await run({
      write: () => core.setRoomPrivate(roomId, isPrivate),
      refusedLine: "The channel's privacy was not changed",
      read: () => core.roomPrivacy(roomId),
      take: (fresh) => take({ privacy: fresh }),
      // Uses the privacy read when the toggle began and replaces only isPrivate in it.
      keep: () => take({ privacy: { ...privacy, isPrivate } }),
    });
    // Cleared only after the new privacy was taken in. Doing it earlier would let the switch jump
    // back to the old value for a moment; after a refusal, that return is what is wanted.
    setAsked(undefined);
  };

  // Once something has been read it stays on screen: a later reading that fails sets the problem,
  // but the failed state is shown only while there is no data.
  if (!read) return problem === undefined ? { kind: "Reading" } : { kind: "Failed", problem };
  return {
    kind: "Read",
    ...read,
    isPrivate: asked ?? read.privacy?.isPrivate ?? false,
    picking,
    switching: asked !== undefined,
    pick: (action, role) => void pick(action, role),
    toggle: (isPrivate) => void toggle(isPrivate),
  };
}
