/*
 * Stacks the three parts of the System settings with dividers between them. `startSettings` is
 * taken out for the general part alone, `platform` goes to all three, and whatever props are left
 * over are handed to AdvancedSection.
 */
import type { ComponentProps } from "react";
import { SubsectionDivider } from "../pane/subsection-divider.tsx";
import { AdvancedSection } from "./advanced-section.tsx";
import { DefaultKeybindsSection } from "./default-keybinds-section.tsx";
import { GeneralSection } from "./general-section.tsx";

type SystemSectionProps = ComponentProps<typeof GeneralSection> & ComponentProps<typeof AdvancedSection>;

/** How the app lives with the reader's system and keyboard. */
export function SystemSection({ startSettings, platform, ...advanced }: SystemSectionProps) {
  return (
    <>
      <GeneralSection startSettings={startSettings} platform={platform} />
      <SubsectionDivider afterSwitches />
      <DefaultKeybindsSection platform={platform} />
      <SubsectionDivider />
      <AdvancedSection platform={platform} {...advanced} />
    </>
  );
}
