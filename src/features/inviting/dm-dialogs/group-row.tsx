/*
 * Draws the picture editor and the name field of a new group. It keeps neither value itself: both
 * live in the message dialogue's hook, so they outlast the row when it goes because fewer than two
 * people are picked, and are there when it comes back.
 */
import { useId } from "react";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { RoundPictureEditor } from "../../../common/controls/pictures/round-picture-editor.tsx";
import type { Core } from "../../../common/core/core.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import styles from "./group-row.module.css";
import type { MessageDialogState } from "./use-message-dialog.ts";

interface GroupRowProps {
  readonly core: Pick<Core, "uploadLimit">;
  /**
   * The placeholder is the picked people's names joined by commas. It is shown and never sent as
   * the name: an empty field creates a group with an empty name.
   */
  readonly state: Pick<MessageDialogState, "name" | "setName" | "placeholder" | "picture" | "setPicture">;
  readonly objectUrls: ObjectUrls;
}

/** The name and the picture of a group that is to be created. */
export function GroupRow({ core, state, objectUrls }: GroupRowProps) {
  // Ties the label to the field, with an ID that no other instance on the page shares.
  const id = useId();
  return (
    <div className={styles.group}>
      <RoundPictureEditor
        core={core}
        size="Compact"
        title="Change Icon"
        picture={state.picture}
        urls={objectUrls}
        disabled={false}
        onChange={state.setPicture}
      />
      <div className={styles.field}>
        <label htmlFor={id} className={styles.label}>
          Group Name (optional)
        </label>
        <TextField
          id={id}
          kind="Text"
          autoComplete="off"
          value={state.name}
          onChange={state.setName}
          placeholder={state.placeholder}
        />
      </div>
    </div>
  );
}
