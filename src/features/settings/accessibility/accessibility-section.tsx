import { Fragment } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import { ACCESSIBILITY_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionDivider } from "../pane/subsection-divider.tsx";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";

interface AccessibilitySectionProps {
  readonly core: Core;
  readonly platform: DesktopPlatform;
  readonly onOpenAppearance: () => void;
}

/** Stands in for the settings that make the app easier to read and calmer to watch. */
export function AccessibilitySection(_: AccessibilitySectionProps) {
  return Object.values(ACCESSIBILITY_SECTION_WORDS.subsections).map((subsection, index) => (
    <Fragment key={subsection.id}>
      {index > 0 && <SubsectionDivider />}
      <SubsectionHeading tight subsection={subsection} />
    </Fragment>
  ));
}
