/** What stands in the header's search field. */
interface SearchFieldValue {
  readonly text: string;
  readonly chips: readonly never[];
}

export interface SearchFieldState {
  readonly field: SearchFieldValue;
  readonly set: (next: SearchFieldValue) => void;
  readonly empty: () => void;
  /** The count of changes so far. */
  readonly revision: () => number;
  /** Sets the value unless the field changed after that revision; gives whether it did. */
  readonly settle: (revision: number, next: SearchFieldValue) => boolean;
}

const EMPTY: SearchFieldState = {
  field: { text: "", chips: [] },
  set: () => {},
  empty: () => {},
  revision: () => 0,
  settle: () => false,
};

/** Stands in for the state of the header's search field. */
export function useSearchFieldState(): SearchFieldState {
  return EMPTY;
}
