import { record, text } from "../matrix-event.ts";
import { pathOf } from "./request-nature.ts";

const isKeyUpload = (resource: Parameters<typeof fetch>[0]): boolean => pathOf(resource).endsWith("/keys/upload");

/**
 * Requests by `send`, of which a new device's first upload of keys goes out in two: those to write to it with, and then what
 * tells others of it. Homeservers take in the second one first where they come together. Whoever asks in between has nothing
 * to write with, and asks no more for long.
 */
export const firstKeysFirst =
  (send: typeof fetch): typeof fetch =>
  async (resource, init) => {
    const { device_keys, ...keys } = isKeyUpload(resource) ? JSON.parse(text(init?.body) ?? "{}") : {};
    if (!device_keys || !keys.one_time_keys) return send(resource, init);
    const answer = await send(resource, { ...init, body: JSON.stringify(keys) });
    await answer.body?.cancel();
    return send(resource, answer.ok ? { ...init, body: JSON.stringify({ device_keys }) } : init);
  };

const oneTimeKeysIn = (upload: string): readonly string[] =>
  Object.keys(record(JSON.parse(upload).one_time_keys) ?? {});

/**
 * Has each one-time key of a device go up once. Where the answer to an upload is lost, the homeserver may have its keys, and may
 * have given one away: coming again, it would be given to a second device, and what one of the two writes could not be read. So
 * the upload goes on without them. Its answer tells how many there are, and new ones make up for those that never arrived.
 */
export class OneTimeKeys {
  /** Those that the homeserver may have. */
  readonly #sent = new Set<string>();

  /** An earlier run may have sent these. */
  mayBeSent(upload: string): void {
    for (const key of oneTimeKeysIn(upload)) this.#sent.add(key);
  }

  /** Requests by `send`, where an upload has only those of its one-time keys that have yet to go up. */
  over(send: typeof fetch): typeof fetch {
    return async (resource, init) => {
      if (!isKeyUpload(resource)) return send(resource, init);
      const upload = this.#unsent(String(init?.body));
      const answer = await send(resource, { ...init, body: upload });
      const tookNothing = answer.status >= 400 && answer.status < 500;
      if (tookNothing) for (const key of oneTimeKeysIn(upload)) this.#sent.delete(key);
      return answer;
    };
  }

  #unsent(upload: string): string {
    if (oneTimeKeysIn(upload).some((key) => this.#sent.has(key))) {
      return JSON.stringify({ ...JSON.parse(upload), one_time_keys: {} });
    }
    this.mayBeSent(upload);
    return upload;
  }
}
