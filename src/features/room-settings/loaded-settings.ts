import type { PictureChoice } from "../../common/controls/pictures/picture-choice.ts";
import type { SpaceId } from "../../shared/core-port/identifiers.ts";
import type { RoomSettingsChange } from "../../shared/core-port/rooms.ts";
import type { ChannelPlacement, OfferedPlaces } from "./placement.ts";
import { type PendingMove, type SavedSettings, type SettingsRights, withRead, withSaved } from "./settings-draft.ts";
import type { SaveOutcome } from "./settings-saving.ts";

/** All that the settings of a room or space show. */
export interface LoadedSettings {
  readonly settings: SavedSettings;
  readonly rights: SettingsRights;
  readonly mayDelete: boolean;
  /** Absent for a space, and for a channel that stands in none. */
  readonly placement: ChannelPlacement | undefined;
  readonly offered: OfferedPlaces;
  /** Where the channel was moved to from here, until the space's tree has it there. */
  readonly movedTo?: SpaceId;
}

/** What was read again, with what the reader has saved here and the read doesn't know yet. */
export function withReload(before: LoadedSettings, read: LoadedSettings): LoadedSettings {
  const { movedTo } = before;
  const settings = withRead(before.settings, read.settings);
  // The space's tree still shows the channel where it was.
  const isBehind = movedTo !== undefined && read.placement && read.placement.parentId !== movedTo;
  if (!isBehind || !read.placement) return { ...read, settings };
  return { ...read, settings, placement: { ...read.placement, parentId: movedTo }, offered: before.offered, movedTo };
}

interface SentSave {
  readonly change: RoomSettingsChange | undefined;
  readonly move: PendingMove | undefined;
  /** The picture that the change holds. */
  readonly picture: PictureChoice;
}

/** What is known of the settings once a save has ended, before they are read again. */
export function withOutcome(
  before: LoadedSettings,
  outcome: SaveOutcome,
  { change, move, picture }: SentSave,
): LoadedSettings {
  const isChanged = outcome.kind === "Saved" || outcome.failure === "Move";
  const saved = change && isChanged ? withSaved(before.settings, change, picture) : before.settings;
  if (outcome.kind === "Failed") {
    return { ...before, settings: outcome.fresh ? withRead(saved, outcome.fresh) : saved };
  }
  if (!move || !before.placement) return { ...before, settings: saved };
  return { ...before, settings: saved, placement: { ...before.placement, parentId: move.toId }, movedTo: move.toId };
}
