import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { type MatrixEvent, text } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import type { CryptoLayer } from "./crypto-layer.ts";

const log = new Logger("matrix-core/crypto/key-backup");

/**
 * A device hands a new message's key to the backup some seconds later. Whoever signs in meanwhile finds it there only when
 * they ask again, which is worth the while for messages that are not older than this.
 */
const RECENT_MS = 10 * 60_000;
const ASKED_AGAIN_AFTER_MS = [6000, 10_000, 60_000];

/** What this device hands to the key backup, and asks of it. */
interface KeyBackup {
  /** Asks for the key of an event. */
  askFor(roomId: string, event: MatrixEvent): void;
  hasKeysToBackUp(): Promise<boolean>;
  /** Hands over what is not backed up yet, as far as the time allows. */
  backUpKeys(limitMs: number): Promise<void>;
}

export function openKeyBackup(layer: Pick<CryptoLayer, "crypto" | "opened">, closing: AbortSignal): KeyBackup {
  const askedAgain = new Set<string>();

  const ask = async (roomId: string, { content, origin_server_ts }: MatrixEvent): Promise<void> => {
    const session = text(content.session_id);
    if (session === undefined) return;
    const { perSessionBackupDownloader } = await layer.crypto();
    perSessionBackupDownloader.onDecryptionKeyMissingError(roomId, session);
    if (askedAgain.has(session) || Date.now() - origin_server_ts > RECENT_MS) return;
    askedAgain.add(session);
    for (const ms of ASKED_AGAIN_AFTER_MS) {
      await pause(ms, closing);
      if (closing.aborted) return;
      perSessionBackupDownloader.onDecryptionKeyMissingError(roomId, session);
    }
  };

  const hasKeysToBackUp = async (): Promise<boolean> => {
    const crypto = await layer.opened();
    if (!crypto || (await crypto.getActiveSessionBackupVersion()) === null) return false;
    const { total, backedUp } = await crypto.olmMachine.roomKeyCounts();
    return total > backedUp;
  };

  /**
   * The library looks for the backup as it opens, and takes it that there is none where it can't reach the homeserver just then.
   * The keys from since would go with the device when the reader signs out.
   */
  const findBackup = async (): Promise<void> => {
    const crypto = await layer.opened();
    if (!crypto || (await crypto.getActiveSessionBackupVersion()) !== null) return;
    const { decryptionKey } = await crypto.olmMachine.getBackupKeys();
    const { total, backedUp } = await crypto.olmMachine.roomKeyCounts();
    if (decryptionKey && total > backedUp) await crypto.checkKeyBackupAndEnable();
  };

  return {
    askFor(roomId, event) {
      ask(roomId, event).catch((error: unknown) => log.warn("a key could not be asked for", { error }));
    },
    hasKeysToBackUp,
    async backUpKeys(limitMs) {
      let isLate = false;
      const upload = async (): Promise<void> => {
        await findBackup();
        if (!(await hasKeysToBackUp())) return;
        const { olmMachine, outgoingRequestProcessor } = await layer.crypto();
        while (!isLate) {
          const request = await olmMachine.backupRoomKeys();
          if (!request) return;
          await outgoingRequestProcessor.makeOutgoingRequest(request);
        }
      };
      const done = upload().catch((error: unknown) => log.warn("the last keys were not backed up", { error }));
      isLate = !(await within(limitMs, done));
    },
  };
}
