import { useMemo, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinedRoom, SpaceCategory } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import { CreateInSpaceDialog } from "../../joining/create-in-space-dialog.tsx";
import { JoinOrCreateDialog } from "../../joining/join-or-create-dialog.tsx";

const logger = new Logger("features/shell/hosts/joining-host");

type AskedJoining =
  | { readonly kind: "JoinOrCreate"; readonly address?: string }
  | { readonly kind: "CreateChannel"; readonly spaceId: SpaceId; readonly category: OnPage<SpaceCategory> | undefined }
  | { readonly kind: "CreateCategory"; readonly spaceId: SpaceId };

export interface JoiningRequest {
  readonly asked: AskedJoining | undefined;
  readonly joinOrCreate: () => void;
  /** Opens on joining the room of an address. */
  readonly findToJoin: (address: string) => void;
  readonly createChannel: (spaceId: SpaceId, categoryId?: SpaceId) => void;
  readonly createCategory: (spaceId: SpaceId) => void;
  readonly close: () => void;
}

/** Holds what the reader is about to join or make. */
export function useJoiningRequest(core: Pick<Core, "spaceTree">): JoiningRequest {
  const [asked, setAsked] = useState<AskedJoining>();
  const operations = useMemo(
    () => ({
      joinOrCreate: () => setAsked({ kind: "JoinOrCreate" }),
      findToJoin: (address: string) => setAsked({ kind: "JoinOrCreate", address }),
      createChannel: (spaceId: SpaceId, categoryId?: SpaceId) => {
        const categories = core.spaceTree(spaceId).snapshot()?.categories;
        const category = categories?.find((one) => one.spaceId === categoryId);
        setAsked({ kind: "CreateChannel", spaceId, category });
      },
      createCategory: (spaceId: SpaceId) => setAsked({ kind: "CreateCategory", spaceId }),
      close: () => setAsked(undefined),
    }),
    [core],
  );
  return { asked, ...operations };
}

interface JoiningHostProps {
  readonly request: JoiningRequest;
  readonly core: Core;
  readonly avatars: AvatarImages;
  readonly chosenPlace: ChosenPlaceStore;
  readonly land: (joined: JoinedRoom) => void;
}

export function JoiningHost({ request: { asked, close }, core, avatars, chosenPlace, land }: JoiningHostProps) {
  if (!asked) return null;
  if (asked.kind === "JoinOrCreate") {
    return <JoinOrCreateDialog core={core} avatars={avatars} address={asked.address} onLanded={land} onClose={close} />;
  }
  const { spaceId } = asked;
  if (asked.kind === "CreateCategory") {
    return <CreateInSpaceDialog core={core} kind="Category" spaceId={spaceId} onCreated={() => {}} onClose={close} />;
  }
  return (
    <CreateInSpaceDialog
      core={core}
      kind="Channel"
      spaceId={spaceId}
      category={asked.category}
      onCreated={(roomId) => {
        chosenPlace
          .chooseRoomIn({ kind: "Space", spaceId }, roomId)
          .catch((error) => logger.warn("the channel made could not be kept as chosen", { roomId, error }));
      }}
      onClose={close}
    />
  );
}
