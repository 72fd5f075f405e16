import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { InviteCandidate } from "../../../shared/core-port/rooms.ts";
import { isPerson, shownCandidates } from "../candidates.ts";

/** What the reader typed and whom they picked. */
export interface PickerState {
  readonly term: string;
  /** Picked from the start, for good. */
  readonly fixed?: PersonFace | undefined;
  /** In the order in which they were ticked. */
  readonly ticked: readonly PersonFace[];
}

export interface PickerChip {
  readonly person: PersonFace;
  readonly removable: boolean;
}

export const openedPicker = (fixed?: PersonFace): PickerState => ({
  term: "",
  fixed,
  ticked: [],
});

export const withTerm = (state: PickerState, term: string): PickerState => ({
  ...state,
  term,
});

export const isFixed = ({ fixed }: PickerState, userId: UserId): boolean => fixed?.userId === userId;

export const isTicked = (state: PickerState, userId: UserId): boolean =>
  isFixed(state, userId) || state.ticked.some((person) => person.userId === userId);

/** A row was pressed. Whoever is ticked by it was what the words were for: they go. */
export function toggled(state: PickerState, person: PersonFace): PickerState {
  if (isFixed(state, person.userId)) return state;
  if (isTicked(state, person.userId)) return unticked(state, person.userId);
  return { ...state, term: "", ticked: [...state.ticked, person] };
}

export const unticked = (state: PickerState, userId: UserId): PickerState => ({
  ...state,
  ticked: state.ticked.filter((person) => person.userId !== userId),
});

/** Backspace takes off who was ticked last, once no words are left. */
export const backspaced = (state: PickerState): PickerState =>
  state.term === "" ? { ...state, ticked: state.ticked.slice(0, -1) } : state;

export const pickedPeople = ({ fixed, ticked }: PickerState): readonly PersonFace[] =>
  fixed ? [fixed, ...ticked] : ticked;

export const pickerChips = (state: PickerState): readonly PickerChip[] =>
  pickedPeople(state).map((person) => ({
    person,
    removable: !isFixed(state, person.userId),
  }));

/** The people to list, whoever is fixed first. */
export function pickerRows(
  offered: readonly InviteCandidate[],
  found: readonly PersonFace[],
  { term, fixed }: Pick<PickerState, "term" | "fixed">,
): readonly PersonFace[] {
  const people = offered.filter(isPerson);
  const all = fixed ? [{ kind: "Person" as const, ...fixed }, ...people] : people;
  return shownCandidates(all, found, term).filter(isPerson);
}
