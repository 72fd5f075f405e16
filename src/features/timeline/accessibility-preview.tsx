/*
 * Renders two sample messages through the timeline's own MessageRow, so they follow the reader's
 * display setting as real ones do. previewRows builds the items from the reader's profile, a fixed
 * time and ids held by the core, and inertHost supplies the host that the rows need. The list is
 * inert as well, so it takes neither clicks nor focus. Until there is a profile, nothing is drawn.
 */
import { useMemo, useState } from "react";
import { PLAIN_RUN } from "../../common/controls/messages/message-item.ts";
import { partsOf } from "../../common/controls/messages/message-parts.ts";
import { NO_REVEALS } from "../../common/controls/messages/spoiler-reveals.ts";
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { ItemId } from "../../shared/core-port/identifiers.ts";
import type { MessageItem, Reaction, TextRun } from "../../shared/core-port/messages.ts";
import type { OwnProfile } from "../../shared/core-port/people.ts";
import styles from "./accessibility-preview.module.css";
import { inertHost } from "./row/inert-host.ts";
import { MessageRow } from "./row/message-row.tsx";
import { useMessageDisplay } from "./timeline-reads.ts";

const PREVIEW_FIRST_TEXT = "what happened to all the beans";
const PREVIEW_LINK_LEAD = "here's a link ";
/**
 * Used as both the visible text and the target of the link.
 */
const PREVIEW_LINK_TARGET = "https://matrix.org";
const PREVIEW_OWN_REACTION = "🫘";
const PREVIEW_OTHER_REACTION = "👀";

/** The preview shows all of it, whatever the reader has messages show otherwise. */
const PREVIEW_PARTS = partsOf({
  linkMedia: true,
  uploadedMedia: true,
  embeds: false,
  reactions: true,
  // Nobody reads them, and the words have little room.
  readReceipts: false,
  gifsWhenFocused: true,
});

interface AccessibilityPreviewProps {
  readonly core: Core;
  readonly clock: () => number;
}

/** Two made-up messages of the reader's own, on which the accessibility settings show as they do in a room. */
export function AccessibilityPreview({ core, clock }: AccessibilityPreviewProps) {
  const profile = useStore(core.ownProfile);
  const display = useMessageDisplay(core);
  // The clock itself is passed, so React calls it for the initial state and the messages keep that
  // time. The today value below is read anew at each render.
  const [sentMs] = useState(clock);
  // Memoised so that the rows keep getting the same host until the core or the display changes.
  const host = useMemo(() => inertHost({ core, parts: PREVIEW_PARTS, display }), [core, display]);
  // Without a profile this yields the empty value itself, which the check before the list relies
  // on.
  const rows = useMemo(
    () => profile && previewRows(profile, sentMs, core.accessibilityPreviewIds),
    [profile, sentMs, core.accessibilityPreviewIds],
  );
  return (
    rows && (
      <ol inert aria-label="Preview messages" data-display={display} className={styles.list}>
        {rows.map((item) => (
          <MessageRow
            key={item.itemId}
            item={item}
            host={host}
            today={clock()}
            reveals={NO_REVEALS}
            mosaic={undefined}
            isFirstNew={false}
            edit={undefined}
          />
        ))}
      </ol>
    )
  );
}

/**
 * The link key is left out when there is none, so an undefined never overwrites what PLAIN_RUN
 * holds.
 */
const run = (text: string, link?: string): TextRun => ({ ...PLAIN_RUN, text, ...(link !== undefined && { link }) });

function previewRows(
  profile: OwnProfile,
  sentMs: number,
  ids: Core["accessibilityPreviewIds"],
): readonly MessageItem[] {
  const message = (itemId: ItemId, runs: readonly TextRun[], reactions: readonly Reaction[]): MessageItem => ({
    itemId,
    kind: "Message",
    senderName: profile.displayName,
    senderInitials: profile.initials,
    senderAvatarIndex: profile.avatarIndex,
    ...(profile.avatarUrl !== undefined && { senderAvatarUrl: profile.avatarUrl }),
    body: runs.map(({ text }) => text).join(""),
    rich: [{ kind: "Paragraph", runs, depth: 0, quoteDepth: 0 }],
    timestampMs: sentMs,
    isOwn: true,
    isLocalEcho: false,
    isEdited: false,
    isEmote: false,
    isHighlighted: false,
    pollEndLines: [],
    readBy: [],
    reactions,
    continuesGroup: false,
    joinsMosaic: false,
    contentRevision: 0,
    sendState: "Sent",
    canReply: false,
    canEdit: false,
    canDelete: false,
  });
  // The two reactions show both states: one counted 3 that includes the reader, and one counted 1
  // from somebody else. Their senders stay empty, so the counts can't be derived from them.
  return [
    message(
      ids.beans,
      [run(PREVIEW_FIRST_TEXT)],
      [
        { key: PREVIEW_OWN_REACTION, count: 3, reactedByMe: true, senders: [] },
        { key: PREVIEW_OTHER_REACTION, count: 1, reactedByMe: false, senders: [] },
      ],
    ),
    message(ids.link, [run(PREVIEW_LINK_LEAD), run(PREVIEW_LINK_TARGET, PREVIEW_LINK_TARGET)], []),
  ];
}
