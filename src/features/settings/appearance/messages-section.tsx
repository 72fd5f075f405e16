/*
 * Lays out the rows about what a timeline shows. The link media row stands right below the lead
 * text for media, and the rows after it share one styled container, so the place of a new row
 * decides which group it joins. The flag rows hold on or off, while the spoiler setting has three
 * values and therefore a row of its own.
 */
import type { Core } from "../../../common/core/core.ts";
import { MESSAGES_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { FlagRow } from "../rows/flag-row.tsx";
import { SettingLead } from "../rows/setting-text.tsx";
import styles from "./messages-section.module.css";
import { SpoilerRow } from "./spoiler-row.tsx";

const { subsections, rows } = APPEARANCE_SECTION_WORDS;

/** What the rows of a timeline show. */
export function MessagesSection({ core }: { readonly core: Core }) {
  // The flag rows are handed their failure words here. The spoiler row imports the same words
  // itself, so it needs nothing but the core.
  return (
    <>
      <SubsectionHeading subsection={subsections.messages} />
      <SettingLead row={rows.media} />
      <FlagRow core={core} flag="LinkMedia" row={rows.linkMedia} words={MESSAGES_WORDS} />
      <div className={styles.others}>
        <FlagRow core={core} flag="UploadedMedia" row={rows.uploadedMedia} words={MESSAGES_WORDS} />
        <FlagRow core={core} flag="Embeds" row={rows.embeds} words={MESSAGES_WORDS} />
        <FlagRow core={core} flag="Reactions" row={rows.reactions} words={MESSAGES_WORDS} />
        <SpoilerRow core={core} />
        <FlagRow core={core} flag="ThreadSplitView" row={rows.threadSplitView} words={MESSAGES_WORDS} />
        <FlagRow
          core={core}
          flag="ReadReceipts"
          row={rows.readReceipts}
          sentence="Small pictures under a message show who has read up to it. Others still see how far you have read."
          words={MESSAGES_WORDS}
        />
      </div>
    </>
  );
}
