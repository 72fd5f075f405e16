import { bareEmoji } from "../../shared/core-port/emoji.ts";
import type { MessageItem, MessageItemKind, Reaction, Reply, Undecryptable } from "../../shared/core-port/messages.ts";
import { present } from "../../shared/core-port/present.ts";
import { mentionsPerson } from "../attention/push-rules.ts";
import { answeredBy, isMessage, isRedacted, POLL_START, threadRootOf } from "../events/event-kinds.ts";
import { mediaOf } from "../events/media-info.ts";
import {
  type CurrentContent,
  currentContent,
  isBlank,
  isTextMessage,
  quotedLineOf,
  senderOf,
  standInOf,
  textOf,
} from "../events/message-content.ts";
import { type Content, record, text } from "../matrix-event.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { drawableText, LINE_LENGTH, PORTION } from "../text/drawable.ts";
import { mentionsOf } from "../text/message-text.ts";
import type { ItemSources } from "./item-sources.ts";
import { pollCardOf } from "./polls.ts";
import { systemChangeOf } from "./system-change.ts";
import { threadOf } from "./thread-summary.ts";

/** What an item takes from the rows around it; the layout adds it. */
export type Surrounding = "continuesGroup" | "joinsMosaic" | "readBy" | "furtherReaders" | "pollEndLines";

/** A row by itself. */
export type OwnItem = Omit<MessageItem, Surrounding>;

/** How far a message of this device's is on its way out. */
interface Sending {
  readonly sendState: MessageItem["sendState"];
  readonly uploadPercent?: number | undefined;
  /** Its file has still to go up, so nobody has it yet. */
  readonly isUploading?: boolean;
  readonly failure?: MessageItem["sendFailure"] | undefined;
}

/** A message's key can reach the backup so much later than the message its room. */
const BACKED_UP_AFTER_MS = 60_000;

/** A refused message stays the last one: of a long one only the beginning, or it would hide what is said after it. */
const REFUSED_PORTION = 500;

/** Builds the row of an event out of what the store knows of it; none for an event that shows nothing. */
export function itemOf(stored: StoredEvent, sources: ItemSources, sending?: Sending): OwnItem | undefined {
  const { event } = stored;
  if (event.state_key !== undefined) return systemItem(stored, sources);
  if (!isMessage(stored) || sources.isIgnored(event.sender)) return undefined;
  const { context, view, ids } = sources;
  const isOwn = event.sender === view.userId;
  const isSent = sending === undefined || sending.sendState === "Sent";
  const isRefused = sending?.sendState === "Failed";
  const eventId = event.event_id === "" ? undefined : event.event_id;
  const threadRootId = threadRootOf(stored);
  const shared = {
    itemId: ids.of(stored),
    eventId,
    ...senderOf(view, event.sender),
    timestampMs: event.origin_server_ts,
    isOwn,
    isLocalEcho: sending !== undefined,
    sendState: sending?.sendState ?? "Sent",
    sendFailure: sending?.failure,
    uploadPercent: sending?.uploadPercent,
    threadRootId,
    // Also of a message that is deleted or can't be read: its replies stay.
    thread:
      eventId === undefined || threadRootId !== undefined
        ? undefined
        : threadOf(stored, context, view, sources.isIgnored),
    canDelete:
      isRefused || sending?.isUploading || (isSent && eventId !== undefined && (isOwn || view.may("ManageMessages"))),
  };
  if (isGone(stored, sources)) return present({ ...BARE, ...shared, kind: "Redacted" as const, canDelete: false });
  if (stored.locked !== undefined) {
    return present({ ...BARE, ...shared, kind: "UnableToDecrypt" as const, undecryptable: reasonOf(stored, sources) });
  }

  const current = contentNow(stored, sources);
  const { content } = current;
  const isPoll = POLL_START.includes(event.type);
  const media = mediaOf(event.type, content);
  const shown = textOf(event.type, content, view.nameOf, isRefused ? REFUSED_PORTION : PORTION);
  const standIn = standInOf(stored, content, shown);
  const isShown = isPoll || media !== undefined || isTextMessage(content);
  const kind: MessageItemKind = isShown && standIn === undefined ? "Message" : "Other";
  const answered = answeredBy(content);
  return present({
    ...shared,
    kind,
    isHighlighted: !isOwn && isHighlighted(stored, content, sources),
    isEdited: current.isEdited,
    isEmote: content.msgtype === "m.emote",
    isInTheClear: (!stored.encrypted && sending === undefined && view.wasEncrypted(stored)) || undefined,
    body: standIn ?? shown.body,
    rich: kind === "Other" ? [] : shown.blocks,
    isCut: (kind !== "Other" && shown.isCut) || undefined,
    link: shown.link,
    media,
    contentRevision: current.revision,
    poll: isPoll ? pollCardOf(stored, content, sources) : undefined,
    reply: answered === undefined ? undefined : replyOf(answered, sources),
    replyEventId: answered,
    reactions: reactionsOf(eventId, shared.itemId, sources),
    canReply: isSent && eventId !== undefined && kind === "Message" && view.maySend,
    canEdit:
      (isRefused || (isSent && eventId !== undefined)) && isOwn && view.maySend && isEditable(event.type, content),
  });
}

/** Whether a message is deleted for the reader, who may have done so just now. */
const isGone = (stored: StoredEvent, { underWay }: Pick<ItemSources, "underWay">): boolean =>
  isRedacted(stored) || underWay.of(stored.event.event_id, "Deletion").length > 0;

/** The content of a message as the reader sees it, their own edit under way included. */
function contentNow(
  stored: StoredEvent,
  { context, underWay }: Pick<ItemSources, "context" | "underWay">,
): CurrentContent {
  const current = currentContent(stored, context.events);
  const edit = underWay.of(stored.event.event_id, "Edit").at(-1);
  return edit ? { content: edit.content, isEdited: true, revision: current.revision + 1 } : current;
}

export function isEditable(type: string, content: Content): boolean {
  return type === "m.room.message" && (isTextMessage(content) || mediaOf(type, content) !== undefined);
}

const BARE = {
  senderName: "",
  isOwn: false,
  isLocalEcho: false,
  isHighlighted: false,
  isEdited: false,
  isEmote: false,
  body: "",
  rich: [],
  contentRevision: 0,
  sendState: "Sent",
  reactions: [],
  canReply: false,
  canEdit: false,
  canDelete: false,
} as const satisfies Partial<OwnItem>;

/** A row that stands for no event, such as the line between two days. */
export function plainItem(kind: MessageItemKind, itemId: string, timestampMs?: number): OwnItem {
  return present({ ...BARE, kind, itemId, timestampMs });
}

function systemItem(stored: StoredEvent, { view, ids, making }: ItemSources): OwnItem | undefined {
  const { event } = stored;
  const system = isRedacted(stored) ? undefined : systemChangeOf(event, view, making);
  if (!system) return undefined;
  return present({
    ...BARE,
    itemId: ids.of(stored),
    kind: "System" as const,
    eventId: event.event_id,
    ...senderOf(view, event.sender),
    timestampMs: event.origin_server_ts,
    isOwn: event.sender === view.userId,
    system,
  });
}

function isHighlighted({ event }: StoredEvent, content: Content, { context, view, isMention }: ItemSources): boolean {
  return (
    mentionsPerson(content, context.userId) ||
    (mentionsOf(content)?.room === true && view.may("MentionRoom", event.sender)) ||
    isMention(event.event_id)
  );
}

function reasonOf({ event, locked }: StoredEvent, { view, device }: ItemSources): Undecryptable {
  const { origin_server_ts: time } = event;
  // Homeservers tell with an event whether the reader was in the room then. The time of their own member event is that
  // of their last new name.
  const membership = text(event.unsigned?.membership);
  const wasOutside = membership === undefined ? time < view.joinedAt : !["join", "invite"].includes(membership);
  if (wasOutside) return "SentBeforeJoining";
  if (locked === "forged" || locked === "device") return "InsecureDevice";
  if (locked === "identity") return "SenderIdentityReset";
  if (locked === "unverified") return "WithheldForUnverified";
  if (locked === "withheld" || locked === "broken" || locked === "repeated") return "WithheldBySender";
  if (time > device.signedInAt) return "WaitingForKey";
  if (!device.hasBackup()) return "HistoryNeedsVerification";
  return time > device.signedInAt - BACKED_UP_AFTER_MS ? "WaitingForKey" : "HistoryUnavailable";
}

export function replyOf(
  eventId: string,
  sources: Pick<ItemSources, "context" | "view" | "underWay" | "missing" | "isIgnored">,
): Reply {
  const { context, view, missing, isIgnored } = sources;
  const stored = context.events.byId(eventId);
  if (!stored || stored.room !== view.room) return { kind: missing(eventId), firstLine: [] };
  if (isGone(stored, sources) || isIgnored(stored.event.sender)) return { kind: "Unavailable", firstLine: [] };
  const { content } = contentNow(stored, sources);
  return present({
    kind: "Ready" as const,
    ...senderOf(view, stored.event.sender),
    firstLine: quotedLineOf(stored, content, view.nameOf),
    media: mediaOf(stored.event.type, content),
  });
}

/** Other clients react with pictures too, and tell what their users type for them, such as ":party:". */
function pictureNameOf({ event: { content } }: StoredEvent, key: string): string | undefined {
  if (!key.startsWith("mxc://")) return undefined;
  const name = text(content.shortcode) ?? text(content["com.beeper.reaction.shortcode"]);
  return drawableText(name?.trim() ?? "") || "Picture";
}

/** A message shows so many different reactions, those of most people, and the reader's own. */
const MOST_REACTIONS = 20;

/** The reactions in the order in which each was made first. */
function reactionsOf(
  eventId: string | undefined,
  itemId: string,
  { context, view, underWay, isIgnored }: ItemSources,
): readonly Reaction[] {
  const made = new Map<string, Pick<Reaction, "key" | "name"> & { readonly senders: Set<string> }>();
  const sendersOf = (key: string, name?: string): Set<string> => {
    const reaction = made.get(bareEmoji(key)) ?? present({ key, name, senders: new Set<string>() });
    made.set(bareEmoji(key), reaction);
    return reaction.senders;
  };
  for (const reaction of eventId === undefined ? [] : context.events.related(eventId, "m.annotation")) {
    const key = text(record(reaction.event.content["m.relates_to"])?.key);
    if (reaction.event.type !== "m.reaction" || isRedacted(reaction) || !key || key.length > LINE_LENGTH) continue;
    if (isBlank(key)) continue;
    if (!isIgnored(reaction.event.sender)) sendersOf(key, pictureNameOf(reaction, key)).add(reaction.event.sender);
  }
  for (const { key, isAdded } of underWay.of(itemId, "Reaction")) {
    if (isAdded) sendersOf(key).add(view.userId);
    else sendersOf(key).delete(view.userId);
  }
  const all = [...made.values()].filter(({ senders }) => senders.size > 0);
  const usual = new Set(all.toSorted((a, b) => b.senders.size - a.senders.size).slice(0, MOST_REACTIONS));
  const shown = all.filter((reaction) => usual.has(reaction) || reaction.senders.has(view.userId));
  return shown.map(({ senders, ...reaction }) => ({
    ...reaction,
    count: senders.size,
    reactedByMe: senders.has(view.userId),
    senders: [...senders].map((userId) => ({ userId, name: view.face(userId).displayName })),
  }));
}
