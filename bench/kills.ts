/**
 * `node bench/kills.ts 30` has two people write into encrypted rooms from several devices for thirty minutes, while each
 * device is killed again and again, and tells what was locked, lost or doubled on any of them. It exits 1 where something was.
 */
import { startHomeserver } from "../scripts/homeserver/homeserver.ts";
import { writeWhileKilled } from "../src/testing/killed-writers.ts";

const minutes = Number(process.argv[2] ?? 10);
const homeserver = await startHomeserver();
try {
  const end = Date.now() + minutes * 60_000;
  const { lives, texts, faults } = await writeWhileKilled({
    homeserver: homeserver.address,
    devices: 3,
    rooms: 2,
    pauseMs: 1000,
    // Each of them is read at the end.
    livesOfDevice: 100,
    isDone: () => Date.now() > end,
  });
  console.log([`${texts} texts in ${lives} lives, ${faults.length} faults`, ...faults].join("\n"));
  process.exitCode = faults.length > 0 ? 1 : 0;
} finally {
  await homeserver.stop();
}
