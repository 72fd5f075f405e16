import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";

/** The largest number that the badge text shows. */
const MOST_SHOWN = 9;

export function badgeText(total: number): string {
  if (total <= 0) return "";
  return total > MOST_SHOWN ? `${MOST_SHOWN}+` : `${total}`;
}

interface Badges {
  setText(text: string): void;
  setCount(count: number): void;
}

/** Shows the unread total on the app's icon, in the way of the platform; Windows has none. */
export function showBadge(platform: DesktopPlatform, total: number, badges: Badges): void {
  if (platform === "macOS") badges.setText(badgeText(total));
  else if (platform === "Linux") badges.setCount(total);
}
