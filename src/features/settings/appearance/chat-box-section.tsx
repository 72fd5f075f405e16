/*
 * Shows the switches for writing messages under one heading, one flag row for each setting. A row
 * is given the core and the name of its flag, so this component keeps no state. All the rows share
 * the same failure words.
 */
import type { Core } from "../../../common/core/core.ts";
import { CHAT_BOX_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { FlagRow } from "../rows/flag-row.tsx";

const { subsections, rows } = APPEARANCE_SECTION_WORDS;

/**
 * Written as an escape, so the source shows which code point is meant whatever font an editor
 * uses.
 */
const SLIGHT_SMILE = "\u{1F642}";

/** What the box does in which messages are written. */
export function ChatBoxSection({ core }: { readonly core: Pick<Core, "settingFlag" | "setSettingFlag"> }) {
  return (
    <>
      <SubsectionHeading subsection={subsections.chatBox} />
      <FlagRow core={core} flag="ChatPreview" row={rows.chatPreview} words={CHAT_BOX_WORDS} />
      <FlagRow
        core={core}
        flag="ConvertEmoticons"
        row={rows.convertEmoticons}
        sentence={`For example, when you type :) Talvero will convert it to ${SLIGHT_SMILE}`}
        words={CHAT_BOX_WORDS}
      />
      <FlagRow core={core} flag="SendButton" row={rows.sendButton} words={CHAT_BOX_WORDS} />
      <FlagRow core={core} flag="Spellcheck" row={rows.spellcheck} words={CHAT_BOX_WORDS} />
    </>
  );
}
