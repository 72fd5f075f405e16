/*
 * Shows a room's or space's name, topic and picture for editing, plus its category when it has a
 * placement. The page keeps no draft of its own: values come from the editor, and each change goes
 * back through one of the editor's functions. The rights in the loaded settings decide which text
 * fields are read-only, while the picture row reads the same editor and applies its own right.
 */
import { useId } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import { NameField } from "../../../common/controls/emoji/name-field.tsx";
import type { EmojiRequests } from "../../../common/controls/emoji/use-emoji-picker.ts";
import { Picker } from "../../../common/controls/fields/picker.tsx";
import { MultilineField } from "../../../common/controls/fields/text-field.tsx";
import { TOPIC_LIMIT, topicLeft } from "../settings-draft.ts";
import words from "../settings-words.module.css";
import type { SettingsEditor } from "../use-room-settings.ts";
import styles from "./overview-page.module.css";
import { PictureRow } from "./picture-row.tsx";

interface OverviewPageProps {
  readonly editor: SettingsEditor;
  readonly core: EmojiRequests;
}

/** What a room or space is called, what it is about, how it looks and where it stands. */
export function OverviewPage({ editor, core }: OverviewPageProps) {
  // The parentId may be undefined. The category picker then falls back to the parent in the loaded
  // placement, so it has a chosen option from the start.
  const { loaded, fields, parentId, problem } = editor;
  const { settings, rights, placement, offered } = loaded;
  // Generated ids tie each label to its field without fixed strings that could clash elsewhere in
  // the document.
  const nameId = useId();
  const topicId = useId();
  const kind = settings.isSpace ? "Space" : "Channel";
  // This can fall below zero. At -3 the counter reads -3 and takes the over style; at 0 it still
  // looks normal.
  const left = topicLeft(fields.topic);

  return (
    <>
      <label htmlFor={nameId} className={styles.label}>
        {kind} Name
      </label>
      <NameField id={nameId} value={fields.name} onChange={editor.setName} readOnly={!rights.canRename} core={core} />
      <label htmlFor={topicId} className={styles.label}>
        {kind} Topic
      </label>
      <div className={styles.topic}>
        <MultilineField
          id={topicId}
          value={fields.topic}
          onChange={editor.setTopic}
          maxLength={TOPIC_LIMIT}
          readOnly={!rights.canChangeTopic}
          className={styles.topicField}
        />
        <span aria-hidden="true" className={classNames(styles.left, left < 0 && styles.over)}>
          {left}
        </span>
      </div>
      <p className={styles.label}>Picture</p>
      <PictureRow editor={editor} />
      {placement && (
        <>
          <p className={styles.label}>Category</p>
          <Picker
            kind="ExactlyOne"
            label="Category"
            options={offered.places.map((place) => ({ key: place.parentId, label: place.title }))}
            chosen={parentId ?? placement.parentId}
            disabled={!offered.mayMove}
            onChoose={editor.chooseParent}
          />
        </>
      )}
      {problem && <p className={words.problem}>{problem}</p>}
    </>
  );
}
