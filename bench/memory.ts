import { readdirSync, readFileSync } from "node:fs";

/** What a process and all that it started hold, with memory that several share counted once. */
export function megabytesOf(processId: number): number {
  const children = new Map<number, number[]>();
  for (const id of readdirSync("/proc").map(Number).filter(Boolean)) {
    const parent = Number(/\) \S (\d+)/.exec(read(`/proc/${id}/stat`))?.[1]);
    children.set(parent, [...(children.get(parent) ?? []), id]);
  }
  const holding = [processId];
  for (const id of holding) holding.push(...(children.get(id) ?? []));
  const kilobytes = holding.map((id) => Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${id}/smaps_rollup`))?.[1] ?? 0));
  return kilobytes.reduce((sum, each) => sum + each, 0) / 1024;
}

/** A process may end at any moment. */
function read(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
