import { CoreError, reasonOf } from "../shared/core-error.ts";
import { Logger } from "../shared/log.ts";

const log = new Logger("matrix-core/outward");

const inner = new WeakMap<object, object>();

/**
 * An object of the core as the core host sees it. Every failure of its operations leaves as an error whose message is
 * the JSON text of a rejection, since errors of another module's classes mean nothing there. Objects that operations
 * give, a timeline or a follower, go out the same way; plain records, lists and bytes pass as they are.
 */
export function outward<Target extends object>(target: Target): Target {
  const proxy = new Proxy(target, {
    get(_, name) {
      const value: unknown = Reflect.get(target, name, target);
      return typeof value === "function" ? outwardCall(String(name), value.bind(target)) : value;
    },
  });
  inner.set(proxy, target);
  return proxy;
}

/** The core's own object behind one that comes back from outside. */
export function inward<Target extends object>(proxy: Target): Target {
  return (inner.get(proxy) as Target | undefined) ?? proxy;
}

function outwardCall(name: string, call: (...args: unknown[]) => unknown): (...args: unknown[]) => unknown {
  return (...args) => {
    try {
      const answer = call(...args);
      if (!(answer instanceof Promise)) return outwardValue(answer);
      return answer.then(outwardValue, (error: unknown) => {
        throw outwardError(name, error);
      });
    } catch (error) {
      throw outwardError(name, error);
    }
  };
}

function outwardValue(value: unknown): unknown {
  return isObject(value) ? outward(value) : value;
}

/** Whether a value has operations of its own, and is no plain record. */
function isObject(value: unknown): value is object {
  if (typeof value !== "object" || value === null || Array.isArray(value) || ArrayBuffer.isView(value)) return false;
  const prototype = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) return !(value instanceof Map) && !(value instanceof Set);
  return Object.values(value).some((member) => typeof member === "function");
}

function outwardError(operation: string, error: unknown): Error {
  const kind = error instanceof CoreError ? error.kind : "Failed";
  if (kind === "Failed") log.warn("an operation failed", { operation, error, at: originOf(error) });
  return new Error(JSON.stringify({ kind, message: reasonOf(error) }));
}

/** The place in the code where an error arose, for the log. */
function originOf(error: unknown): string | undefined {
  return error instanceof Error ? error.stack?.split("\n")[1]?.trim() : undefined;
}
