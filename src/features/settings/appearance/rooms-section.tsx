import { RadioList } from "../../../common/controls/marks/radio-list.tsx";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { DEFAULT_ROOMS_PLACEMENT } from "../../../shared/core-port/settings.ts";
import { ROOMS_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { SettingLead } from "../rows/setting-text.tsx";
import { useKept } from "../rows/use-kept.ts";

const { subsections, rows } = APPEARANCE_SECTION_WORDS;

const CHOICES = [
  { key: "Server", content: "A Rooms server on the rail" },
  { key: "DirectMessages", content: "Among Direct Messages" },
  { key: "HomeSection", content: "A Rooms section on Home" },
] as const;

/** Where the rooms are listed that lie in no space. */
export function RoomsSection({ core }: { readonly core: Pick<Core, "roomsPlacement" | "setRoomsPlacement"> }) {
  const placement = useStore(core.roomsPlacement) ?? DEFAULT_ROOMS_PLACEMENT;
  const keep = useKept();
  return (
    <>
      <SubsectionHeading subsection={subsections.rooms} />
      <SettingLead row={rows.roomsPlacement} />
      <RadioList
        label={rows.roomsPlacement.label}
        choices={CHOICES}
        chosen={placement}
        onChoose={(next) => keep(core.setRoomsPlacement(next), ROOMS_WORDS)}
      />
    </>
  );
}
