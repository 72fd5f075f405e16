import { type RefObject, useEffect, useEffectEvent } from "react";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import type { PageStores } from "../../common/core/page-stores.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { personPill } from "../../shared/markup/document.ts";
import { sameTimeline, type TimelineKey } from "../../shared/timeline-key.ts";

/** Mentions a person whom another part of the page asked the box to mention. It waits for the box's draft. */
export function useRequestedMention(
  mentions: PageStores["mentions"],
  key: TimelineKey,
  isReady: boolean,
  editor: RefObject<RichTextEditorHandle | null>,
): void {
  const waiting = useStore(mentions);
  useEffect(() => {
    if (!isReady || !waiting || !sameTimeline(waiting, key)) return;
    const person = mentions.take(key.roomId);
    if (person) editor.current?.appendPill(personPill(person.userId, person.displayName));
  }, [mentions, waiting, key, isReady, editor]);
}

interface SeedTaking {
  /** Whether the box's draft is in: a seed takes its place, never the reverse. */
  readonly isReady: boolean;
  readonly put: (markdown: string) => void;
  readonly add: (files: readonly File[]) => void;
}

/** Begins a room's box with the text and files that another part of the page asked for. */
export function useRequestedSeed(
  seeds: PageStores["seeds"],
  roomId: RoomId | undefined,
  { isReady, put, add }: SeedTaking,
): void {
  const waiting = useStore(seeds);
  const take = useEffectEvent((room: RoomId) => {
    const seed = seeds.take(room);
    if (!seed) return;
    put(seed.markdown);
    add(seed.files);
  });
  useEffect(() => {
    if (isReady && roomId !== undefined && waiting?.roomId === roomId) take(roomId);
  }, [waiting, roomId, isReady]);
}
