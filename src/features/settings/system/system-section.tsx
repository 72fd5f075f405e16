import type { Core } from "../../../common/core/core.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";

interface SystemSectionProps {
  readonly core: Core;
  readonly diagnostics: PageBridge;
  readonly startSettings: PageBridge;
  readonly platform: DesktopPlatform;
  readonly onReport: () => void;
}

/** Stands in for what the app does with the system. */
export function SystemSection(_: SystemSectionProps) {
  return null;
}
