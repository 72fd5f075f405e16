import { reasonOf } from "../../shared/core-error.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { childPort, type FedPort } from "../child/child-port.ts";
import type { ProtocolLink, ProtocolRecord, ProtocolSession } from "../engine/protocol-link.ts";
import type { AppPage, PortEnd, ProcessEnd, Stop } from "../interface.ts";
import type { PortRelay } from "../ports/port-relay.ts";
import {
  ADDRESS_CHANNEL,
  BINDING,
  CHANNELS_PORT,
  type ChannelMessage,
  type ChannelReply,
  EVENT,
  type PageEvent,
  type PageSettings,
  PORT_CLOSED,
  PORT_PIECE,
  PORT_TEXT,
  RELAY,
  RELAY_WORLD,
  type RelayCalls,
} from "./page-wire.ts";

const log = new Logger("desktop-shell/pages/app-page");

/** How often a crashed page is loaded again within `CRASH_SPAN_MS`; one that still crashes is given up. */
const CRASHES_MENDED = 3;
const CRASH_SPAN_MS = 60_000;

/** The scripts that every page runs before its own. */
export interface PageScripts {
  readonly object: string;
  readonly relay: string;
}

/** The document that a page shows now. */
interface Document {
  readonly context: number;
  readonly channels: FedPort;
  readonly channelsPort: number;
  /** Scripts that call the relay, until all that this turn brings is there. */
  readonly calls: string[];
  corePort?: number;
}

/** Writes an argument into a script. A port's text is JSON, so no line breaks in it, and what stands there most stays as it is. */
const literalOf = (value: number | string | boolean): string =>
  typeof value === "string" ? `'${value.replace(/[\\']/g, "\\$&")}'` : `${value}`;

/** The main process's side of a window's page: its channels, its port, and what it tells of the window. */
export class ShellPage implements AppPage {
  readonly #link: ProtocolLink;
  readonly #relay: PortRelay;
  readonly #answers = new Map<string, (payload: unknown) => unknown>();
  readonly #sends = new Map<string, Listeners<[payload: unknown]>>();
  readonly #documents = new Listeners<[]>();
  readonly #addresses = new Listeners<[url: string]>();
  readonly #caughtKeys = new Listeners<[action: string]>();
  readonly #crashes = new Listeners<[end: ProcessEnd]>();
  readonly #events = new Listeners<[event: PageEvent]>();
  readonly #crashTimes: number[] = [];
  readonly #givenUp = new Listeners<[]>();
  #session: ProtocolSession | undefined;
  #document: Document | undefined;
  /** The relay's contexts in the main frame: only what comes from them is heard. */
  readonly #contexts = new Set<number>();

  constructor(link: ProtocolLink, relay: PortRelay) {
    this.#link = link;
    this.#relay = relay;
    this.onSend(ADDRESS_CHANNEL, (url) => typeof url === "string" && this.leavesFor(url));
  }

  answer(channel: string, answer: (payload: unknown) => unknown): Stop {
    this.#answers.set(channel, answer);
    return () => this.#answers.delete(channel);
  }

  onSend(channel: string, listener: (payload: unknown) => void): Stop {
    const listeners = this.#sends.get(channel) ?? new Listeners();
    this.#sends.set(channel, listeners);
    return listeners.add(listener);
  }

  onCaughtKey(listener: (action: string) => void): Stop {
    return this.#caughtKeys.add(listener);
  }

  onDocument(listener: () => void): Stop {
    return this.#documents.add(listener);
  }

  onAddress(listener: (url: string) => void): Stop {
    return this.#addresses.add(listener);
  }

  onCrashed(listener: (end: ProcessEnd) => void): Stop {
    return this.#crashes.add(listener);
  }

  /** The page crashes again and again, and isn't loaded any more. */
  onGivenUp(listener: () => void): Stop {
    return this.#givenUp.add(listener);
  }

  /** What the page tells of its window. */
  onEvent(listener: (event: PageEvent) => void): Stop {
    return this.#events.add(listener);
  }

  tell(channel: string, payload: unknown): void {
    this.#document?.channels.port.post({ channel, payload } satisfies ChannelReply);
  }

  givePort(end: PortEnd): void {
    const document = this.#document;
    if (document === undefined) {
      this.#relay.close(end.port, "Page");
      return;
    }
    if (document.corePort !== undefined) this.#relay.close(document.corePort, "Page");
    document.corePort = end.port;
    this.#callRelay(document, "openPort", end.port);
    this.#relay.joinPage(end.port, {
      text: (text) => this.#callRelay(document, "text", end.port, text, false),
      closed: () => this.#callRelay(document, "closePort", end.port),
    });
  }

  /** Shows the window as it was left, until the page's own script has drawn something. */
  showStandIn(text: string): void {
    if (this.#document !== undefined) this.#callRelay(this.#document, "standIn", text);
  }

  leavesFor(url: string): void {
    this.#addresses.tell(url);
  }

  /** Runs a function's text in the relay's world, as if the reader had just pressed something. */
  async call(functionText: string, ...args: readonly string[]): Promise<ProtocolRecord> {
    if (this.#session === undefined || this.#document === undefined) throw new Error("the page isn't loaded");
    const { result, exceptionDetails } = await this.#session.call("Runtime.callFunctionOn", {
      functionDeclaration: functionText,
      executionContextId: this.#document.context,
      arguments: args.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails === undefined) return result.value;
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  /**
   * Takes the page's session while the engine still holds the page back, and lets it load. A document that is asked for once
   * this has completed runs the scripts; one that is asked for before does so unless the page's process is busy.
   */
  async attach(session: ProtocolSession, frame: string, scripts: PageScripts, settings: PageSettings): Promise<void> {
    this.#session = session;
    session.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.name === RELAY_WORLD && context.auxData?.frameId === frame) this.#contexts.add(context.id);
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => this.#forget(executionContextId));
    session.on("Runtime.executionContextsCleared", () => this.#forget(undefined));
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name === BINDING && this.#contexts.has(executionContextId)) this.#take(payload, executionContextId);
    });
    session.on("Page.loadEventFired", () => {
      // Leaving a page raises its question only after the reader has touched it; this counts as a touch.
      session.post("Runtime.evaluate", { expression: "0", userGesture: true });
    });
    session.on("Inspector.targetCrashed", () => this.#crashed());

    const withSettings = (script: string): string => `{const SHELL_PAGE=${JSON.stringify(settings)};\n${script}\n}`;
    const objectScript = withSettings(scripts.object);
    this.#guardFrames(session, objectScript);
    session.post("Page.enable");
    session.post("Runtime.enable");
    // Nobody reads the engine's own record of where each error was made, which slows all scripts down.
    session.post("Runtime.setMaxCallStackSizeToCapture", { size: 0 });
    session.post("Runtime.addBinding", { name: BINDING, executionContextName: RELAY_WORLD });
    session.post("Page.addScriptToEvaluateOnNewDocument", {
      source: withSettings(scripts.relay),
      worldName: RELAY_WORLD,
    });
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: objectScript });
    await session.call("Runtime.runIfWaitingForDebugger");
  }

  /** Has the engine collect at once what the page needs no more. */
  clearUp(): void {
    this.#session?.post("HeapProfiler.collectGarbage");
  }

  /** Ends the page's ports; its window has closed. */
  close(): void {
    this.#replaceDocument(undefined);
  }

  /** Frames of other origins run apart from the page: they get the script too, which there only guards keys and drops. */
  #guardFrames(session: ProtocolSession, script: string): void {
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const frame = this.#link.session(sessionId);
      if (targetInfo.type === "iframe") {
        this.#guardFrames(frame, script);
        frame.on("Page.windowOpen", ({ url }) => this.leavesFor(url));
        frame.post("Page.enable");
        frame.post("Page.addScriptToEvaluateOnNewDocument", { source: script });
      }
      frame.post("Runtime.runIfWaitingForDebugger");
    });
    session.on("Target.detachedFromTarget", ({ sessionId }) => this.#link.drop(sessionId));
    // Workers are held back with the frames, whether asked for or not, and so have to be let go here.
    const filter = [{ type: "iframe" }, { type: "worker" }];
    session.post("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter });
  }

  #forget(context: number | undefined): void {
    if (context === undefined) this.#contexts.clear();
    else this.#contexts.delete(context);
    if (context === undefined || this.#document?.context === context) this.#replaceDocument(undefined);
  }

  #replaceDocument(document: Document | undefined): void {
    const old = this.#document;
    this.#document = document;
    if (old === undefined) return;
    this.#relay.close(old.channelsPort, "Page");
    if (old.corePort !== undefined) this.#relay.close(old.corePort, "Page");
  }

  #take(payload: string, context: number): void {
    const kind = payload[0];
    if (kind === EVENT) {
      const event = JSON.parse(payload.slice(1)) as PageEvent;
      if (event.kind === "Started") {
        this.#replaceDocument(this.#openDocument(context));
        this.#documents.tell();
      }
      if (event.kind === "CaughtKey") this.#caughtKeys.tell(event.action);
      this.#events.tell(event);
      return;
    }
    const document = this.#document;
    if (document?.context !== context) return;
    const [, number = "", rest = ""] = /^.(\d+):?(.*)$/s.exec(payload) ?? [];
    const port = Number(number) === CHANNELS_PORT ? document.channelsPort : Number(number);
    if (port !== document.channelsPort && port !== document.corePort) return;
    if (kind === PORT_TEXT) this.#relay.toChild({ kind: "PortText", port, text: rest });
    else if (kind === PORT_CLOSED) this.#relay.close(port, "Page");
    else if (kind === PORT_PIECE) {
      const end = rest.indexOf(":");
      this.#relay.toChild({ kind: "PortPiece", port, id: Number(rest.slice(0, end)), piece: rest.slice(end + 1) });
    }
  }

  /** The channels are a port like the core's, whose other end is here. */
  #openDocument(context: number): Document {
    const { port } = this.#relay.newPorts().page;
    const channels = childPort(
      port,
      (message) => message.kind === "PortText" && this.#relay.toPage(port, message.text, message.long),
      () => undefined,
    );
    const document: Document = { context, channels, channelsPort: port, calls: [] };
    this.#relay.joinChild(port, (message) => {
      if (message.kind === "PortText") channels.takeText(message.text);
      else if (message.kind === "PortPiece") channels.takePiece(message.id, message.piece);
      else if (message.kind === "PortClosed") channels.end();
    });
    this.#relay.joinPage(port, {
      text: (text) => this.#callRelay(document, "text", port, text, true),
      closed: () => undefined,
    });
    channels.port.listen(
      (message) => void this.#serve(message as ChannelMessage, channels),
      () => undefined,
    );
    return document;
  }

  async #serve({ channel, payload, id }: ChannelMessage, { port }: FedPort): Promise<void> {
    try {
      if (id === undefined) {
        this.#sends.get(channel)?.tell(payload);
        return;
      }
      const answer = this.#answers.get(channel);
      if (answer === undefined) throw new Error(`nobody answers ${channel}`);
      port.post({ id, value: await answer(payload) } satisfies ChannelReply);
    } catch (error) {
      if (id === undefined) log.error("a page's message could not be taken", { channel, error });
      else port.post({ id, error: reasonOf(error) } satisfies ChannelReply);
    }
  }

  #callRelay<Name extends keyof RelayCalls>(
    document: Document,
    name: Name,
    ...args: Parameters<RelayCalls[Name]>
  ): void {
    const { calls, context } = document;
    // The engine would write the arguments of a called function anew, letter by letter, while the page waits.
    calls.push(`${RELAY}.${name}(${args.map(literalOf).join()})`);
    if (calls.length > 1) return;
    // Answers come in dozens when a page opens: together they cost the engine hardly more than one, and are drawn at once.
    queueMicrotask(() => {
      const expression = calls.splice(0).join(";");
      if (this.#document === document)
        this.#session?.post("Runtime.evaluate", { expression, contextId: context, silent: true });
    });
  }

  #crashed(): void {
    this.#forget(undefined);
    this.#crashes.tell({ type: "Renderer", name: "the page", reason: "crashed", exitCode: 1 });
    const now = performance.now();
    this.#crashTimes.push(now);
    const recent = this.#crashTimes.filter((time) => now - time < CRASH_SPAN_MS);
    if (recent.length <= CRASHES_MENDED) {
      this.#session?.post("Page.reload");
      return;
    }
    log.error("the page keeps crashing and is not loaded again");
    this.#givenUp.tell();
  }
}
