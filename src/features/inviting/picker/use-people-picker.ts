/*
 * Holds the state of one people picker and joins it to its sources: the people read at opening,
 * the directory search and the presence store. Changes go through the pure steps of the picker
 * state, and new words are also passed on to the directory. Rows are worked out from the words,
 * the opening read and what the directory found for just those words. Ticking does not remove
 * anybody from the rows.
 */
import { useCallback, useMemo, useState } from "react";
import { personDot } from "../../../common/controls/people/presence-dots.ts";
import type { StatusPresence } from "../../../common/controls/people/status-dot.tsx";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { InviteCandidate } from "../../../shared/core-port/rooms.ts";
import { nobodyLine } from "../candidates.ts";
import { useDirectory } from "../use-directory.ts";
import { useOpeningRead } from "../use-opening-read.ts";
import {
  backspaced,
  isFixed,
  isTicked,
  openedPicker,
  type PickerChip,
  type PickerState,
  pickedPeople,
  pickerChips,
  pickerRows,
  toggled,
  unticked,
  withTerm,
} from "./picker-state.ts";

/** The picking of people in one dialogue. */
export interface PeoplePicking {
  readonly term: string;
  readonly setTerm: (term: string) => void;
  /**
   * Those who are ticked stay listed, so a row has to ask isTicked how to look.
   */
  readonly rows: readonly PersonFace[];
  /** Stands in place of the rows. */
  readonly nobody: string | undefined;
  /** There are no rows yet, and the homeserver is asked for some. */
  readonly isSearching: boolean;
  readonly chips: readonly PickerChip[];
  /**
   * Whoever is fixed comes first, then the others in the order of ticking.
   */
  readonly picked: readonly PersonFace[];
  /**
   * True for whoever is fixed as well.
   */
  readonly isTicked: (userId: UserId) => boolean;
  readonly isFixed: (userId: UserId) => boolean;
  readonly dotOf: (userId: UserId) => StatusPresence | undefined;
  /** A row was pressed. It stays the same function. */
  readonly toggle: (person: PersonFace) => void;
  readonly untick: (userId: UserId) => void;
  readonly backspace: () => void;
}

/**
 * Stands in until the opening read is there, so that whoever is fixed and whom the directory finds
 * can be listed before it.
 */
const NOBODY: readonly InviteCandidate[] = [];

/**
 * Picks people to add to a conversation, or for a new one where no room is given. `fixed` is picked for good; only the
 * one given first counts.
 */
export function usePeoplePicker(
  core: Pick<Core, "knownPeople" | "peopleToAdd" | "searchPeople" | "presence">,
  toast: ShowToast,
  roomId?: RoomId,
  fixed?: PersonFace,
): PeoplePicking {
  const [state, setState] = useState(() => openedPicker(fixed));
  const read = useCallback(() => core.peopleToAdd(roomId), [core, roomId]);
  const offered = useOpeningRead(read, "people to add");
  const directory = useDirectory(core, toast, roomId);
  const people = useStore(core.presence);
  // Answers to other words count as nobody found. The array is either the stored one or one shared
  // empty one, so the memo below is not undone by each render.
  const found = directory.peopleFor(state.term);
  // The ticked people are left out on purpose: ticking while the words are empty keeps the same
  // array.
  const rows = useMemo(
    () => pickerRows(offered ?? NOBODY, found, { term: state.term, fixed: state.fixed }),
    [offered, found, state.term, state.fixed],
  );

  // Every step that can alter the words has to come through here, or the directory would go on
  // with the old ones. Ticking Ben after typing "be" empties the words, so the directory is told
  // "", which ends the searching state and drops a pending answer from the known people.
  const change = (next: PickerState): void => {
    setState(next);
    if (next.term !== state.term) directory.type(next.term);
  };
  return {
    term: state.term,
    setTerm: (term) => change(withTerm(state, term)),
    rows,
    nobody:
      rows.length > 0
        ? undefined
        : nobodyLine(state.term, {
            isRead: offered !== undefined,
            hasAnswered: directory.hasAnswered(state.term),
            isForRoom: roomId !== undefined,
          }),
    isSearching: rows.length === 0 && directory.isSearching,
    chips: pickerChips(state),
    picked: pickedPeople(state),
    isTicked: (userId) => isTicked(state, userId),
    isFixed: (userId) => isFixed(state, userId),
    dotOf: (userId) => personDot({ userId }, people, undefined),
    toggle: useLatest((person: PersonFace) => change(toggled(state, person))),
    // Unticking leaves the words alone, so the directory need not hear of it. The updater form
    // works on the newest state, so two quick calls both count.
    untick: (userId) => setState((newest) => unticked(newest, userId)),
    // Goes straight to the setter as an updater, for the same reasons: Backspace acts on empty
    // words and leaves them empty.
    backspace: () => setState(backspaced),
  };
}
