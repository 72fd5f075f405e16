import { useEffect, useRef } from "react";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { type ColumnMoment, type ColumnState, emptiesFieldBetween } from "./column-state.ts";

/** Empties the header's search field once the results or the room that it stood for are gone. */
export function useFieldEmptying(chosenPlace: ChosenPlaceStore, column: ColumnState, empty: () => void): void {
  const roomId = useStore(chosenPlace)?.roomId;
  const seen = useRef<ColumnMoment>({ roomId, column });
  useEffect(() => {
    const before = seen.current;
    seen.current = { roomId, column };
    if (emptiesFieldBetween(before, seen.current)) empty();
  }, [roomId, column, empty]);
}
