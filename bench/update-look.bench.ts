import { mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { pack } from "../scripts/pack.ts";
import { openSecretStore } from "../src/matrix-core/secrets/secret-store.ts";
import { openTestDesktop } from "../src/testing/desktop.ts";
import { newFeedKey, openInstallPlace } from "../src/testing/install-place.ts";
import { until } from "../src/testing/shell-run.ts";
import { type ColdStart, startInstalled } from "./cold-start.ts";
import { medianOf } from "./cold-starts.ts";
import { atMost, type Figure } from "./figure.ts";
import { preparedReader } from "./prepared-reader.ts";

/** The figure is the difference of two medians, and each start differs from the next by a tenth. */
const STARTS = 15;

/** The starts of an installed copy that look for a newer version, beside those of one that has no update server. */
export async function run(): Promise<Figure[]> {
  process.env.TALVERO_E2E = "1";
  const reader = await preparedReader();
  delete process.env.TALVERO_E2E;
  const folder = mkdtempSync("/dev/shm/talvero-update-look-");
  const desktop = await openTestDesktop("openbox", "1600x1000", folder);
  Object.assign(process.env, desktop.environment);
  const place = openInstallPlace(folder, desktop);
  const feed = join(folder, "feed");
  let looks = 0;
  const server = createServer((request, response) => {
    looks += 1;
    response.end(readFileSync(join(feed, request.url?.split("/").at(-1) ?? "")));
  });
  await new Promise<void>((listens) => server.listen(0, "127.0.0.1", listens));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The quickest packing.
  process.env.XZ_OPT = "-0";
  const installer = await pack({
    version: "1.0.0",
    folder: feed,
    feed: { server: address, channel: "stable", key: newFeedKey() },
  });
  reader.copyData(place.userData);
  await moveSecrets(join(place.userData, "test-secrets.json"));
  await startInstalled(installer, place, folder);

  const home = join(folder, "data/talvero");
  const settings = join(home, readlinkSync(join(home, "current")), "package.json");
  const looking = readFileSync(settings, "utf8");
  const plain = JSON.stringify({ ...JSON.parse(looking), updates: undefined });
  const starts: Record<"looking" | "plain", ColdStart[]> = { looking: [], plain: [] };
  looks = 0;
  for (let time = 0; time < STARTS; time += 1) {
    writeFileSync(settings, plain);
    starts.plain.push(await startInstalled(place.launcher, place, folder));
    writeFileSync(settings, looking);
    starts.looking.push(await startInstalled(place.launcher, place, folder));
  }
  if (looks !== STARTS) throw new Error(`the feed was read ${looks} times in ${STARTS} starts`);
  place.close();
  reader.close();
  server.close();
  // Before the display takes its own file away, which would end the removal early.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  desktop.close();
  const later = medianOf(starts.looking, "rooms' list") - medianOf(starts.plain, "rooms' list");
  return [atMost("main window, later than without the look", later, 300, "ms")];
}

/** An installed copy has its secrets in the keyring, and the prepared reader theirs in a file. */
async function moveSecrets(file: string): Promise<void> {
  const store = openSecretStore("Talvero", "");
  const isOpen = (): Promise<boolean> =>
    store.check().then(
      () => true,
      () => false,
    );
  await until("the keyring", isOpen);
  for (const [name, secret] of Object.entries(JSON.parse(readFileSync(file, "utf8")) as Record<string, string>))
    await store.write(name, Buffer.from(secret, "base64"));
}
