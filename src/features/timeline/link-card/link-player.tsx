/*
 * Turns a player's address into one that starts by itself, if its origin is listed, and draws the
 * frame for it.
 */
import type { PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import { PLAYER_ORIGINS } from "../../../shared/bridge/player-origins.ts";
import styles from "./link-card.module.css";

/**
 * Without `allow-same-origin` the player would run in an opaque origin, cut off from its own
 * storage.
 */
const SANDBOX = "allow-scripts allow-same-origin allow-presentation allow-popups";
const ALLOWED = "autoplay; encrypted-media; fullscreen; picture-in-picture";

/** The address under which a page's player starts by itself; none for one that the window may not frame. */
export function playerFrameAddress(address: string): string | undefined {
  // Gives null for an address without a scheme, such as "/embed/a", instead of throwing.
  const player = URL.parse(address);
  if (!player || !PLAYER_ORIGINS.some((origin) => origin === player.origin)) return undefined;
  // Replaces an existing value: "?autoplay=0&t=3" becomes "?autoplay=1&t=3".
  player.searchParams.set("autoplay", "1");
  return player.href;
}

interface LinkPlayerFrameProps {
  readonly address: string;
  readonly size: PictureSize;
  readonly title: string;
}

export function LinkPlayerFrame({ address, size, title }: LinkPlayerFrameProps) {
  return (
    <iframe
      src={address}
      title={title}
      width={size.width}
      height={size.height}
      sandbox={SANDBOX}
      allow={ALLOWED}
      referrerPolicy="strict-origin-when-cross-origin"
      className={styles.player}
    />
  );
}
