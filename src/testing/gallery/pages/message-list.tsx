/*
 * Runs the real message list on made-up rows, to measure how much work it does. The core speaks to
 * a scripted host over a message channel, except for the timeline, whose rows are made here and
 * handed straight to its follower. Getters on the rows and a wrapped measuring method count
 * drawing and layout reads, and `window.list` gives out the counts, appends rows and asks for
 * jumps. The wiring happens at load, in order, before Page is drawn.
 */
import { useRef } from "react";
import { DialogLayer } from "../../../common/controls/dialogs/dialog-layer.tsx";
import { partsOf } from "../../../common/controls/messages/message-parts.ts";
import { AvatarsContext } from "../../../common/controls/people/avatar-content.ts";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import type { Core, TimelineFollower } from "../../../common/core/core.ts";
import { PageStores } from "../../../common/core/page-stores.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { openPortCore } from "../../../composition/core-port/port-core.ts";
import { MessageList, type MessageListHandle } from "../../../features/timeline/list/message-list.tsx";
import { usePlayback } from "../../../features/timeline/players/playback-store.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { textRun } from "../../messages.ts";
import { message, person, reaction, room, row } from "../../records.ts";
import { livelyAccount } from "../../stories.ts";
import styles from "./message-list.module.css";

/**
 * A room's message list with as many rows as the address asks for (`&rows=5000`), each with a picture where it says
 * `&pictures`, and with mosaics where it says `&mosaics`. `window.list` counts what the list does, and lets rows arrive. `&plain` shows the same text as the engine
 * alone lists it, to compare with.
 */
const asked = new URLSearchParams(window.location.search);

const people = ["Ada", "Grace", "Linus"].map((name) => person(name));
/**
 * The same key opens the timeline, is passed to the list and goes into each jump, so all three
 * speak of one room.
 */
const key = { roomId: room("general").roomId };

/**
 * A set of ids, so a row drawn several times between two readings counts once.
 */
const drawn = new Set<string>();

/** A row that tells when it is drawn: nothing but its drawing reads whether it is highlighted. */
function watched(item: MessageItem): MessageItem {
  // The getter is put on a copy, so the item passed in stays as it was. Spreading a watched row
  // would run the getter and leave a plain value in the new object, which then counts nothing.
  return Object.defineProperty({ ...item }, "isHighlighted", {
    enumerable: true,
    get: () => {
      drawn.add(item.itemId);
      return false;
    },
  });
}

/** Messages as a lively room has them: short and long, with replies, reactions, files and threads among them. */
function mixedMessage(index: number): MessageItem {
  // Three messages in a row have the same sender: 0 to 2 the first person, 3 to 5 the second, 6 to
  // 8 the third, and 9 the first again. This fits `continuesGroup` below, which is false just
  // where the sender changes.
  const sender = people[Math.floor(index / 3) % 3] as (typeof people)[number];
  const text = `Message ${index}. ${"The quick brown fox jumps over the lazy dog. ".repeat(index % 7 === 0 ? 6 : 1)}`;
  // Spreading `false` adds nothing, so a row that misses a condition lacks the property
  // altogether. Index 0 meets every condition, while 22 has reactions only. With `&pictures` each
  // row has an image, and the files on every 17th fall away.
  return message(sender, text, {
    continuesGroup: index % 3 !== 0,
    ...(index % 11 === 0 && { reactions: [reaction("👍", people), reaction("🎉", people.slice(1))] }),
    ...(index % 13 === 0 && {
      reply: { kind: "Ready", senderName: "Ada", senderInitials: "A", firstLine: [textRun("Earlier words")] },
    }),
    ...(asked.has("pictures")
      ? { media: { kind: "Image", filename: `${index}.png`, width: 800, height: 600 } }
      : index % 17 === 0 && { media: { kind: "File", filename: `report-${index}.pdf`, size: 12_345 } }),
    ...(index % 19 === 0 && { thread: { replyCount: 3, hasUnread: true } }),
  });
}

/**
 * All of these have the same sender. The first of a mosaic is made with false and those that join
 * it with true. They are not watched, so they do not appear in the count of drawn rows.
 */
const picture = (joinsMosaic: boolean): MessageItem =>
  message(people[0] as (typeof people)[number], "", {
    joinsMosaic,
    continuesGroup: joinsMosaic,
    media: { kind: "Image", filename: "roof.jpg", size: 1 },
  });

/**
 * Goes on over the whole life of the page: after 30 first rows, the next one appended is "Message
 * 30".
 */
let count = 0;
const next = (): MessageItem => watched(mixedMessage(count++));

/**
 * The mosaic goes into the middle as three rows, one that starts it and two that join. For an odd
 * number of rows splice cuts off the fraction, so 31 rows put it at 15. The start of the timeline
 * is added last, so that it does not shift that middle.
 */
const firstRows = (): MessageItem[] => {
  const rows = Array.from({ length: Number(asked.get("rows") ?? 30) }, next);
  if (asked.has("mosaics")) rows.splice(rows.length / 2, 0, picture(false), picture(true), picture(true));
  return [row("TimelineStart"), ...rows];
};

/** A picture as detailed as a photograph. */
async function picture800x600(): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(800, 600);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("nothing can be drawn");
  const pixels = context.createImageData(800, 600);
  // The data has four bytes to a pixel, and every fourth is the opacity, set to 255. The others
  // follow a slope with a wave on it, wrapped at 256: at 9700 it is 100 less about 8, stored as
  // 92.
  pixels.data.forEach((_, at) => {
    pixels.data[at] = at % 4 === 3 ? 255 : (at / 97 + Math.sin(at / 3001) * 90) % 256;
  });
  context.putImageData(pixels, 0, 0);
  return new Uint8Array(await (await canvas.convertToBlob({ type: "image/webp" })).arrayBuffer());
}

/**
 * Undefined until the core is asked to follow a timeline. Rows sent through `list` before that are
 * dropped.
 */
let follower: TimelineFollower | undefined;
const { port1, port2 } = new MessageChannel();
const host = livelyAccount();
// The await holds up the whole module, so with `&pictures` nothing further down, Page included,
// exists before the picture is ready. The answer is thus in place before the host is connected.
if (asked.has("pictures")) host.answers("timelinePicture", await picture800x600());
port1.onmessage = ({ data }) => host.receive(data);
host.connect((sent) => port1.postMessage(sent));
/**
 * The spread must come first, so that the method below takes the place of the port's own.
 */
const core: Core = {
  ...openPortCore(port2),
  followTimeline: (_, followed) => {
    follower = followed;
    // Put off to a microtask so that followTimeline has returned, and its caller has the stop
    // function, before any rows arrive. Each follow makes a new set of rows, with numbers that
    // continue from the last.
    queueMicrotask(() => followed.rows([{ kind: "Reset", values: firstRows() }]));
    return () => {};
  },
};
const stores = new PageStores(core);
// Opened at load and not from a component, so drawing Page again does not open it again.
stores.timeline.open(key);

let measured = 0;
const measure = Element.prototype.getBoundingClientRect;
// Put on the prototype, so it counts measurements of every element, whoever asks. It must be a
// `function`, because an arrow would not get the measured element as `this`.
Element.prototype.getBoundingClientRect = function (this: Element) {
  measured += 1;
  return measure.call(this);
};

const list = {
  /** How many rows were drawn, and elements measured, since the last call. */
  work() {
    // Copied out before both counters are cleared, as the caller would otherwise get zeros. Call
    // it once to clear what came before, then act, then call it again.
    const work = { drawn: drawn.size, measured };
    drawn.clear();
    measured = 0;
    return work;
  },
  append: () => follower?.rows([{ kind: "PushBack", value: next() }]),
  show: (value: MessageItem) => follower?.rows([{ kind: "PushBack", value }]),
  // Does nothing until List is drawn and puts its own function here.
  focusNewest: () => {},
  /** Jumps to the last message with a file of that name. */
  jump(filename: string) {
    const open = stores.timeline.snapshot();
    // Searches from the end, so the newest of several equal names wins. It gives false while no
    // timeline is open and undefined when no row fits, and in both cases no jump is asked for.
    const eventId = open.kind === "Open" && open.rows.findLast(({ media }) => media?.filename === filename)?.eventId;
    if (eventId) stores.jumps.ask({ ...key, eventId });
  },
};
declare global {
  interface Window {
    list: typeof list;
  }
}
window.list = list;

/**
 * Settles at once with fixed outcomes and touches nothing outside the page: saving reports
 * "Saved", opening a theme reports "Cancelled". Like the constants below, it stands outside List
 * so that its identity does not change from draw to draw, which could add work to the counts.
 */
const SYSTEM = {
  copyText: async () => {},
  openInBrowser: async () => true,
  saveFile: async () => ({ outcome: "Saved" as const }),
  saveThemeFile: async () => ({ outcome: "Saved" as const }),
  openThemeFile: async () => ({ outcome: "Cancelled" as const }),
  setFullScreen: () => {},
};
const PARTS = partsOf({
  linkMedia: true,
  uploadedMedia: asked.has("mosaics") || asked.has("pictures"),
  embeds: true,
  reactions: true,
  readReceipts: true,
  gifsWhenFocused: true,
});
const SENDERS = { openCard: () => {}, openMenu: () => {} };
const LOOK = { parts: PARTS, display: "Default", revealsSpoilers: false } as const;
const OFFERING = { timeline: "Room", pinned: undefined, canPin: true } as const;
const EXITS = {
  toComposer: () => {},
  openThread: () => {},
  openRoom: () => {},
  openNewRoom: async () => {},
  verifyDevice: () => {},
  followLink: async () => false,
};
/**
 * Time stands still at 0, so nothing that the list works out from this clock changes between
 * draws.
 */
const clock = () => 0;

function List() {
  const open = useStore(stores.timeline);
  const playback = usePlayback(core, stores.timeline);
  const handle = useRef<MessageListHandle>(null);
  // Set again on each draw, but it reads the ref only when called, so it reaches the list that is
  // mounted then, or does nothing.
  list.focusNewest = () => handle.current?.focusNewest();
  const { kind } = useStore(core.account);
  // Stands after all the hooks, which must run in the same order on every draw. Nothing is shown
  // until the timeline is open and the account is signed in.
  if (open.kind !== "Open" || kind !== "SignedIn") return null;
  return (
    <MessageList
      ref={handle}
      core={core}
      timelineKey={key}
      open={open}
      isOpening={false}
      room={undefined}
      spaceId={undefined}
      stores={stores}
      clock={clock}
      active
      playback={playback}
      system={SYSTEM}
      senders={SENDERS}
      look={LOOK}
      offering={OFFERING}
      exits={EXITS}
    />
  );
}

/**
 * Draws every row from the same store with no more than its id and body. It does not read
 * `isHighlighted`, so its own drawing adds nothing to the count of drawn rows.
 */
function PlainList() {
  const open = useStore(stores.timeline);
  if (open.kind !== "Open") return null;
  return (
    <div data-plain="" className={styles.plain}>
      <ol>
        {open.rows.map(({ itemId, body }) => (
          <li key={itemId}>{body}</li>
        ))}
      </ol>
    </div>
  );
}

/**
 * The plain list needs none of the hosts around the real one, so it returns before them.
 */
export function Page() {
  if (asked.has("plain")) return <PlainList />;
  return (
    <ToastHost>
      <AvatarsContext value={stores.avatars}>
        <DialogLayer>
          <div className={styles.frame}>
            <List />
          </div>
        </DialogLayer>
      </AvatarsContext>
    </ToastHost>
  );
}
