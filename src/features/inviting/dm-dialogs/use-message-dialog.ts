/*
 * Holds the state of the message dialogue and carries out what its button means. The picked
 * people, the name and the picture go through the rules of creation, which yield nothing, one
 * person to open or a group to create. A person is handed to the host and the dialogue closes at
 * once. A group keeps the dialogue busy until the opener is done, and a failure leaves all that
 * was entered for another try.
 */
import { useState } from "react";
import { useOwnClose } from "../../../common/controls/dialogs/use-own-close.ts";
import { useFocusBack } from "../../../common/controls/focus/use-focus-back.ts";
import {
  type PictureChoice,
  previewUrlOf,
  usePreviewRevoked,
} from "../../../common/controls/pictures/picture-choice.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import { addOutcomeOf } from "../add-outcome.ts";
import { usePeoplePicker } from "../picker/use-people-picker.ts";
import { type Creation, canCreate, createLabelOf, creationOf, groupPlaceholderOf, showsGroupRow } from "./creation.ts";

const logger = new Logger("features/inviting/dm-dialogs/use-message-dialog");

export type MessageDialogSubject =
  | { readonly kind: "NewMessage" }
  | {
      readonly kind: "AddToDm";
      readonly roomId: RoomId;
      readonly partner: PersonFace;
    };

/** What the dialogue reaches the rest of the page through. */
interface MessageDialogHost {
  readonly opener: Pick<RoomOpener, "openMade" | "stay">;
  /** Opens the conversation with one person. */
  readonly openPerson: (person: PersonFace) => void;
  readonly objectUrls: ObjectUrls;
  readonly toast: ShowToast;
  readonly onClose: () => void;
}

/** Creates a group and opens it; gives whether it did. Never fails: the reader is told. */
async function createGroup(
  core: Pick<Core, "createGroup">,
  { opener, toast }: MessageDialogHost,
  { userIds, name, picture }: Extract<Creation, { readonly kind: "Group" }>,
  picked: readonly PersonFace[],
): Promise<boolean> {
  // Started without being awaited here: the opener gets the promise, and so knows of the new room
  // before it has an ID.
  const create = async (): Promise<RoomId> => {
    const { roomId, refused } = await core.createGroup(userIds, name, picture);
    const outcome = addOutcomeOf(picked, refused);
    // Refusals do not count as a failure. The group exists by now, so the reader is told and its
    // room is opened all the same.
    if (outcome.kind === "SomeRefused") toast({ kind: "Failure", text: outcome.text });
    return roomId;
  };
  try {
    // Without a typed name the group is addressed by its people: with Jonas and Léa picked, "Jonas
    // Weber, Léa Fontaine". The name sent to the core stays empty.
    await opener.openMade(create(), { asked: userIds.join(" "), address: name || groupPlaceholderOf(picked) });
    return true;
  } catch (error) {
    logger.warn("a group direct message could not be created", { error });
    toast({ kind: "Failure", text: "The group could not be created." });
    return false;
  }
}

export function useMessageDialog(core: Core, host: MessageDialogHost, subject: MessageDialogSubject) {
  const { kind } = subject;
  // A new message has neither room nor partner, so both are undefined and the picker begins with
  // nobody picked.
  const [roomId, partner] = kind === "AddToDm" ? [subject.roomId, subject.partner] : [];
  const picker = usePeoplePicker(core, host.toast, roomId, partner);
  const [name, setName] = useState("");
  // Stands for no choice made yet; a group created from it carries no picture.
  const [picture, setPicture] = useState<PictureChoice>({ kind: "Kept" });
  const [busy, setBusy] = useState(false);
  const close = useOwnClose(host.onClose);
  // The button is disabled during a creation, so the focus has to be given back once that is over.
  useFocusBack(busy);
  usePreviewRevoked(previewUrlOf(picture), host.objectUrls);

  const { picked } = picker;
  const create = async (): Promise<void> => {
    const creation = creationOf(kind, picked, name, picture);
    // There is no creation while too few people are picked: fewer than one for a new message,
    // fewer than two when adding to a conversation.
    if (busy || !creation) return;
    // Nothing is created here, so the dialogue does not become busy.
    if (creation.kind === "Open") {
      // What they type next is for that person.
      host.openPerson(creation.person);
      close();
      return;
    }
    setBusy(true);
    // "createGroup" tells of failures itself and answers false, so all that is left here is to
    // make the dialogue usable again.
    if (await createGroup(core, host, creation, picked)) close();
    else setBusy(false);
  };
  /** Whoever closes the dialogue while it is busy stays where they are. */
  const leave = (): void => {
    // The group is still created, but the opener is told to stay, so that the reader is not taken
    // to it. This comes before the closing.
    if (busy) host.opener.stay();
    host.onClose();
  };
  return {
    leave,
    picker,
    groupRow: showsGroupRow(kind, picked),
    name,
    setName,
    placeholder: groupPlaceholderOf(picked),
    picture,
    setPicture,
    label: createLabelOf(kind, picked),
    busy,
    disabled: busy || !canCreate(kind, picked),
    create: () => void create(),
  };
}

/**
 * Taken from what the hook returns, so that the group row can pick its fields without a second
 * list to keep in step.
 */
export type MessageDialogState = ReturnType<typeof useMessageDialog>;
