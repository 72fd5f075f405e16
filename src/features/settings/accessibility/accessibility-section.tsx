/*
 * Stacks four accessibility subsections in a single fragment, with a divider between neighbours.
 * It holds no state of its own: the core goes to all four, the platform only to the density
 * subsection, and the Appearance callback only to the contrast one.
 */
import type { Core } from "../../../common/core/core.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import { SubsectionDivider } from "../pane/subsection-divider.tsx";
import { ColourContrastSection } from "./colour-contrast-section.tsx";
import { ReducedMotionSection } from "./reduced-motion-section.tsx";
import { TextReadabilitySection } from "./text-readability-section.tsx";
import { VisualDensitySection } from "./visual-density-section.tsx";

/**
 * The gaps are named for the control that ends the subsection above: a switch, a slider or the
 * related-settings row. Changing the last row of a subsection means choosing its gap again.
 */
const ABOVE_AFTER_SWITCH = 44;
const ABOVE_AFTER_SLIDER = 48;
const ABOVE_AFTER_RELATED = 43;

interface AccessibilitySectionProps {
  readonly core: Core;
  readonly platform: DesktopPlatform;
  readonly onOpenAppearance: () => void;
}

/** What makes the app easier to read and calmer to watch. */
export function AccessibilitySection({ core, platform, onOpenAppearance }: AccessibilitySectionProps) {
  return (
    <>
      <TextReadabilitySection core={core} />
      <SubsectionDivider above={ABOVE_AFTER_SWITCH} />
      <VisualDensitySection core={core} platform={platform} />
      <SubsectionDivider above={ABOVE_AFTER_SLIDER} />
      <ColourContrastSection core={core} onOpenAppearance={onOpenAppearance} />
      <SubsectionDivider above={ABOVE_AFTER_RELATED} />
      <ReducedMotionSection core={core} />
    </>
  );
}
