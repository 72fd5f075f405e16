import type { CustomStatus, OwnStatus, PanelLine, StatusChoice } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { type Content, number, text } from "../matrix-event.ts";
import { statusOfField } from "./custom-status.ts";
import type { ServerFeatures } from "./server-features.ts";

/** The reader's status on all their devices. */
export const STATUS_DATA = "io.talvero.status";

export const CHOICES: readonly StatusChoice[] = ["Online", "Idle", "DoNotDisturb", "Invisible"];

/** A picked status as the account's data has it. */
interface Chosen {
  readonly choice: StatusChoice;
  readonly chosen_at: number;
}

/** A custom status as the account's data has it; without one there has been none since then. */
interface Custom {
  readonly status?: CustomStatus;
  readonly clears_at?: number;
  readonly set_at?: number;
}

/** What the reader said of their status and the homeserver doesn't have yet. */
export interface StatusWord {
  readonly chosen?: Chosen | undefined;
  readonly custom?: Custom | undefined;
  /** What comes back where the homeserver refuses the custom status. */
  readonly before?: Custom | undefined;
}

/** The account's data with the reader's word in it, but for what another device has said since. */
export function withWord(data: Content, { chosen, custom }: StatusWord): Content {
  const { choice, chosen_at, status, clears_at, set_at, ...others } = data;
  return present({
    ...others,
    ...(chosen && !isLater(chosen_at, chosen.chosen_at) ? chosen : { choice, chosen_at }),
    ...(custom && !isLater(set_at, custom.set_at) ? custom : { status, clears_at, set_at }),
  });
}

const isLater = (theirs: unknown, ours = 0): boolean => (number(theirs) ?? 0) > ours;

/** When something is said now; later than what was said before, also where another device's clock is ahead. */
export const stampAfter = (before: unknown): number => Math.max(Date.now(), (number(before) ?? 0) + 1);

export const customIn = ({ status, clears_at, set_at }: Content): Custom =>
  present({ status: statusOfField(status), clears_at: number(clears_at), set_at: number(set_at) });

export function choiceIn(data: Content): StatusChoice {
  return CHOICES.find((choice) => choice === text(data.choice)) ?? "Online";
}

/** The custom status in force. */
export function statusIn({ status, clears_at }: Content, now: number): CustomStatus | undefined {
  return (number(clears_at) ?? Number.POSITIVE_INFINITY) <= now ? undefined : statusOfField(status);
}

/** The status that others see, as far as the homeserver tells them. */
export function effectiveIn(data: Content, isIdle: boolean): StatusChoice {
  const choice = choiceIn(data);
  return choice === "Online" && isIdle ? "Idle" : choice;
}

/** The status as its reader sees it. */
export function ownStatusOf(
  data: Content,
  isIdle: boolean,
  { presence, profileFields }: Pick<ServerFeatures, "presence" | "profileFields">,
): OwnStatus {
  const choice = choiceIn(data);
  const effective = effectiveIn(data, isIdle);
  const customStatus = statusIn(data, Date.now());
  const isShown = presence || choice === "DoNotDisturb";
  const panelLine: PanelLine = customStatus
    ? { kind: "Custom", custom: customStatus }
    : isShown
      ? { kind: "Status", status: effective }
      : { kind: "UserId" };
  return present({
    supported: presence,
    choice,
    effective,
    panelDot: isShown ? effective : undefined,
    panelLine,
    canSetCustomStatus: presence || profileFields,
    customStatus,
    clearsAtMs: customStatus && number(data.clears_at),
  });
}
