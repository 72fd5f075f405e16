import { randomUUID } from "node:crypto";
import { PUSH_RULES } from "../attention/reader-wishes.ts";
import { roomModes } from "../attention/room-modes.ts";
import { IGNORED } from "../events/ignored.ts";
import type { CoreSession } from "../interface.ts";
import { record, texts } from "../matrix-event.ts";
import { notedErrands, openErrands } from "../rooms/errands.ts";
import type { SessionContext } from "../session/session-context.ts";

const WISHES = "wishes";

type Argument = string | number | null | undefined;
/** Gives what a wish is about, as the homeserver told it last. */
type PartOf = (context: SessionContext, ...args: readonly Argument[]) => unknown;

const mode: PartOf = ({ rooms }, roomId) => roomModes(rooms.toldAccountData(0, PUSH_RULES) ?? {}).get(String(roomId));
const isIgnored: PartOf = ({ rooms }, userId) =>
  Object.hasOwn(record(rooms.toldAccountData(0, IGNORED)?.ignored_users) ?? {}, String(userId));
const isPinned: PartOf = ({ rooms }, roomId, eventId) => {
  const pinned = rooms.state(rooms.ensure(String(roomId)), "m.room.pinned_events")?.content.pinned;
  return texts(pinned).includes(String(eventId));
};

const PARTS = {
  ignore: isIgnored,
  unignore: isIgnored,
  pinMessage: isPinned,
  unpinMessage: isPinned,
  setRoomMode: mode,
  muteUntil: mode,
  unmute: mode,
} as const satisfies Partial<Record<keyof CoreSession, PartOf>>;

type Name = keyof typeof PARTS;
type Operations = Pick<CoreSession, Name>;

interface Wish {
  readonly name: Name;
  readonly args: readonly Argument[];
  /** Whoever mutes a room, unmutes and mutes it again has wished three things. */
  readonly id: string;
}

/**
 * What the reader sees done at once, such as that somebody is ignored. Where the homeserver asks to wait, and the app ends
 * meanwhile, the next start goes on with it, unless the same was changed since.
 */
export function goingOn(context: SessionContext, operations: Operations): Operations {
  const partOf = ({ name, args }: Wish): unknown => PARTS[name](context, ...args);
  /** How it stood when the app ended. */
  const before = new Map(notedErrands<Wish>(context.own, WISHES).map(({ ask }) => [ask.id, partOf(ask)]));
  const errands = openErrands(context, WISHES, async (wish: Wish, errand): Promise<void> => {
    // Whoever was told of a failure decides.
    if (errand.isLeft || (errand.isBrokenOff && partOf(wish) !== before.get(wish.id))) return;
    const operation = operations[wish.name] as (...args: readonly Argument[]) => Promise<void>;
    await operation(...wish.args.map((argument) => argument ?? undefined));
  });
  const lasting = (name: Name) => [
    name,
    (...args: readonly Argument[]): Promise<void> => errands.run({ name, args, id: randomUUID() }),
  ];
  return Object.fromEntries((Object.keys(PARTS) as readonly Name[]).map(lasting)) as Operations;
}
