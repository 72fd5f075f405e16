/*
 * Draws the dialogue for a new conversation and the one for adding to a conversation of two. The
 * hook decides what the button says, whether it can be used and whether the group row shows; the
 * subject's kind settles the title and the buttons. Closing and "Cancel" both go through the
 * hook's way of leaving.
 */
import { Button, DialogButtonColumns } from "../../../common/controls/buttons/button.tsx";
import { ProgressLine } from "../../../common/controls/notices/progress-line.tsx";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { PickerDialog } from "../picker/picker-dialog.tsx";
import type { MessageDialogKind } from "./creation.ts";
import { GroupRow } from "./group-row.tsx";
import styles from "./message-dialog.module.css";
import { type MessageDialogSubject, useMessageDialog } from "./use-message-dialog.ts";

/**
 * Keyed by the kind, so that a new kind does not compile until it has a title.
 */
const TITLES: Readonly<Record<MessageDialogKind, string>> = {
  NewMessage: "New Message",
  AddToDm: "Add to DM",
};

interface MessageDialogProps {
  readonly core: Core;
  /**
   * Where somebody is added to a conversation of two, this also brings its room and the partner
   * who is picked from the start.
   */
  readonly subject: MessageDialogSubject;
  readonly objectUrls: ObjectUrls;
  readonly opener: RoomOpener;
  /** Opens the conversation with the one picked person. */
  readonly openPerson: (person: PersonFace) => void;
  readonly onClose: () => void;
}

/** Starts a conversation with one person or a group, or makes a group of a conversation of two. */
export function MessageDialog({ core, subject, onClose, ...host }: MessageDialogProps) {
  const toast = useToast();
  // The remaining props are the opener, the way to open a person's conversation and the object
  // URLs. With the toast and the closing they make up the hook's host.
  const state = useMessageDialog(core, { ...host, toast, onClose }, subject);
  // "leave" is used for closing, not the bare "onClose", because a group may still be under way
  // and must not pull the reader into it afterwards.
  const { picker, groupRow, label, busy, disabled, create, leave } = state;
  return (
    <PickerDialog
      title={TITLES[subject.kind]}
      picker={picker}
      listHeight={groupRow ? "BesideGroupRow" : "Full"}
      onClose={leave}
    >
      <hr className={styles.line} />
      {groupRow && <GroupRow core={core} state={state} objectUrls={host.objectUrls} />}
      <ProgressLine text={busy ? "Creating" : undefined} />
      {subject.kind === "NewMessage" ? (
        <DialogButtonColumns
          first={{
            label: "Cancel",
            kind: "Secondary",
            type: "button",
            onClick: leave,
          }}
          second={{
            label,
            kind: "Primary",
            type: "button",
            disabled,
            onClick: create,
          }}
          className={styles.foot}
        />
      ) : (
        <Button kind="Primary" size="Large" type="button" disabled={disabled} onClick={create} className={styles.foot}>
          {label}
        </Button>
      )}
    </PickerDialog>
  );
}
