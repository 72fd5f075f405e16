/*
 * Keeps which joining or creating dialog the reader has asked for, and draws it.
 * `useJoiningRequest` holds one ask at a time, so a new one replaces the last, and `close` clears
 * it. `JoiningHost` picks the dialog by the ask's `kind` and gives it a `landLater`, through which
 * the opener learns where the reader is to land.
 */
import { useMemo, useState } from "react";
import { lateView } from "../../../common/controls/late-view.tsx";
import type { LandLater } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceCategory } from "../../../shared/core-port/rooms.ts";

const CreateInSpaceDialog = lateView(
  async () => (await import("../../joining/create-in-space-dialog.tsx")).CreateInSpaceDialog,
);
const JoinOrCreateDialog = lateView(
  async () => (await import("../../joining/join-or-create-dialog.tsx")).JoinOrCreateDialog,
);

type AskedJoining =
  | { readonly kind: "JoinOrCreate"; readonly address?: string }
  | {
      readonly kind: "CreateChannel";
      readonly spaceId: SpaceId;
      readonly category: OnPage<SpaceCategory> | undefined;
    }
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

/** Holds what the reader is about to join or make, and how they get there. */
export function useJoiningRequest(core: Pick<Core, "spaceTree">): JoiningRequest {
  const [asked, setAsked] = useState<AskedJoining>();
  // The operations depend on the core alone, so they stay the same functions while `asked`
  // changes.
  const operations = useMemo(
    () => ({
      joinOrCreate: () => setAsked({ kind: "JoinOrCreate" }),
      findToJoin: (address: string) => setAsked({ kind: "JoinOrCreate", address }),
      createChannel: (spaceId: SpaceId, categoryId?: SpaceId) => {
        // The tree is looked at once, as it stands at the time of the ask. `category` stays
        // undefined when there is no snapshot yet, when no `categoryId` was given, or when the
        // tree doesn't have it; the dialog then opens for the space without a category.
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

/** A category is nowhere to go. */
const stay: LandLater = () => () => undefined;

interface JoiningHostProps {
  readonly request: JoiningRequest;
  readonly core: Core;
  readonly opener: RoomOpener;
}

export function JoiningHost({ request, core, opener }: JoiningHostProps) {
  const { asked, close } = request;
  if (!asked) return null;
  if (asked.kind === "JoinOrCreate") {
    const { address } = asked;
    return (
      <JoinOrCreateDialog
        core={core}
        address={address}
        landLater={(name) => opener.later({ address: name })}
        onClose={close}
      />
    );
  }
  // "JoinOrCreate" has returned above, and both kinds that are left carry a `spaceId`.
  const { spaceId } = asked;
  if (asked.kind === "CreateCategory") {
    return <CreateInSpaceDialog core={core} kind="Category" spaceId={spaceId} landLater={stay} onClose={close} />;
  }
  // The space is known here, so the landing carries it along with the address. The join dialog
  // above can hand over only an address.
  return (
    <CreateInSpaceDialog
      core={core}
      kind="Channel"
      spaceId={spaceId}
      category={asked.category}
      landLater={(address) => opener.later({ address, spaceId })}
      onClose={close}
    />
  );
}
