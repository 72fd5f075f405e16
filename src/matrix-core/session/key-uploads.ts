import { atOnce } from "../at-once.ts";
import { type Content, count, record, text } from "../matrix-event.ts";
import { pathOf } from "./request-nature.ts";

const isKeyUpload = (resource: Parameters<typeof fetch>[0]): boolean => pathOf(resource).endsWith("/keys/upload");

/** So often a new device's first one-time keys go up, where none of them arrive. */
const MOST_TRIES = 5;

const oneTimeKeysIn = (upload: string): readonly string[] =>
  Object.keys(record(JSON.parse(upload).one_time_keys) ?? {});

/** Whether the homeserver answers an upload that it has no one-time key of the device. */
async function hasNone(answer: Response): Promise<boolean> {
  const counts = record(record(await answer.json().catch(() => undefined))?.one_time_key_counts);
  return counts !== undefined && (count(counts.signed_curve25519) ?? 0) === 0;
}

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
      if (tookNothing) this.#forget(upload);
      return answer;
    };
  }

  /**
   * Requests by `send`, which are over these keys, of which a new device's first upload goes out in two: the keys to write to it
   * with, and once the homeserver has them what tells others of it. Whoever asks in between has nothing to write with, and asks
   * no more for long. Of a device that nobody knows no key was given away: those that never arrived go up again.
   */
  firstOnesFirst(send: typeof fetch): typeof fetch {
    const inTurn = atOnce(1);
    const sendInTwo = async (
      resource: Parameters<typeof fetch>[0],
      init: RequestInit | undefined,
      { device_keys, ...keys }: Content,
    ): Promise<Response> => {
      const upload = { ...init, body: JSON.stringify(keys) };
      for (let tries = 1; ; tries += 1) {
        const answer = await send(resource, upload);
        // The library sends all of it again.
        if (answer.status >= 500 || answer.status === 429) return answer;
        if (!answer.ok) {
          await answer.body?.cancel();
          return send(resource, init);
        }
        if (!(await hasNone(answer)) || tries === MOST_TRIES) break;
        this.#forget(upload.body);
      }
      return send(resource, { ...init, body: JSON.stringify({ device_keys }) });
    };
    return async (resource, init) => {
      const body: Content = isKeyUpload(resource) ? JSON.parse(text(init?.body) ?? "{}") : {};
      if (!body.device_keys || !body.one_time_keys) return send(resource, init);
      // Beside another one it would find no keys there, and send again what is given away by then.
      return inTurn(() => sendInTwo(resource, init, body));
    };
  }

  #forget(upload: string): void {
    for (const key of oneTimeKeysIn(upload)) this.#sent.delete(key);
  }

  #unsent(upload: string): string {
    if (oneTimeKeysIn(upload).some((key) => this.#sent.has(key))) {
      return JSON.stringify({ ...JSON.parse(upload), one_time_keys: {} });
    }
    this.mayBeSent(upload);
    return upload;
  }
}
