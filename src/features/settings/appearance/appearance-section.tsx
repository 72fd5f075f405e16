import { Fragment } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionDivider } from "../pane/subsection-divider.tsx";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";

interface AppearanceSectionProps {
  readonly core: Core;
  readonly system: System;
}

/** Stands in for the settings of the app's look and of what messages show. */
export function AppearanceSection(_: AppearanceSectionProps) {
  return Object.values(APPEARANCE_SECTION_WORDS.subsections).map((subsection, index) => (
    <Fragment key={subsection.id}>
      {index > 0 && <SubsectionDivider />}
      <SubsectionHeading subsection={subsection} />
    </Fragment>
  ));
}
