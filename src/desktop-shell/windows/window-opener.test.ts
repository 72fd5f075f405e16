import { expect, test } from "vitest";
import type { ProtocolRecord } from "../engine/protocol-link.ts";
import { WindowOpener } from "./window-opener.ts";

test("the engine's first page is the app's also before it has an address; any later one without is closed", async () => {
  const firstAddress = "https://renderer.talvero.invalid/";
  const closed: unknown[] = [];
  let attached: (event: ProtocolRecord) => void = () => undefined;
  const browser = {
    on: (name: string, listener: typeof attached) => {
      if (name === "Target.attachedToTarget") attached = listener;
    },
    call: async () => ({ targetInfo: { url: firstAddress } }),
    post: (method: string, { targetId }: ProtocolRecord) => method === "Target.closeTarget" && closed.push(targetId),
  };
  const link = { browser, session: () => ({ post: () => undefined }) };
  const parts = { link, firstAddress } as unknown;
  await new WindowOpener(parts as ConstructorParameters<typeof WindowOpener>[0]).start();
  for (const targetId of ["first", "later"]) {
    attached({ sessionId: targetId, targetInfo: { type: "page", targetId, url: "" } });
  }
  expect(closed).toEqual(["later"]);
});
