import { expect, test } from "vitest";
import { homeserverOver, type Transport } from "./homeserver.ts";

test.each(["..", ".", "../../account/whoami", "a/../../b?c#d", "%2e%2e", "@ada:x"])(
  "no id of a stranger's choosing leads to another endpoint: %s",
  async (id) => {
    const asked: string[] = [];
    const ask = async (path: string) => void asked.push(new URL(`http://x/v3${path}`).pathname);
    const transport = {
      request: (_: string, path: string) => ask(path),
      download: ask,
    } as unknown as Transport;
    const homeserver = homeserverOver(transport, "@me:x");
    await homeserver.profile(id);
    await homeserver.leaveRoom(id);
    await homeserver.mediaFile(`mxc://${id}`);
    await homeserver.mediaFile(`mxc://x/${id}`);
    const [profile, leave, ...files] = asked;
    expect(profile).toMatch(/^\/v3\/profile\/[^/]+$/);
    expect(leave).toMatch(/^\/v3\/rooms\/[^/]+\/leave$/);
    for (const file of files) expect(file).toMatch(/^\/v3\/media\/download\/[^/]+\/[^/]*$/);
  },
);
