/*
 * Draws the channel header once for each sample in ROOMS, among them one without a room. Page
 * keeps the text of the latest request, while each Header has its own toggles and search text, so
 * using one leaves the others as they are. The core answers questions about capabilities and mode
 * with fixed values and fails when a mode is set.
 */
import { useState } from "react";
import { CardToggle } from "../../../common/controls/cards/card-toggle.tsx";
import { FloatingCard } from "../../../common/controls/cards/floating-card.tsx";
import { SearchField } from "../../../common/controls/fields/search-field.tsx";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { columnToggleOf } from "../../../features/shell/column/column-state.ts";
import { ChannelHeader } from "../../../features/shell/header/header-bar.tsx";
import { conversation, person, room } from "../../records.ts";
import styles from "./room-header.module.css";

/**
 * The arrow keeps map's index from reaching `person` as a second argument.
 */
const people = ["Jonas Weber", "Léa Fontaine"].map((name) => person(name));
/**
 * The key `unknown` is listed by Object.entries although its value is undefined, so that header
 * gets its section too.
 */
const ROOMS: Readonly<Record<string, RoomSummary | undefined>> = {
  channel: room("seedlings", { topic: "What grows, what doesn't, and what ate it. Photos are welcome at any hour." }),
  quiet: room("a-channel-without-a-topic-and-with-quite-a-long-name", { isMuted: true }),
  conversation: conversation(person("Jonas Weber")),
  group: room("Weekend hike", { isDm: true, isGroupDm: true, faces: people }),
  unknown: undefined,
};

/**
 * Only these methods exist, hence the cast by way of unknown: a call of any other is a TypeError.
 * As setRoomMode is async, its error reaches the caller as a rejected promise, not as a throw at
 * the call.
 */
const core = {
  roomCapabilities: async () => ({ canInvite: true, canRename: false, canChangePicture: true }),
  roomMode: async () => "Muted",
  setRoomMode: async () => {
    throw new Error("the gallery keeps no mode");
  },
} as unknown as Core;

/** The open room's header with everything that it may hold, for each kind of room, as wide as the window. */
export function Page() {
  const [asked, setAsked] = useState("");
  // Every property reads as a function, so no request has to be listed here. Reading one changes
  // nothing; calling it writes its name and first argument: a request named `open` called with "a"
  // would show "open a".
  const requests = new Proxy({} as RoomRequests, {
    get: (_, name) => (value: unknown) => setAsked(`${String(name)} ${String(value)}`),
  });
  return (
    <ToastHost>
      {Object.entries(ROOMS).map(([name, shown]) => (
        <section key={name} aria-label={name} className={styles.header}>
          <Header {...{ shown, requests }} />
        </section>
      ))}
      <output>{asked}</output>
    </ToastHost>
  );
}

function Header({ shown, requests }: { readonly shown: RoomSummary | undefined; readonly requests: RoomRequests }) {
  // The column toggle begins on and the files toggle off, so both states can be seen without a
  // click.
  const [on, setOn] = useState(true);
  const [files, setFiles] = useState(false);
  const [text, setText] = useState("");
  // Gives a function that draws the toggle, whereas the search slot takes a finished element. The
  // toggle hands its card `under`, `opener` and `close`, by which the card finds its place and is
  // closed again.
  const card = (words: string, glyph: "Spool" | "PushPin") => () => (
    <CardToggle
      glyph={glyph}
      words={words}
      popup="dialog"
      card={({ under, opener, close }) => (
        <FloatingCard
          role="dialog"
          label={words}
          anchor={{ kind: "UnderLineRightEdge", target: under }}
          opener={opener}
          onClose={close}
        >
          <p>{words}</p>
        </FloatingCard>
      )}
    />
  );
  return (
    <ChannelHeader
      core={core}
      room={shown}
      requests={requests}
      toggle={{ kind: columnToggleOf(shown), on, onToggle: () => setOn(!on) }}
      files={{ on: files, onToggle: () => setFiles(!files) }}
      slots={{
        search: <SearchField label="Search" placeholder="Search" value={text} onChange={setText} />,
        threads: card("Threads", "Spool"),
        pins: card("Pinned Messages", "PushPin"),
      }}
    />
  );
}
