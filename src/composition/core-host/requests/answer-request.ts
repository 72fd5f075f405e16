/*
 * Turns a request's name and arguments into a call and its answer. The route in REQUESTS decides:
 * both "core host" routes run code from ownAnswers, one of them with the signed-in session put in
 * front, while the others call the operation of the same name on the session, the app, a timeline
 * or a composer. The returned function is async, so a refusal thrown on the way reaches the caller
 * as a rejection.
 */
import type { CoreApp } from "../../../matrix-core/interface.ts";
import { REQUESTS, type RequestName } from "../../../shared/core-port/requests.ts";
import type { Receiver, Route } from "../../../shared/core-port/route.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import type { SessionHolder } from "../account/session-holder.ts";
import { refusal } from "../rejection.ts";
import { type Holders, ownAnswers } from "./own-answers.ts";

type Operation = (...args: readonly unknown[]) => unknown;
type Operations = Readonly<Record<string, Operation>>;

export type AnswerRequest = (method: string, args: readonly unknown[]) => Promise<unknown>;

/** What answers the page's requests, each by its route in the table of the core port. */
export function requestAnswerer(account: SessionHolder, app: CoreApp, holders: Holders): AnswerRequest {
  const own = ownAnswers(account, holders) as unknown as Operations;

  // The key matters only to a timeline or composer; for the session and the app it is ignored.
  const receiverOf = (receiver: Receiver, key: unknown): object | Promise<object> => {
    switch (receiver) {
      case "session":
        return account.signedInSession();
      case "app":
        return app;
      case "timeline":
        return holders.timelines.timeline(key as TimelineKey);
      case "composer":
        return holders.timelines.composer(key as TimelineKey);
    }
  };

  return async (method, args) => {
    if (!isRequest(method)) throw refusal("the core host has no such method");
    const route: Route = REQUESTS[method];
    if (route === "core host") return own[method]?.(...args);
    if (route === "core host, in session") return own[method]?.(account.signedInSession(), ...args);

    const [receiver, manner] = route.split(", ") as [Receiver, "nothing" | "at once" | undefined];
    const hasKey = receiver === "timeline" || receiver === "composer";
    const operations = (await receiverOf(receiver, args[0])) as Operations;
    // The key has served to find the receiver, so [key, "item"] arrives there as ["item"].
    const outcome = operations[method]?.(...(hasKey ? args.slice(1) : args));
    // "at once" answers without waiting for the outcome; "nothing" waits, so a failure still
    // rejects, but drops the value.
    if (manner === "at once") return undefined;
    const value = await outcome;
    return manner === "nothing" ? undefined : value;
  };
}

const isRequest = (method: string): method is RequestName => Object.hasOwn(REQUESTS, method);
