import { useEffect, useEffectEvent, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { ZoomAction } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import { WriteChain } from "../../../shared/write-chain.ts";
import { useLookChange } from "../appearance/use-look-change.ts";
import { useLookMarks } from "../appearance/use-look-marks.ts";
import { ACCESSIBILITY_WORDS } from "../failure-words.ts";

const logger = new Logger("features/settings/accessibility/zoom-keys");

/** The next mark in the pressed direction, also from between two marks; none past the last. `marks` rise. */
function steppedZoom(
  action: Exclude<ZoomAction, "ResetZoom">,
  zoom: number,
  marks: readonly number[],
): number | undefined {
  return action === "ZoomIn" ? marks.find((mark) => mark > zoom) : marks.findLast((mark) => mark < zoom);
}

async function usualZoom(core: Pick<Core, "defaultLook">): Promise<number | undefined> {
  try {
    return (await core.defaultLook()).zoom;
  } catch (error) {
    logger.warn("the default zoom could not be read", { error });
    return undefined;
  }
}

interface ZoomKeysProps {
  readonly core: Pick<Core, "setting" | "setSetting" | "lookMarks" | "defaultLook">;
  readonly bridge: Pick<PageBridge, "onZoomPress">;
}

/** Lets the window's zoom keys change the reader's zoom. */
export function ZoomKeys({ core, bridge }: ZoomKeysProps) {
  const marks = useLookMarks(core);
  const change = useLookChange(core, ACCESSIBILITY_WORDS);
  /** The core is asked for the usual zoom: the next press goes on from there. */
  const [presses] = useState(() => new WriteChain());

  const pressed = useEffectEvent((action: ZoomAction) =>
    presses.run(async () => {
      const look = core.setting("lookSettings").snapshot();
      const zoom =
        action === "ResetZoom" ? await usualZoom(core) : look && marks && steppedZoom(action, look.zoom, marks.zooms);
      if (zoom !== undefined) change({ zoom });
    }),
  );
  useEffect(() => bridge.onZoomPress((action) => void pressed(action)), [bridge]);
  return null;
}
