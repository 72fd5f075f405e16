import type { CompletionRow } from "../../../shared/core-port/composing.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import type { Core } from "../../core/core.ts";
import type { CompletionKind } from "./completion-trigger.ts";

/** Answers a query of one list with its rows, best first. */
export type CompletionSource = (kind: CompletionKind, query: string) => Promise<readonly CompletionRow[]>;

type CompletionRequests = Pick<Core, "completions" | "completeOthers" | "completeBanned">;

/** The completion of a timeline's fields. The rooms are those of the space in which the timeline's room is shown. */
export function completionSource(core: CompletionRequests, key: TimelineKey, spaceId?: SpaceId): CompletionSource {
  return (kind, query) => {
    if (kind === "Others") return core.completeOthers(key, query);
    if (kind === "Banned") return core.completeBanned(key, query);
    return core.completions(key, kind, query, spaceId);
  };
}
