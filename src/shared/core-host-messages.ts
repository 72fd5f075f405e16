import type { FileSource } from "./bridge/payloads.ts";
import type { Rejection } from "./core-error.ts";
import type { EventId, RoomId, SpaceId } from "./core-port/identifiers.ts";
import type { AppIconChoice, ColourTheme, DarkThemeChoice, ThemeChoice } from "./core-port/settings.ts";

/** What the main process tells and asks the core host. The asks are numbered from 1 upward in one sequence. */
export type ToCoreHost =
  /** Comes with the port of the first page. */
  | ({ readonly type: "start" } & CoreHostStart)
  /** Comes with the port of a newly loaded page, which replaces the one before. */
  | { readonly type: "port" }
  | { readonly type: "saveFile"; readonly id: number; readonly source: FileSource; readonly path: string }
  | {
      readonly type: "alertReply";
      readonly id: number;
      readonly roomId: RoomId;
      readonly eventId: EventId;
      readonly markdown: string;
    }
  | { readonly type: "alertRead"; readonly id: number; readonly roomId: RoomId }
  /** The system opened no browser for the address of a sign-in. */
  | { readonly type: "browserFailed"; readonly url: string }
  | { readonly type: "stop" };

export interface CoreHostStart {
  /** The user data folder. */
  readonly root: string;
  readonly logFolder: string;
  /** The folder that holds the Matrix core's module. */
  readonly coreFolder: string;
  /** The name under which the system's secret service keeps the core's secrets. */
  readonly secretService: string;
  readonly testMode: boolean;
}

export type FromCoreHost =
  /** The core is open. */
  | {
      readonly type: "coreVersion";
      readonly version: CoreVersion;
      readonly autoUpdates: boolean;
      readonly startLook: StartLook;
    }
  /** What stands in for the page at this start; comes once at most. */
  | { readonly type: "standIn"; readonly standIn: string }
  | { readonly type: "alert"; readonly alert: Alert }
  /** Signing in goes on in the system's browser. */
  | { readonly type: "openBrowser"; readonly url: string }
  | { readonly type: "fileSaved"; readonly id: number; readonly error?: Rejection }
  | { readonly type: "alertReplied"; readonly id: number; readonly error?: Rejection }
  | { readonly type: "alertMarkedRead"; readonly id: number; readonly marked: boolean; readonly error?: Rejection }
  /** The session is closed, by the stop or for good: nothing of the reader's is under way any more. */
  | { readonly type: "sessionClosed" }
  /** The process ends right after. */
  | { readonly type: "stopped" };

export interface CoreVersion {
  readonly product: string;
  readonly sdkCommit: string;
}

/** What notifies the reader: a message, or an invitation to a room. */
export interface Alert {
  readonly senderName: string;
  readonly body: string;
  readonly roomId: RoomId;
  /** The message, which can be answered; none for an invitation. */
  readonly eventId?: EventId;
  readonly threadRootId?: EventId;
  readonly isMention?: boolean;
  /** The space whose list shows the room. */
  readonly spaceId?: SpaceId;
}

/** The reader's look as it stands at the start, so that every window's first paint is in it. */
export interface StartLook {
  readonly theme: ThemeChoice;
  /** The theme that "System" means while the system is dark. */
  readonly deviceDarkTheme: DarkThemeChoice;
  readonly colourTheme?: ColourTheme;
  /** The system's contrast settings are followed. */
  readonly syncContrast: boolean;
  readonly lookSheet: string;
  /** The reader's look without its colours. */
  readonly measuresSheet: string;
  /** Percent. */
  readonly zoom: number;
  readonly appIcon: AppIconChoice;
}
