import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../core.ts";

const logger = new Logger("common/core/people/profile-scope");

/** Tells the core whose profiles are on show, so that it follows their presence. */
export class ProfileScopeRegistry {
  readonly #core: Core;
  readonly #shown = new Map<object, UserId>();
  #named: ReadonlySet<UserId> = new Set();

  constructor(core: Core) {
    this.#core = core;
  }

  /** Whom a host shows now, if anybody. A host is any object of its own, such as a card's ref. */
  show(host: object, userId: UserId | undefined): void {
    if (userId === undefined) this.#shown.delete(host);
    else this.#shown.set(host, userId);
    const people = new Set(this.#shown.values());
    if (people.size === this.#named.size && people.isSubsetOf(this.#named)) return;
    this.#named = people;
    this.#core
      .watchPresence("Profile", [...people])
      .catch((error) => logger.warn("the profile scope could not be named", { error }));
  }
}
