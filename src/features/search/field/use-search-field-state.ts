import { useMemo, useRef, useState } from "react";
import { EMPTY_FIELD, type SearchFieldValue } from "./field-value.ts";

/** The search field's value for all who change it. The functions stay the same; the record is new with every value. */
export interface SearchFieldState {
  readonly field: SearchFieldValue;
  readonly set: (next: SearchFieldValue) => void;
  readonly empty: () => void;
  /** The count of changes so far, also of those that are still to be drawn. */
  readonly revision: () => number;
  /** Sets the value unless the field changed after that revision; gives whether it did. */
  readonly settle: (revision: number, next: SearchFieldValue) => boolean;
}

/** Holds what stands in the header's search field. */
export function useSearchFieldState(): SearchFieldState {
  const [field, setField] = useState(EMPTY_FIELD);
  const changes = useRef(0);
  const operations = useMemo(() => {
    const set = (next: SearchFieldValue): void => {
      changes.current += 1;
      setField(next);
    };
    return {
      set,
      empty: () => set(EMPTY_FIELD),
      revision: () => changes.current,
      settle: (revision: number, next: SearchFieldValue) => {
        if (revision !== changes.current) return false;
        set(next);
        return true;
      },
    };
  }, []);
  return useMemo(() => ({ field, ...operations }), [field, operations]);
}
