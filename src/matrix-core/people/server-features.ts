import { Logger } from "../../shared/log.ts";
import { type Content, record, texts } from "../matrix-event.ts";
import { whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";

const log = new Logger("matrix-core/people/server-features");

const KEPT = "people/server-features";

/** What the homeserver lets people do with their profiles and statuses. */
export interface ServerFeatures {
  /** It tells people's presence. */
  readonly presence: boolean;
  readonly canChangeName: boolean;
  readonly canChangeAvatar: boolean;
  /** Profiles take fields beyond the name and the picture. */
  readonly profileFields: boolean;
}

const ASSUMED: ServerFeatures = { presence: true, canChangeName: true, canChangeAvatar: true, profileFields: false };

/** What was last heard of the homeserver's features, for the time until it answers. */
export function knownFeatures({ rooms }: SessionContext): ServerFeatures {
  return { ...ASSUMED, ...rooms.kept<Partial<ServerFeatures>>(KEPT) };
}

/** Asks the homeserver, once it has seen this device: a server that keeps presence says then that the reader is here. */
export async function readFeatures(context: SessionContext, isVisible: boolean): Promise<ServerFeatures> {
  const { homeserver, rooms, userId } = context;
  const before = knownFeatures(context);
  const [capabilities, presence] = await Promise.all([
    homeserver
      .capabilities()
      .catch(whereNotOffered(() => ({ capabilities: {} })))
      .then(({ capabilities }) => record(capabilities) ?? {}),
    isVisible
      ? homeserver
          .presence(userId)
          .then((own) => own.presence !== "offline" || own.last_active_ago !== undefined)
          .catch(whereRefused(["NotOffered", "Forbidden"], () => false))
          .catch((error: unknown) => {
            log.debug("the homeserver told no presence", { error });
            return before.presence;
          })
      : before.presence,
  ]);
  const features: ServerFeatures = {
    presence,
    canChangeName: mayWrite(capabilities, "displayname", "m.set_displayname"),
    canChangeAvatar: mayWrite(capabilities, "avatar_url", "m.set_avatar_url"),
    profileFields: mayWrite(capabilities, "org.matrix.msc4426.status", undefined),
  };
  rooms.keep(KEPT, features);
  return features;
}

/** Newer servers tell their profile fields in one place; older ones have a capability for each. */
function mayWrite(capabilities: Content, field: string, olderName: string | undefined): boolean {
  const fields = record(capabilities["m.profile_fields"]) ?? record(capabilities["uk.tcpip.msc4133.profile_fields"]);
  const older = olderName === undefined ? undefined : record(capabilities[olderName])?.enabled;
  if (!fields) return olderName !== undefined && older !== false;
  if (fields.enabled === false || older === false) return false;
  if (Array.isArray(fields.allowed)) return texts(fields.allowed).includes(field);
  return !texts(fields.disallowed).includes(field);
}
