import { type KeyboardEvent, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { focusStop, rovedIndex } from "../../common/controls/focus/roving-focus.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { MemberFace } from "../../shared/core-port/people.ts";

interface MemberFocus {
  /** The place of the one row that Tab reaches; it is drawn wherever the list stands. */
  readonly stop: number;
  readonly focused: (userId: string) => void;
  /** Goes on the list's container. */
  readonly onKeyDown: (event: KeyboardEvent) => void;
}

/** Makes the members one stop of the Tab order, though most of their rows are not drawn. */
export function useMemberFocus(members: readonly MemberFace[]): MemberFocus {
  const [current, setCurrent] = useState<UserId>();
  const places = useMemo(() => new Map(members.map(({ userId }, index) => [userId, index])), [members]);
  const stop = (current !== undefined && places.get(current)) || 0;
  const onKeyDown = (event: KeyboardEvent): void => {
    const { key, target, currentTarget } = event;
    const isOwn = target instanceof Node && currentTarget.contains(target);
    if (!isOwn || event.defaultPrevented || event.nativeEvent.isComposing) return;
    const next = rovedIndex(stop, key, members.length);
    if (next === undefined) return;
    event.preventDefault();
    // Only a row that is drawn can take the focus.
    flushSync(() => setCurrent(members[next]?.userId));
    focusStop(currentTarget);
    document.activeElement?.scrollIntoView({ block: "nearest" });
  };
  return { stop, focused: setCurrent, onKeyDown };
}
