/*
 * Draws the one switch for desktop notifications, with a line under it for a problem. The value
 * comes from the core's setting and a press goes back there through keep, which also supplies the
 * text of the problem.
 */
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import { Logger } from "../../shared/log.ts";
import { NOTIFICATIONS_SECTION_WORDS } from "./navigation/section-words.ts";
import { rowAnchor } from "./pane/anchors.ts";
import { ProblemLine } from "./rows/problem-line.tsx";
import { SwitchRow } from "./rows/switch-row.tsx";
import { useKeptOrTold } from "./rows/use-kept-or-told.ts";

const logger = new Logger("features/settings/notifications-section");

/**
 * Label and mark come from the words that the search reads, so what it finds is what this row
 * shows.
 */
const { desktopNotifications } = NOTIFICATIONS_SECTION_WORDS.rows;

/**
 * Keyed by the platform type, so a platform added there fails the type check until it has words
 * here.
 */
const PLATFORM_NOTIFICATIONS: Readonly<Record<DesktopPlatform, string>> = {
  Windows: "Windows notifications",
  macOS: "macOS notifications",
  Linux: "Desktop notifications",
};

interface NotificationsSectionProps {
  readonly core: Pick<Core, "setting" | "setSetting">;
  readonly platform: DesktopPlatform;
}

/** Whether the app shows notifications at all. */
export function NotificationsSection({ core, platform }: NotificationsSectionProps) {
  // The switch is handed this stored value, not the one just pressed.
  const on = useStore(core.setting("desktopNotifications"));
  const { problem, keep } = useKeptOrTold((error) =>
    logger.warn("the desktop notifications setting could not be kept", { error }),
  );
  return (
    <>
      <SwitchRow
        title={desktopNotifications.label}
        sentence={`${PLATFORM_NOTIFICATIONS[platform]} for messages that notify you. A room's own mode is in its menu in the channel list.`}
        checked={on}
        onToggle={(next) => keep(() => core.setSetting("desktopNotifications", next))}
        dataAttributes={rowAnchor(desktopNotifications)}
      />
      <ProblemLine text={problem} />
    </>
  );
}
