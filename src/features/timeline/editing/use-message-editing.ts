import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { useEditStart } from "../../../common/controls/messages/use-edit-start.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { EditingState, EditState, EditStore } from "../../../common/core/timeline/edit-store.ts";
import { useStorePart } from "../../../common/core/use-store.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { sameTimeline, type TimelineKey } from "../../../shared/timeline-key.ts";
import type { ListScrolling } from "../list/list-scrolling.ts";
import { editBoxIn, itemAt } from "../list/row-geometry.ts";
import { editSaveKind } from "./edit-save-kind.ts";

interface MessageEditingOptions {
  readonly edits: EditStore;
  readonly timelineKey: TimelineKey;
  readonly rows: readonly MessageItem[];
  readonly list: RefObject<HTMLElement | null>;
  readonly scrolling: ListScrolling;
  /** Asks whether to delete the message, deletes it then, and gives the answer. */
  readonly confirmDelete: (item: MessageItem) => Promise<boolean>;
  readonly toComposer: (written?: string) => void;
}

interface MessageEditing {
  /** The edit that is open in this timeline. */
  readonly open: EditingState | undefined;
  readonly actions: EditActions;
}

/** These stay the same while the list lives. */
interface EditActions {
  readonly start: (item: MessageItem) => void;
  readonly save: (item: MessageItem, markdown: string) => void;
  readonly cancel: () => void;
  readonly keep: EditStore["keep"];
}

/** The edit under way in this timeline; one in another timeline of the page is none here. */
const editIn = (state: EditState, key: TimelineKey) =>
  state.kind !== "None" && sameTimeline(state, key) ? state : undefined;

/**
 * The page's one edit, as far as it belongs to this list. Its box comes into view whenever it opens; a list that stood
 * at its end before goes back there afterwards.
 */
export function useMessageEditing(options: MessageEditingOptions): MessageEditing {
  const { edits, timelineKey, rows, list, scrolling, toComposer } = options;
  const { start } = useEditStart(edits);
  const toast = useToast();
  const edit = useStorePart(edits, (state) => editIn(state, timelineKey));
  const place = useRef<{ readonly wasAtEnd: boolean; shown: number }>(undefined);

  useLayoutEffect(() => {
    if (!edit) {
      place.current = undefined;
      return;
    }
    place.current ??= { wasAtEnd: scrolling.followsEnd(), shown: 0 };
    if (edit.kind !== "Editing" || edit.opened === place.current.shown || !list.current) return;
    const index = rows.findIndex(({ itemId }) => itemId === edit.itemId);
    const box = index < 0 ? undefined : editBoxIn(itemAt(list.current, index));
    if (!box) return;
    place.current.shown = edit.opened;
    if (edit.takesFocus) scrolling.showEditBox(box);
  });

  /** The edit whose message somebody has deleted. One that has only left the list comes back as the reader scrolls. */
  const deleted = useRef<EditingState>(undefined);
  useEffect(() => {
    if (edit?.kind !== "Editing") return;
    if (!rows.some(({ itemId, kind }) => itemId === edit.itemId && kind !== "Message")) return;
    deleted.current = edit;
    edits.end();
  }, [edits, edit, rows]);

  useEffect(() => () => edits.endIn(timelineKey), [edits, timelineKey]);

  const leave = (): void => {
    toComposer();
    if (place.current?.wasAtEnd) scrolling.toEnd();
  };
  const cancel = useLatest(() => {
    edits.end();
    leave();
  });
  const save = useLatest(async (item: MessageItem, markdown: string) => {
    const open = edits.snapshot();
    if (open.kind !== "Editing") return;
    switch (editSaveKind(item, open.original, markdown)) {
      case "Close":
        cancel();
        break;
      case "AskDelete":
        // The composer takes the focus only once the question has gone from over it.
        if (await options.confirmDelete(item)) setTimeout(cancel);
        break;
      case "Save": {
        const saving = edits.save(markdown);
        leave();
        if (await saving) return;
        const now = edits.snapshot();
        // A box that has come back says so itself, but not to a reader who is elsewhere or edits something else by now.
        const isSeen = now.kind === "Editing" && now.saveFailed && now.takesFocus;
        if (!isSeen) toast({ kind: "Failure", text: "The edit could not be saved." });
      }
    }
  });
  const keep = useLatest((opened: number, markdown: string) => {
    if (deleted.current?.opened !== opened) edits.keep(opened, markdown);
    // What is typed next goes to the message box: alone it would be the rest of a sentence.
    else if (editSaveKind({}, deleted.current.original, markdown) === "Save") toComposer(markdown);
  });
  const startItem = useLatest(({ itemId }: MessageItem) => void start(timelineKey, itemId));

  const actions = useMemo(
    () => ({
      start: startItem,
      save: (item: MessageItem, markdown: string) => void save(item, markdown),
      cancel,
      keep,
    }),
    [startItem, save, cancel, keep],
  );
  return { open: edit?.kind === "Editing" ? edit : undefined, actions };
}
