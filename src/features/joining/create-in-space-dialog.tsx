import { type FormEvent, useId, useRef, useState } from "react";
import { DialogButtonColumns } from "../../common/controls/buttons/button.tsx";
import { DialogHead } from "../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { useOwnClose } from "../../common/controls/dialogs/use-own-close.ts";
import { NameField } from "../../common/controls/emoji/name-field.tsx";
import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { SpaceCategory } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { ChannelTypePart, PrivateChannelPart } from "./channel-parts.tsx";
import styles from "./create-in-space-dialog.module.css";
import { mayCreate, useCreation } from "./creation.ts";

const logger = new Logger("features/joining/create-in-space-dialog");

interface CreateInSpaceDialogProps {
  readonly core: Core;
  readonly kind: "Channel" | "Category";
  readonly spaceId: SpaceId;
  /** The category in which a channel is made. */
  readonly category?: OnPage<SpaceCategory> | undefined;
  /** Taken as it is made, the function opens what was made. Without it the reader stays where they are. */
  readonly openLater?: ((address: string) => (roomId: RoomId | undefined) => void) | undefined;
  readonly onClose: () => void;
}

/** Makes a channel or a category in a space. */
export function CreateInSpaceDialog(props: CreateInSpaceDialogProps) {
  const { core, kind, spaceId, category, openLater, onClose } = props;
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  const [name, setName] = useState("");
  const [isPrivate, setPrivate] = useState(false);
  const { busy, problem, create } = useCreation();
  const landing = useRef<(roomId: RoomId | undefined) => void>(undefined);
  /** Whoever closes the dialogue while it is busy stays where they are. */
  const leave = (): void => {
    landing.current?.(undefined);
    onClose();
  };
  const close = useOwnClose(onClose);
  const title = `Create ${kind}`;
  const isChannel = kind === "Channel";

  const make = (): Promise<RoomId> =>
    isChannel
      ? core.createChannel(spaceId, name.trim(), isPrivate ? "Invited" : "SpaceMembers", category?.spaceId)
      : core.createCategory(spaceId, name.trim());
  const submit = async (event: FormEvent): Promise<void> => {
    event.preventDefault();
    if (!mayCreate(name, busy)) return;
    const open = openLater?.(`#${name.trim()}`);
    landing.current = open;
    const roomId = await create(name.trim(), make, (error) =>
      logger.warn("a channel or category could not be created", { kind, error }),
    );
    if (roomId !== undefined) close();
    open?.(roomId);
  };
  return (
    <DialogOverlay label={title} initialFocus={field} onClose={leave} onBackdrop={leave}>
      <form noValidate onSubmit={(event) => void submit(event)} className={styles.card}>
        <DialogHead title={title} onClose={leave} />
        {category && <p className={styles.place}>in {category.displayName}</p>}
        {isChannel && <ChannelTypePart />}
        <label htmlFor={id} className={styles.label}>
          {kind} Name
        </label>
        <NameField
          id={id}
          value={name}
          onChange={setName}
          readOnly={false}
          core={core}
          look={isChannel ? "Channel" : "Plain"}
          inputRef={field}
        />
        {isChannel && <PrivateChannelPart on={isPrivate} onToggle={setPrivate} />}
        {problem !== undefined && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
        <ProgressLine text={busy ? "Creating" : undefined} />
        <DialogButtonColumns
          first={{ label: "Cancel", kind: "Secondary", type: "button", onClick: leave }}
          second={{ label: title, kind: "Primary", type: "submit", disabled: !mayCreate(name, busy) }}
        />
      </form>
    </DialogOverlay>
  );
}
