/*
 * Checks that a request left hanging is given up when the app ends, using a local server that
 * takes the request and answers nothing.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { coreFolder } from "../../testing/core-run.ts";

test("a homeserver that never answers does not hold up the app's end", async () => {
  const asked = Promise.withResolvers<void>();
  const server = createServer(() => asked.resolve());
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const folder = coreFolder();
  const app = await folder.open();
  const asking = app.signInWay(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  // The request must be under way first, or endCalls would have nothing to break off.
  await asked.promise;
  app.endCalls();
  await expect(asking).rejects.toThrow("the app ends");
  await folder.remove();
  server.closeAllConnections();
  server.close();
});
