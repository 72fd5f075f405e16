import { expect, test } from "vitest";
import { homeserverOver, type Transport } from "./homeserver.ts";

test.each(["..", ".", "../../account/whoami", "a/../../b?c#d", "%2e%2e", "@ada:x"])(
  "no id of a stranger's choosing leads to another endpoint: %s",
  async (id) => {
    const asked: string[] = [];
    const ask = async (path: string) => {
      asked.push(new URL(`http://x/v3${path}`).pathname);
      return {};
    };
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
    for (const file of files) expect(file).toMatch(/^\/v3\/download\/[^/]+\/[^/]*$/);
  },
);

test.each([null, ""])("nothing follows a page whose next one is written as %j", async (none) => {
  const request = async () => ({ next_batch: none, next_token: none, end: none });
  const homeserver = homeserverOver({ request } as unknown as Transport, "@me:x");
  const pages = await Promise.all([
    homeserver.relations("!room", "$event", "m.thread"),
    homeserver.threads("!room"),
    homeserver.notifications(),
    homeserver.messages("!room", { dir: "b" }),
    homeserver.publicRooms({}),
    homeserver.hierarchy("!space"),
  ]);
  for (const page of pages) expect(Object.keys(page)).not.toContainEqual(expect.stringMatching(/next|end/));
});
