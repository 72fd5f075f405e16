import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { holdsForThisRun } from "../../../shared/core-error.ts";
import type { EmojiEntry, EmojiSection, SkinTone } from "../../../shared/core-port/emoji.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import { useStore } from "../../core/use-store.ts";
import { HeldKeys } from "../focus/held-keys.ts";
import { useToast } from "../toasts/use-toast.ts";
import { useNewest } from "../use-newest.ts";
import { EMPTY_GRID, type EmojiGrid, resultsGrid, sectionsGrid } from "./emoji-grid.ts";

const logger = new Logger("common/controls/emoji/use-emoji-picker");

/** What the picker asks of the core, which keeps the emoji, their search and the reader's skin tone. */
export type EmojiRequests = Pick<Core, "emojiSections" | "searchEmoji" | "setting" | "setSetting">;

type PickEmoji = (emoji: string) => void;

interface EmojiPickerState {
  readonly tone: SkinTone | undefined;
  readonly sections: readonly EmojiSection[] | undefined;
  readonly search: string;
  readonly isSearching: boolean;
  /** The search has been answered and found nothing. */
  readonly noMatch: boolean;
  readonly grid: EmojiGrid;
  /** The place of the selected emoji in the grid. */
  readonly selected: number;
  readonly selectedEmoji: EmojiEntry | undefined;
  readonly select: (index: number) => void;
  /**
   * Picks the selected emoji. Whoever types quickly does so before the answer to their last letter is there: what they
   * typed is picked then, not what an earlier letter found.
   */
  readonly choose: (pick: PickEmoji) => void;
  readonly changeSearch: (text: string) => void;
  readonly chooseTone: (tone: SkinTone) => void;
}

/** What the core has found for a text. */
interface FoundEmoji {
  readonly text: string;
  readonly emoji: readonly EmojiEntry[];
}

/** The state of an open emoji picker. It starts afresh with every opening. */
export function useEmojiPicker(core: EmojiRequests): EmojiPickerState {
  const toast = useToast();
  const tone = useStore(core.setting("emojiSkinTone"));
  const [sections, setSections] = useState<readonly EmojiSection[]>();
  const [search, setSearch] = useState("");
  /** None before the first answer. Those to the text before stay until the next one. */
  const [results, setResults] = useState<FoundEmoji>();
  const [selected, setSelected] = useState(0);
  const hasMoved = useRef(false);
  /** A pick that came before its answer. */
  const waiting = useRef<PickEmoji>(undefined);
  /** What is typed after such a pick is meant for where the emoji goes. */
  const [keys] = useState(() => new HeldKeys());
  const asked = useRef("");
  const readings = useNewest();
  const searches = useNewest();
  const choices = useNewest();

  const read = async (): Promise<void> => {
    const isNewest = readings.next();
    const sections = await core.emojiSections();
    if (isNewest()) setSections(sections);
  };

  const runSearch = (text: string): void => {
    const isNewest = searches.next();
    core.searchEmoji(text).then(
      (found) => {
        if (!isNewest()) return;
        setResults({ text, emoji: found });
        setSelected(0);
        const [first] = found;
        // The keys follow once the picker has gone.
        if (first && waiting.current) waiting.current(first.emoji);
        else void keys.release();
        waiting.current = undefined;
      },
      (error: unknown) => {
        logger.warn("the emoji search could not be run", { error });
        if (!isNewest()) return;
        void keys.release();
        toast({ kind: "Failure", text: "The emoji could not be searched." });
      },
    );
  };

  const opened = useEffectEvent(() => {
    const isOpen = choices.next();
    read().catch((error: unknown) => {
      logger.warn("the emoji picker's emoji could not be read", { error });
      if (isOpen()) toast({ kind: "Failure", text: "The emoji could not be loaded." });
    });
  });
  useEffect(() => {
    opened();
    return () => {
      readings.end();
      searches.end();
      choices.end();
      // React's own work ends first: it would undo the text.
      queueMicrotask(() => void keys.release());
    };
  }, [readings, searches, choices, keys]);

  const changeSearch = (text: string): void => {
    setSearch(text);
    setSelected(0);
    hasMoved.current = false;
    waiting.current = undefined;
    asked.current = text.trim() ? text : "";
    if (asked.current) {
      runSearch(text);
    } else {
      searches.end();
      setResults(undefined);
    }
  };

  const chooseTone = (tone: SkinTone): void => {
    const isNewest = choices.next();
    const change = async (): Promise<void> => {
      try {
        await core.setSetting("emojiSkinTone", tone);
      } finally {
        // Also after a failure: a tone that can't be kept for the next start holds for now.
        if (isNewest())
          await read().catch((error: unknown) =>
            logger.warn("the emoji could not be read in the tone", { error, tone }),
          );
        if (isNewest() && asked.current) runSearch(asked.current);
      }
    };
    change().catch((error: unknown) => {
      logger.warn("the skin tone could not be changed", { error, tone });
      const outcome = holdsForThisRun(error) ? "saved for the next start" : "changed";
      if (isNewest()) toast({ kind: "Failure", text: `The skin tone could not be ${outcome}.` });
    });
  };

  // It stays the same: rows hold it that are drawn only when they change.
  const select = useCallback((index: number) => {
    hasMoved.current = true;
    waiting.current = undefined;
    setSelected(index);
  }, []);

  const isSearching = search.trim() !== "";
  const isAnswered = !isSearching || results?.text === search;
  const grid = useMemo(() => {
    if (isSearching) return resultsGrid(results?.emoji ?? []);
    return sections ? sectionsGrid(sections) : EMPTY_GRID;
  }, [isSearching, results, sections]);

  const selectedEmoji = grid.emoji[selected];
  return {
    tone,
    sections,
    search,
    isSearching,
    noMatch: isSearching && isAnswered && results?.emoji.length === 0,
    grid,
    selected,
    selectedEmoji,
    select,
    choose: (pick) => {
      if (!isAnswered && !hasMoved.current) {
        waiting.current = pick;
        keys.holdForAnswer();
      } else if (selectedEmoji) pick(selectedEmoji.emoji);
    },
    changeSearch,
    chooseTone,
  };
}
