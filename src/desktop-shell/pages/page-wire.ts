import type { BridgeObject } from "../../shared/bridge/bridge-object.ts";
import type { Gesture } from "../../shared/shortcuts/shortcut-catalogue.ts";
import type { Bounds } from "../interface.ts";

/**
 * What the shell's two page scripts and the main process agree on. Every page runs both scripts before its own: the
 * object script in the page's world makes the bridge object, and the relay in a world of its own holds the binding to
 * the main process, which the page therefore can't reach.
 */

/** The world of the relay, and the name of its binding there. */
export const RELAY_WORLD = "talvero";
export const BINDING = "talveroToMain";
/** The relay's functions that the main process calls. */
export const RELAY = "talveroRelay";

/** The type of the window message by which the object script hands the relay its end; the page never sees it. */
export const BRIDGE_MESSAGE = "talvero:bridge";

/** The global constant, put before both scripts, that holds what they are told. */
export interface PageSettings {
  readonly bridge: BridgeObject;
  readonly caughtKeys: readonly { readonly action: string; readonly gestures: readonly Gesture[] }[];
  readonly portMessage: string;
  /** Whether the window has no frame of the system's, so that the page says where it is moved and sized. */
  readonly frame: "Own" | "System";
  readonly resizable: boolean;
  /** Stands on the root as `--window-colour`, for the page's ground before its own colours are there. */
  readonly colour?: string | undefined;
}

/** The shell's own channel beside the bridge object's: an address that the page was about to open or go to. */
export const ADDRESS_CHANNEL = "desktop-shell:address";

/** From the bridge object up: an ask carries an id, a send none. */
export interface ChannelMessage {
  readonly channel: string;
  readonly payload: unknown;
  readonly id?: number;
}

/** To the bridge object: the answer of an ask, or a message of a channel. */
export type ChannelReply =
  | { readonly id: number; readonly value: unknown }
  | { readonly id: number; readonly error: string }
  | { readonly channel: string; readonly payload: unknown };

/** The part of the page that moves the window, and what lies in it and doesn't, in the display's pixels. */
export interface BandParts {
  readonly band: Bounds;
  readonly others: readonly Bounds[];
}

/** What the relay tells the main process of the window beside the ports' messages. */
export type PageEvent =
  | { readonly kind: "Started"; readonly pixelRatio: number }
  /** The page draws its first frame, which isn't on the screen yet. */
  | { readonly kind: "Drawing" }
  /** What stands in for the page is drawn by then, or is of no use. */
  | { readonly kind: "StandInDone"; readonly isShown: boolean }
  /** First comes the ground, then what stands on it, or both at once. */
  | { readonly kind: "Painted"; readonly hasContent: boolean }
  | { readonly kind: "CaughtKey"; readonly action: string }
  | { readonly kind: "Focus"; readonly focused: boolean }
  | { readonly kind: "Resized"; readonly pixelRatio: number }
  | { readonly kind: "Band"; readonly parts: BandParts | undefined };

/** The binding's texts by their first letter: an event, a port's text, a piece of long bytes, a port's close. */
export const EVENT = "E";
export const PORT_TEXT = "T";
export const PORT_PIECE = "P";
export const PORT_CLOSED = "C";

/** The port that the bridge object's channels use upwards, whatever its number is for the main process. */
export const CHANNELS_PORT = 0;

/** The relay's side of the ports, as the main process calls it. */
export interface RelayCalls {
  /** Hands the page the end of a new port. */
  openPort(port: number): void;
  /** A text of a port; `channels` says that it is the bridge object's. */
  text(port: number, text: string, channels: boolean): void;
  closePort(port: number): void;
  /** Shows what stands in for the page until its script has run. */
  standIn(text: string): void;
}

/** The length of the parts in which the page fetches long bytes, and where. */
export const PART_LENGTH = 1024 * 1024;
export const PORT_PATH = "/port/";
export const WORKER_PATH = "/port-worker.js";
