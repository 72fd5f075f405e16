/*
 * Draws a labelled group of three buttons that send window commands over the bridge. The state
 * flows one way: a click passes its command out, and the middle button's label and icon change
 * when the bridge reports the window's new state, not when the button is pressed.
 */
import { useEffect, useState } from "react";
import { FOCUS_AWAY } from "../../common/controls/buttons/focus-away.ts";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../common/controls/glyphs/icons.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { CaptionCommand } from "../../shared/bridge/payloads.ts";
import styles from "./caption-buttons.module.css";

interface CaptionButtonsProps {
  readonly bridge: Pick<PageBridge, "command" | "onMaximised">;
}

/** The window's own buttons, where the system draws none. They work over open dialogues. */
export function CaptionButtons({ bridge }: CaptionButtonsProps) {
  const [maximised, setMaximised] = useState(false);
  // What `onMaximised` returns becomes the effect's cleanup, so React ends the old subscription
  // before it subscribes to another bridge and when the group unmounts. Until the first report the
  // middle button reads "Maximise".
  useEffect(() => bridge.onMaximised(setMaximised), [bridge]);
  return (
    <div role="group" aria-label="Window" className={styles.group}>
      <CaptionButton bridge={bridge} command="Minimise" label="Minimise" icon="Minus" />
      <CaptionButton
        bridge={bridge}
        command="ToggleMaximised"
        label={maximised ? "Restore" : "Maximise"}
        icon={maximised ? "CopyRegular" : "Square"}
      />
      <CaptionButton bridge={bridge} command="Close" label="Close" icon="XRegular" />
    </div>
  );
}

interface CaptionButtonProps {
  readonly bridge: Pick<PageBridge, "command">;
  readonly command: CaptionCommand;
  readonly label: string;
  readonly icon: GlyphName;
}

function CaptionButton({ bridge, command, label, icon }: CaptionButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      data-command={command}
      {...FOCUS_AWAY}
      onClick={() => bridge.command(command)}
      className={styles.button}
    >
      <Glyph name={icon} />
    </button>
  );
}
