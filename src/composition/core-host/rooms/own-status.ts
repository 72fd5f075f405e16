/*
 * Copies the core's own status for the page and rebuilds its panel line, so that a Custom line
 * carries just `custom`, a Status line just `status`, and a UserId line nothing beyond its kind.
 */
import type { CoreOwnStatus, Loose } from "../../../matrix-core/interface.ts";
import type { OwnStatus, PanelLine } from "../../../shared/core-port/people.ts";
import { demanded } from "../demanded.ts";

export function fromOwnStatus(status: CoreOwnStatus): OwnStatus {
  return { ...status, panelLine: fromPanelLine(status.panelLine) };
}

function fromPanelLine({ kind, custom, status }: Loose<PanelLine>): PanelLine {
  switch (kind) {
    case "Custom":
      return { kind, custom: demanded(custom, "a Custom panel line carries no custom status") };
    case "Status":
      return { kind, status: demanded(status, "a Status panel line carries no status") };
    case "UserId":
      return { kind };
  }
}
