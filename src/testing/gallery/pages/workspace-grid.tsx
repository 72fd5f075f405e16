import { useLayoutEffect, useRef } from "react";
import type { ChannelListWidth, Core } from "../../../common/core/core.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import { WorkspaceGrid } from "../../../features/shell/workspace/workspace-grid.tsx";

const channelListWidth = new ValueStore<ChannelListWidth>({ kind: "Default" });
const core = {
  channelListWidth,
  setChannelListWidth: async (width?: number) => {
    channelListWidth.set(width === undefined ? { kind: "Default" } : { kind: "Stored", width });
  },
} as unknown as Core;

/** Counts how often it is drawn. */
function Content() {
  const output = useRef<HTMLOutputElement>(null);
  const draws = useRef(0);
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
