/*
 * Posts a run of messages at a bare event target used as the window, and checks that
 * `corePortArrival` passes over the unfit ones and resolves with the first that has the right
 * source, type and port.
 */
import { expect, test } from "vitest";
import { corePortArrival } from "./port-arrival.ts";

test("the core port is the first one that the page's own window hands over", async () => {
  const window = new EventTarget() as Window;
  const post = (message: { data?: unknown; source?: unknown; ports?: unknown[] }): void => {
    window.dispatchEvent(Object.assign(new Event("message"), { source: window, ports: [], ...message }));
  };
  const port = corePortArrival(window);
  const data = { type: "talvero:core-port" };
  post({ data: "talvero:core-port", ports: ["a text's"] });
  post({ data: null, ports: ["nothing's"] });
  post({ data: { kind: "other" }, ports: ["another's"] });
  post({ data });
  // Right in type and port, so the foreign source alone must rule it out.
  post({ data, ports: ["a frame's"], source: {} });
  post({ data, ports: ["the page's"] });
  post({ data, ports: ["a later one"] });
  expect(await port).toBe("the page's");
});
