import type { NotificationContent, NotificationEvents, ShownNotification } from "../../desktop-shell/interface.ts";
import type { DesktopPlatform, PageState, RoomToOpen } from "../../shared/bridge/payloads.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { Alert } from "../../shared/core-host-messages.ts";
import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/notifications/notification-broker");

const MARK_AS_READ_INDEX = 0;

/**
 * So many notifications a room has at a time, so many of its mentions, and so many are of invitations: a desktop goes on
 * showing those of a flood long after its end.
 */
const MOST_AT_A_TIME = 3;
const INVITATIONS = "invitations";
const FAILURES = "failures";

interface AlertWiring {
  readonly show: (content: NotificationContent, events: NotificationEvents) => ShownNotification;
  /** Opens the room of a clicked notification in the main window. */
  readonly clicked: (room: RoomToOpen) => void;
  /** Whether the main window has the focus. */
  readonly focused: () => boolean;
  readonly platform: DesktopPlatform;
}

/** The part of the core host's link that alerts come from and answers go to. */
interface AlertHost {
  onAlert(listener: (alert: Alert) => void): () => void;
  replyToAlert(roomId: string, eventId: string, markdown: string): Promise<void>;
  markAlertRead(roomId: string): Promise<boolean>;
}

/** Shows every alert of the core host that the reader should see. */
export function startAlerts(host: AlertHost, wiring: AlertWiring): NotificationBroker {
  const broker = new NotificationBroker(host, wiring);
  host.onAlert((alert) => broker.show(alert));
  return broker;
}

/** Decides which alerts become desktop notifications, and does what the reader does with them. */
export class NotificationBroker {
  readonly #host: AlertHost;
  readonly #wiring: AlertWiring;
  /** The notifications that are there, with what they are counted under, the oldest first. */
  readonly #shown = new Map<ShownNotification, string>();
  /** The page's last report: before the first, and while the reader's switch is off, nothing shows. */
  #gate: PageState | undefined;
  /** Why the last notification that failed did: a desktop that shows none fails at each message. */
  #failure: string | undefined;

  constructor(host: AlertHost, wiring: AlertWiring) {
    this.#host = host;
    this.#wiring = wiring;
  }

  report(gate: PageState): void {
    this.#gate = gate;
  }

  show(alert: Alert): void {
    if (!this.#allows(alert)) return;
    const { roomId, eventId, threadRootId, spaceId, isMention } = alert;
    // What is said after a mention must not take it off the screen.
    const kind = eventId === undefined ? INVITATIONS : isMention ? `mentions in ${roomId}` : roomId;
    const room: RoomToOpen = present({ roomId, eventId, threadRootId, spaceId });
    this.#present(alertContent(alert, this.#wiring.platform), room, kind, {
      replied: (text) => eventId && void this.#reply(alert, eventId, room, text),
      acted: (index) => eventId && index === MARK_AS_READ_INDEX && void this.#markRead(roomId),
    });
  }

  /** Takes every notification off the screen. */
  close(): void {
    for (const notification of this.#shown.keys()) notification.close();
    this.#shown.clear();
  }

  /** Nothing shows for what the reader is looking at. A thread's alert is judged by the open thread alone. */
  #allows({ roomId, threadRootId }: Alert): boolean {
    const gate = this.#gate;
    if (!gate?.desktopNotifications) return false;
    const isOnScreen = threadRootId ? gate.openThreadRootId === threadRootId : gate.chosenRoomId === roomId;
    return !(isOnScreen && this.#wiring.focused());
  }

  #present(
    content: NotificationContent,
    room: RoomToOpen,
    kind: string,
    answers: Pick<NotificationEvents, "replied" | "acted"> = { replied: () => undefined, acted: () => undefined },
  ): void {
    const gone = (): void => void this.#shown.delete(notification);
    const notification = this.#wiring.show(content, {
      clicked: () => {
        gone();
        this.#wiring.clicked(room);
      },
      closed: gone,
      failed: (error) => {
        const reason = reasonOf(error);
        if (reason !== this.#failure) logger.warn("a notification could not be shown", { error });
        this.#failure = reason;
        gone();
      },
      replied: (text) => {
        gone();
        answers.replied(text);
      },
      acted: (index) => {
        gone();
        answers.acted(index);
      },
    });
    this.#shown.set(notification, kind);
    const alike = [...this.#shown].filter(([, other]) => other === kind);
    for (const [earlier] of alike.slice(0, -MOST_AT_A_TIME)) {
      this.#shown.delete(earlier);
      earlier.close();
    }
  }

  async #reply({ senderName, roomId }: Alert, eventId: string, room: RoomToOpen, text: string): Promise<void> {
    try {
      await this.#host.replyToAlert(roomId, eventId, text);
    } catch (error) {
      logger.warn("a reply from a notification was not queued", { roomId, eventId, error });
      const title = `Your reply to ${senderName} was not sent.`;
      this.#present({ title, body: reasonOf(error), actions: [] }, room, FAILURES);
    }
  }

  async #markRead(roomId: string): Promise<void> {
    try {
      await this.#host.markAlertRead(roomId);
    } catch (error) {
      logger.warn("a notification's room was not marked read", { roomId, error });
    }
  }
}

/** Only macOS offers a reply field and a button, and only for a message that can be answered. */
function alertContent({ senderName, body, eventId }: Alert, platform: DesktopPlatform): NotificationContent {
  const content = { title: senderName, body, actions: [] };
  if (platform !== "macOS" || !eventId) return content;
  return { ...content, replyPlaceholder: `Message @${senderName}`, actions: ["Mark as read"] };
}
