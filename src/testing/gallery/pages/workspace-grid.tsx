/*
 * Puts the workspace grid round a content that shows how often it was drawn, so a needless draw
 * can be seen as a higher number. The core's settings all read "Default", and what is written to
 * them is dropped.
 */
import { useLayoutEffect, useRef } from "react";
import type { Core } from "../../../common/core/core.ts";
import { openReaderSettings, type SettingsKeeper } from "../../../common/core/settings/reader-settings-stores.ts";
import { WorkspaceGrid } from "../../../features/shell/workspace/workspace-grid.tsx";

const keeper: Partial<SettingsKeeper> = { setting: async () => "Default", setSetting: async () => {} };
const core = openReaderSettings(keeper as SettingsKeeper) as unknown as Core;

/** Counts how often it is drawn. */
function Content() {
  const output = useRef<HTMLOutputElement>(null);
  const draws = useRef(0);
  // Has no dependency list, so it runs after every draw. It writes to the element directly, since
  // setting state here would cause the next draw and never end.
  useLayoutEffect(() => {
    draws.current += 1;
    if (output.current) output.current.textContent = `drawn ${draws.current}`;
  });
  return <output ref={output} style={{ gridColumn: 3 }} />;
}

/** The workspace's grid round a content that counts its draws. */
export function Page() {
  return (
    <div style={{ height: "100vh" }}>
      <WorkspaceGrid core={core}>
        <Content />
      </WorkspaceGrid>
    </div>
  );
}
