/*
 * A form that makes a channel or a category in one space, by the kind it is given. Submitting
 * first prepares the landing, then runs the creation, then hands the landing its result. While
 * that runs, the busy flag blocks a second submission and shows the progress line. A failure is
 * logged and comes back as the problem text in the form.
 */
import { type FormEvent, useId, useRef, useState } from "react";
import { DialogButtonColumns } from "../../common/controls/buttons/button.tsx";
import { DialogHead } from "../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { NameField } from "../../common/controls/emoji/name-field.tsx";
import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import type { LandLater } from "../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { SpaceCategory } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { ChannelTypePart, PrivateChannelPart } from "./channel-parts.tsx";
import styles from "./create-in-space-dialog.module.css";
import { mayCreate, useCreation } from "./creation.ts";
import { useLanding } from "./use-landing.ts";

const logger = new Logger("features/joining/create-in-space-dialog");

interface CreateInSpaceDialogProps {
  readonly core: Core;
  readonly kind: "Channel" | "Category";
  /**
   * The space that gets the new channel or category, also when a category is named below.
   */
  readonly spaceId: SpaceId;
  /** The category in which a channel is made. */
  readonly category?: OnPage<SpaceCategory> | undefined;
  readonly landLater: LandLater;
  readonly onClose: () => void;
}

/** Makes a channel or a category in a space. */
export function CreateInSpaceDialog(props: CreateInSpaceDialogProps) {
  const { core, kind, spaceId, category, landLater, onClose } = props;
  // Ties the visible label to the name field.
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  const [name, setName] = useState("");
  // Matters for a channel alone; the switch is not drawn for a category.
  const [isPrivate, setPrivate] = useState(false);
  const { busy, problem, create } = useCreation();
  // Cancel, the head's close button and the backdrop share leave, so that the landing learns of
  // the closing. Calling onClose directly would go past it.
  const { land, leave } = useLanding(landLater, onClose);
  // Names the dialogue, its heading and its submit button alike, such as "Create Channel".
  const title = `Create ${kind}`;
  const isChannel = kind === "Channel";

  // The name is trimmed here too, so " general " is made as "general". A private channel is open
  // to "Invited", any other to "SpaceMembers". Without a category the last argument is undefined;
  // a category takes neither of these.
  const make = (): Promise<RoomId> =>
    isChannel
      ? core.createChannel(spaceId, name.trim(), isPrivate ? "Invited" : "SpaceMembers", category?.spaceId)
      : core.createCategory(spaceId, name.trim());
  const submit = async (event: FormEvent): Promise<void> => {
    // Without this the browser would send the form itself and reload the page.
    event.preventDefault();
    // The same condition disables the button, so the two agree: a name of blanks or a creation
    // under way ends here.
    if (!mayCreate(name, busy)) return;
    // Taken before the wait, so that the landing is already set up when the dialogue is left while
    // the homeserver still works.
    const open = land(`#${name.trim()}`);
    const roomId = await create(name.trim(), make, (error) =>
      logger.warn("a channel or category could not be created", { kind, error }),
    );
    // A failed creation gives undefined instead of throwing, and that is passed on too, so the
    // landing hears of either outcome.
    open(roomId === undefined ? undefined : { roomId, isSpace: false });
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
