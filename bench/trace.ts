import type { Browser } from "playwright-core";

/** What the engine reports of its own work, as far as the benches read it. */
export interface TraceEvent {
  readonly name: string;
  readonly ph: string;
  readonly pid: number;
  readonly tid: number;
  /** When it began, how long it took, and how long its thread worked at it, in microseconds. */
  readonly ts: number;
  readonly dur?: number;
  readonly tdur?: number;
  readonly args?: {
    readonly name?: string;
    readonly frame_reporter?: { readonly state?: string; readonly affects_smoothness?: boolean };
  };
}

/** Gives what the engine reports in some categories while something happens. */
export async function traced(
  browser: Browser,
  categories: readonly string[],
  act: () => Promise<unknown>,
): Promise<readonly TraceEvent[]> {
  const session = await browser.newBrowserCDPSession();
  const events: TraceEvent[] = [];
  session.on("Tracing.dataCollected", ({ value }) => events.push(...(value as unknown as TraceEvent[])));
  const complete = new Promise((done) => session.once("Tracing.tracingComplete", done));
  const traceConfig = { includedCategories: [...categories], excludedCategories: ["*"] };
  await session.send("Tracing.start", { traceConfig });
  await act();
  await session.send("Tracing.end");
  await complete;
  await session.detach();
  return events;
}
