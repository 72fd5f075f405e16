/*
 * Offers three places in which rooms without a space can be listed. The keys of the choices are
 * the setting's values and the texts are what the reader sees, so a text can be reworded freely,
 * while a key has to match the setting.
 */
import type { Core } from "../../../common/core/core.ts";
import { ROOMS_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { ChoiceRow } from "../rows/choice-row.tsx";

const { subsections, rows } = APPEARANCE_SECTION_WORDS;

/** Where the rooms are listed that lie in no space. */
export function RoomsSection({ core }: { readonly core: Pick<Core, "setting" | "setSetting"> }) {
  return (
    <>
      <SubsectionHeading subsection={subsections.rooms} />
      <ChoiceRow
        core={core}
        setting="roomsPlacement"
        row={rows.roomsPlacement}
        choices={{
          Server: "A Rooms server on the rail",
          DirectMessages: "Among Direct Messages",
          HomeSection: "A Rooms section on Home",
        }}
        words={ROOMS_WORDS}
      />
    </>
  );
}
