import type { ReactNode } from "react";
import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { JoinedRoom } from "../../shared/core-port/rooms.ts";

interface ExplorePageProps {
  readonly core: Core;
  readonly avatars: AvatarImages;
  readonly notices: ReactNode;
  /** Asks to join the room of an address. */
  readonly onJoin: (address: string) => void;
  /** Opens a room that the reader has joined. */
  readonly onOpen: (joined: JoinedRoom) => void;
}

/** Stands in for the page of the server's public rooms. */
export function ExplorePage({ notices }: ExplorePageProps) {
  return notices;
}
