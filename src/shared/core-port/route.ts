/**
 * The objects of the Matrix core that a request can be handed on to. A timeline's key is the request's first argument.
 */
export type Receiver = "session" | "app" | "timeline" | "composer";

/**
 * How the core host answers a request. It hands most of them on: it calls the receiver's operation of the same name
 * with the same arguments (a timeline's and a composer's without the key) and answers what that gives, or "nothing".
 * "at once" marks an operation that has done its work when it returns. The core host has code of its own for the rest.
 */
export type Route =
  | Receiver
  | `${Receiver}, ${"nothing" | "at once"}`
  | "core host"
  /** The core host's own code, which needs the signed-in session. */
  | "core host, in session";

/** What a request answers that gives no value. */
type Nothing = ReturnType<() => void>;

/** The routes that fit an answer. */
type RouteFor<Answer> =
  | Extract<Route, `core host${string}`>
  | ([Answer] extends [Nothing] ? `${Receiver}, ${"nothing" | "at once"}` : Receiver);

/** One route for each request of a family. A family is an interface whose methods are its requests. */
export type Routes<Family> = {
  readonly [Method in keyof Family]: Family[Method] extends (...args: never) => infer Answer ? RouteFor<Answer> : never;
};
