import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { PersonPresence } from "../../shared/core-port/people.ts";
import type { ReadableStore, Source } from "./readable-store.ts";
import { Subscribers } from "./subscribers.ts";

type People = ReadonlyMap<UserId, PersonPresence>;

/** Everybody's latest presence, from a stream that tells of one person at a time. It is empty while nobody reads it. */
export class PresenceStore implements ReadableStore<People> {
  #people: People = new Map();
  readonly #subscribers: Subscribers<PersonPresence>;
  readonly subscribe: ReadableStore<People>["subscribe"];

  constructor(source: Source<PersonPresence>) {
    this.#subscribers = new Subscribers(source, this.receive, () => {
      this.#people = new Map();
    });
    this.subscribe = this.#subscribers.add;
  }

  readonly snapshot = (): People => this.#people;

  readonly receive = (person: PersonPresence): void => {
    this.#people = new Map(this.#people).set(person.userId, person);
    this.#subscribers.notify();
  };
}
