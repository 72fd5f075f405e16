/*
 * Works in two stages: it first reads the reader's name in the room and shows nothing, then mounts
 * a form that starts from that name. If the reader turns to something else before the name is
 * known, or if the read fails, `onClose` runs and no form appears. In the form, saving and
 * resetting go through one write, which closes the dialogue only on success. A refused write
 * leaves the form open with the text and the reason.
 */
import { useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { FieldDialog } from "../../../common/controls/dialogs/field-dialog.tsx";
import { useAttempt } from "../../../common/controls/dialogs/use-attempt.ts";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { useCallingOff } from "../../../common/controls/menus/use-calling-off.ts";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { ReaderName } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import styles from "./nickname-dialog.module.css";

const logger = new Logger("features/profiles/menus/nickname-dialog");

interface NicknameDialogProps {
  readonly host: Pick<ProfileHost, "core">;
  readonly roomId: RoomId;
  readonly onClose: () => void;
}

/** Lets the reader take a name of their own in one room. It shows once the name that they have there is known. */
export function NicknameDialog({ host, roomId, onClose }: NicknameDialogProps) {
  const read = useReaderName(host.core, roomId, onClose);
  // Active only while the name is unknown. Once the form is up it has its own rules for closing.
  useCallingOff(!read, onClose, undefined);
  // The form mounts only with a known name, which matters because it takes its starting text from
  // `read` just once.
  return read && <NicknameForm {...{ host, roomId, read, onClose }} />;
}

function useReaderName(core: ProfileHost["core"], roomId: RoomId, onClose: () => void): ReaderName | undefined {
  const toast = useToast();
  const [read, setRead] = useState<ReaderName>();
  // An effect event sees the newest `toast` and `onClose` without being a dependency, so a caller
  // that passes a new function on each render does not cause another read.
  const failed = useEffectEvent(() => {
    toast({ kind: "Failure", text: "Your nickname could not be read." });
    onClose();
  });
  useEffect(() => {
    // Each run has its own flag. When the room changes or the dialogue goes, the cleanup clears
    // it, and a late answer can neither set an old name nor close a newer dialogue.
    let isCurrent = true;
    core.readerName(roomId).then(
      (name) => {
        if (isCurrent) setRead(name);
      },
      (error: unknown) => {
        // Logged even when the answer is no longer wanted; only the message and the closing depend
        // on the flag.
        logger.warn("the reader's name in a room could not be read", { roomId, error });
        if (isCurrent) failed();
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [core, roomId]);
  return read;
}

function NicknameForm({ host, roomId, read, onClose }: NicknameDialogProps & { readonly read: ReaderName }) {
  const { core } = host;
  const profile = useStore(core.ownProfile);
  // For the name "Bo" with `differsFromGlobal` the field starts as "Bo" and the placeholder is the
  // profile's display name. For "Mara Lind" without it the field starts empty and "Mara Lind" is
  // the placeholder.
  const nickname = read.differsFromGlobal ? read.name : "";
  const globalName = read.differsFromGlobal ? (profile?.displayName ?? "") : read.name;
  const [typed, setTyped] = useState(nickname);
  const { busy: isSaving, problem, attempt } = useAttempt();
  const field = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  // Compared with `nickname` to turn Save on: " Bo " over a stored "Bo" trims to the same name and
  // leaves it off.
  const wanted = typed.trim();

  // A rejection skips `onClose` and goes on to `attempt`, so what was typed is still there for
  // another try.
  const write = async (name: string | undefined): Promise<void> => {
    await core.setRoomNickname(roomId, name);
    onClose();
  };
  const failed = (error: unknown): string => {
    logger.warn("the reader's name in a room could not be changed", { roomId, error });
    return `Your nickname could not be changed: ${reasonOf(error)}`;
  };
  const save = (name: string | undefined): void => void attempt(() => write(name), failed);
  // Does nothing while a write runs, so that a press beside the dialogue can't remove it before a
  // refusal could be shown.
  const close = (): void => {
    if (!isSaving) onClose();
  };
  return (
    <FieldDialog
      title="Change Nickname"
      width="Narrow"
      shape="Form"
      label={{ fieldId, text: "Nickname" }}
      field={field}
      status={isSaving ? "Saving your nickname..." : undefined}
      problem={problem}
      secondary={{ label: "Cancel", kind: "Secondary", disabled: isSaving, onClick: close }}
      primary={{
        label: "Save",
        kind: "Primary",
        disabled: isSaving || wanted === nickname,
        // An emptied field is sent as `undefined`, not as an empty string: the same value that
        // Reset Nickname sends to bring the global name back.
        onClick: () => save(wanted || undefined),
      }}
      onClose={close}
      onBackdrop={close}
    >
      <TextField
        ref={field}
        id={fieldId}
        kind="Text"
        value={typed}
        placeholder={globalName}
        autoComplete="off"
        disabled={isSaving}
        onChange={setTyped}
      />
      {nickname !== "" && (
        <Button
          kind="Secondary"
          type="button"
          disabled={isSaving}
          onClick={() => save(undefined)}
          className={styles.reset}
        >
          Reset Nickname
        </Button>
      )}
    </FieldDialog>
  );
}
