/*
 * Puts the subsections of the appearance settings in a fixed order with a divider between
 * neighbours. It holds no state of its own: each section is given the core and reads or writes its
 * settings there. The system goes to the theme section alone, where theme files are saved and
 * opened. The divider below the chat box section is marked as following switches.
 */
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import { SubsectionDivider } from "../pane/subsection-divider.tsx";
import { AppIconSection } from "./app-icon-section.tsx";
import { ChatBoxSection } from "./chat-box-section.tsx";
import { MessagesSection } from "./messages-section.tsx";
import { RoomsSection } from "./rooms-section.tsx";
import { SearchSection } from "./search-section.tsx";
import { ThemeSection } from "./theme/theme-section.tsx";

interface AppearanceSectionProps {
  readonly core: Core;
  readonly system: System;
}

/** The app's look, and what it shows where. */
export function AppearanceSection({ core, system }: AppearanceSectionProps) {
  return (
    <>
      <ThemeSection core={core} system={system} />
      <SubsectionDivider />
      <AppIconSection core={core} />
      <SubsectionDivider />
      <MessagesSection core={core} />
      <SubsectionDivider />
      <ChatBoxSection core={core} />
      <SubsectionDivider afterSwitches />
      <SearchSection core={core} />
      <SubsectionDivider />
      <RoomsSection core={core} />
    </>
  );
}
