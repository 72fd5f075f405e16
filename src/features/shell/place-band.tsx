/*
 * Draws the band over the workspace and words its title. PlaceBand subscribes to three stores, for
 * Explore being shown, the chosen place and the rail, and hands their current values to
 * bandTitleOf. That function holds no state, so a change in any of the three gives a new title on
 * the next render.
 */
import type { Core } from "../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../common/core/places/chosen-place-store.ts";
import type { ExploreShown } from "../../common/core/places/explore-shown.ts";
import type { ChosenPlace } from "../../common/core/places/open-room.ts";
import { listTitleOf } from "../../common/core/places/places.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import type { Rail } from "../../shared/core-port/rooms.ts";
import { InboxButton } from "../inbox/inbox-button.tsx";
import { UpdateButton } from "../settings/updates/update-notices.tsx";
import { contentOf } from "./content-kind.ts";
import { TitleBand } from "./title-band.tsx";

const HOME_BAND_TITLE = "Direct Messages";
const FRIENDS_BAND_TITLE = "Friends";
const EXPLORE_BAND_TITLE = "Explore";

/** What the band says of the content under it. */
export function bandTitleOf(
  exploreShown: boolean,
  chosen: ChosenPlace | undefined,
  rail: Pick<Rail, "spaces"> | undefined,
): string {
  // contentOf decides first, so Explore and Friends keep their fixed titles even while a place is
  // chosen.
  const content = contentOf(exploreShown, chosen);
  if (content === "Explore") return EXPLORE_BAND_TITLE;
  if (content === "Friends") return FRIENDS_BAND_TITLE;
  // Before a place is chosen the title is empty, and the line below can rely on chosen being set.
  if (!chosen) return "";
  return chosen.place.kind === "Home" ? HOME_BAND_TITLE : listTitleOf(chosen.place, rail);
}

interface PlaceBandProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly explore: ExploreShown;
  /**
   * Only macOS leaves the band's corner empty; every other platform gets caption buttons there.
   */
  readonly platform: DesktopPlatform;
  readonly clock: () => number;
  readonly opener: RoomOpener;
  readonly updates: PageBridge;
}

/** The band over the workspace: where the reader is, the inbox and a waiting update. */
export function PlaceBand({ core, chosenPlace, explore, platform, clock, opener, updates }: PlaceBandProps) {
  // The three hooks run unconditionally as arguments, which keeps their order the same on each
  // render.
  const title = bandTitleOf(useStore(explore), useStore(chosenPlace), useStore(core.rail));
  return (
    <TitleBand
      title={title}
      buttons={
        <>
          <InboxButton core={core} clock={clock} opening={opener} />
          <UpdateButton updates={updates} />
        </>
      }
      corner={platform === "macOS" ? "None" : "CaptionButtons"}
    />
  );
}
