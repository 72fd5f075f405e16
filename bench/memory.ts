import { readdirSync, readFileSync } from "node:fs";

interface FoundProcess {
  readonly id: number;
  readonly command: readonly string[];
  /** By the machine's clock, to the hundredth of a second. */
  readonly startedAt: number;
}

/** A process and all that it started. */
export function processesOf(processId: number): readonly FoundProcess[] {
  const children = new Map<number, FoundProcess[]>();
  const machineStart = Date.now() - 1000 * Number(read("/proc/uptime").split(" ")[0]);
  const found = readdirSync("/proc")
    .map(Number)
    .filter(Boolean)
    .map((id) => {
      const [, parent, ...rest] = read(`/proc/${id}/stat`)
        .replace(/^.*\) /s, "")
        .split(" ");
      const process: FoundProcess = {
        id,
        // A browser writes its words anew, with spaces between them.
        command: read(`/proc/${id}/cmdline`)
          .split(/\0| (?=--)/)
          .filter(Boolean),
        startedAt: machineStart + 10 * Number(rest[17]),
      };
      children.set(Number(parent), [...(children.get(Number(parent)) ?? []), process]);
      return process;
    });
  const tree = found.filter(({ id }) => id === processId);
  for (const { id } of tree) tree.push(...(children.get(id) ?? []));
  return tree;
}

/** What a process and all that it started hold, with memory that several share counted once. */
export function megabytesOf(processId: number): number {
  const kilobytes = processesOf(processId).map(({ id }) =>
    Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${id}/smaps_rollup`))?.[1] ?? 0),
  );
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
