import type { AppServices } from "../app/app-services.ts";
import { watchAttention } from "../attention/room-attention.ts";
import { type EncryptionOptions, startEncryption } from "../crypto/encryption.ts";
import { personTrust } from "../crypto/person-trust.ts";
import { gifService } from "../gifs/gif-service.ts";
import { gifOperations } from "../gifs/gifs.ts";
import { startInbox } from "../inbox/inbox.ts";
import type { CoreSession } from "../interface.ts";
import { startPeople } from "../people/people.ts";
import { startRooms } from "../rooms/rooms.ts";
import { startSearch } from "../search/search.ts";
import type { Family, SessionContext } from "../session/session-context.ts";
import { startMessages } from "./messages.ts";
import { startStandIn } from "./stand-in.ts";

/** The operations that the session itself answers, in `core-session.ts`. */
type OwnOperation =
  | "userId"
  | "homeserver"
  | "followState"
  | "followSync"
  | "followWaits"
  | "reconnect"
  | "resumeWay"
  | "closeWaitsForBackup"
  | "handOver"
  | "close";

/** What some families need beyond the context. */
interface FamilyNeeds extends Omit<EncryptionOptions, "conversationWith" | "names"> {
  readonly app: AppServices;
}

interface Families extends Family<Omit<CoreSession, OwnOperation>> {
  /** Waits until no message and no status is on its way out that could arrive now, but at most so long. */
  readonly allSettled: (atMostMs: number) => Promise<void>;
}

/**
 * Starts every family of a session, each with what it needs of those before it, and puts their operations together. The
 * compiler sees to it that none is missing.
 */
export function startFamilies(context: SessionContext, { app, ...encryptionOptions }: FamilyNeeds): Families {
  const attention = watchAttention(context);
  const rooms: ReturnType<typeof startRooms> = startRooms(context, attention, {
    recentRooms: app.recentRooms,
    settings: app.settings,
    messagesSettled: (...room) => messages.roomSettled(...room),
  });
  const encryption = startEncryption(context, {
    ...encryptionOptions,
    conversationWith: rooms.operations.openDirectMessage,
    names: rooms.book.names,
  });
  const gifs = gifService(app.gifKey.read, context.closing);
  const messages = startMessages({
    context,
    app,
    gifs,
    book: rooms.book,
    openDirectMessage: rooms.operations.openDirectMessage,
    letIn: rooms.letIn,
    followRecovery: encryption.operations.followRecovery,
  });
  const search = startSearch(context, messages.source, rooms.book, app.settings);
  const people = startPeople(context, rooms.book, personTrust(encryptionOptions.link));
  const standIn = startStandIn(context);
  const inbox = startInbox(context, attention, rooms, messages, people);
  return {
    operations: {
      ...rooms.operations,
      ...encryption.operations,
      ...messages.operations,
      ...search.operations,
      ...gifOperations(context, gifs),
      ...people.operations,
      ...inbox.operations,
      ...standIn.operations,
    },
    async allSettled(atMostMs) {
      await Promise.all([messages.allSettled(atMostMs), people.statusSettled(atMostMs)]);
    },
    async close() {
      inbox.close();
      people.close();
      search.close();
      messages.close();
      encryption.close();
      rooms.close();
      attention.close();
    },
  };
}
