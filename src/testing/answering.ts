import type { Homeserver } from "../matrix-core/session/homeserver.ts";

/** A homeserver whose requests the test answers itself, whoever makes them. */
export function answering(answers: Partial<Homeserver>): Homeserver {
  const homeserver = { ...answers, until: () => homeserver } as Homeserver;
  return Object.assign(homeserver, { background: homeserver });
}
