/*
 * Joins the page's stores to a scripted core over a real message channel and counts what they send
 * for many users of the same thing. Readers, faces and the look are tried in turn on one
 * connection. Each count is read only after the port has settled, since requests and answers
 * arrive in later turns of the event loop.
 */
import { AvatarImages } from "../src/common/core/pictures/avatar-images.ts";
import { openPortCore } from "../src/composition/core-port/port-core.ts";
import { LookApplier, type LookMedia } from "../src/composition/renderer/look/look-applier.ts";
import type { PageMessage } from "../src/shared/core-port/port-messages.ts";
import { defaultLookSettings } from "../src/shared/look/look-settings.ts";
import { ScriptedCore } from "../src/testing/scripted-core.ts";
import { atMost, type Figure } from "./figure.ts";

export async function run(): Promise<Figure[]> {
  const host = new ScriptedCore();
  const { port1, port2 } = new MessageChannel();
  const subscribed: string[] = [];
  // Notes the stream of each subscription on its way to the scripted core, which still receives
  // every message.
  port1.onmessage = ({ data }: MessageEvent<PageMessage>) => {
    if (data.type === "subscribe") subscribed.push(data.stream);
    host.receive(data);
  };
  host.connect((message) => port1.postMessage(message));
  const core = openPortCore(port2);
  /** Everything sent so far has been answered once this is: the port keeps its order. */
  const settled = async (): Promise<void> => {
    // Each turn is a full round trip. Several are made because an answer may lead the page to send
    // something more.
    for (let turn = 0; turn < 5; turn += 1) await core.quickReactions(1);
  };
  host
    .answers("quickReactions", [])
    .answers("avatar", new Uint8Array([1]))
    .starts("roomsByName", []);
  host.starts("account", { kind: "SignedIn", userId: "@ada:home", sync: "Running" });

  for (let reader = 0; reader < 1000; reader += 1) core.roomsByName.subscribe(() => {});
  const held = new Set<string>();
  let made = 0;
  // Stands in for the browser's object URLs. What was created and not revoked remains in the set,
  // so its size shows what is left over.
  const urls = {
    create() {
      made += 1;
      held.add(`blob:${made}`);
      return `blob:${made}`;
    },
    revoke: (url: string) => void held.delete(url),
  };
  const avatars = new AvatarImages(core, urls);
  await settled();
  for (let face = 0; face < 500; face += 1) avatars.picture("mxc://home/ada", 40).subscribe(() => {});
  await settled();
  // One picture must be held before the sign-out, or finding none afterwards would prove nothing.
  if (held.size !== 1) throw new Error("the face's picture did not arrive");
  // Read before the sign-out, so that nothing it sets off can change the number.
  const asked = host.sent("avatar").length;
  host.starts("account", { kind: "SignedOut" });
  await settled();

  host.keeps("lookSettings", defaultLookSettings()).answers("lookSheet", "").answers("settingFlag", false);
  host.answers("setSettingFlag", undefined);
  // One query serves all three media features. It matches nothing and no event is dispatched on
  // it, so no sheet can be asked for because of it.
  const query = Object.assign(new EventTarget(), { matches: false });
  const media = { colourScheme: query, forcedColours: query, reducedMotion: query } as unknown as LookMedia;
  const bridge = { setThemeSource() {}, setZoom() {}, setAppIcon() {} };
  new LookApplier(
    core,
    { dataset: {} } as HTMLElement,
    media,
    bridge,
    { install() {} },
    { last: undefined, keep() {} },
  );
  await settled();
  // The sheets asked for at the start are the base, and only what the two switches add is
  // reported.
  const sheets = host.sent("lookSheet").length;
  if (sheets === 0) throw new Error("no look sheet was asked for");
  await core.setSettingFlag("UnderlineLinks", true);
  await core.setSettingFlag("Embeds", false);
  // A sheet asked for because of a switch may still be on its way when the switch itself is
  // answered.
  await settled();

  return [
    atMost("subscriptions for 1,000 readers of a store", subscribed.filter((name) => name === "roomsByName").length, 1),
    atMost("avatar requests for 500 faces of one address and size", asked, 1),
    atMost("object URLs left after a sign-out", held.size, 0),
    atMost("look sheets asked for by unrelated switches", host.sent("lookSheet").length - sheets, 0),
  ];
}
