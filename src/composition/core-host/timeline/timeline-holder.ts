import type { CoreComposer, CoreSession, CoreTimeline, Follower } from "../../../matrix-core/interface.ts";
import type { CoreError } from "../../../shared/core-error.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { Batch } from "../../../shared/list-diff.ts";
import { Logger } from "../../../shared/log.ts";
import { isThread, sameTimeline, type TimelineKey } from "../../../shared/timeline-key.ts";
import type { PendingWork } from "../pending-work.ts";
import { refusal } from "../rejection.ts";

const logger = new Logger("composition/core-host/timeline/timeline-holder");

/** Where a timeline's changes go. `end` tells that the core host has stopped following it. */
interface TimelineSink {
  rows(changes: Batch<MessageItem>): void;
  end(): void;
}

interface OpenedTimeline {
  readonly key: TimelineKey;
  /** The opening under way, on which everything that needs the timeline waits. */
  readonly timeline: Promise<CoreTimeline>;
  readonly sink: TimelineSink;
  rows?: Follower;
  left: boolean;
  /** What the page said last of the reader's typing. */
  typing: boolean;
}

const nameOf = (key: TimelineKey): string =>
  isThread(key) ? `the thread ${key.threadRootId} of ${key.roomId}` : `the timeline of ${key.roomId}`;
const notOpen = (key: TimelineKey): CoreError => refusal(`${nameOf(key)} is not open`);

const openTimeline = async (session: CoreSession, key: TimelineKey, aroundEventId?: EventId): Promise<CoreTimeline> =>
  isThread(key) ? session.openThread(key.roomId, key.threadRootId) : session.openTimeline(key.roomId, aroundEventId);

/**
 * Keeps the one room timeline that the page has open and, beside it, one thread of that room. Leaving a timeline lets
 * the core send the read receipt that it held back, so every timeline opened is left once, also when its opening is
 * still under way.
 */
export class TimelineHolder {
  readonly #work: PendingWork;
  #room: OpenedTimeline | undefined;
  #thread: OpenedTimeline | undefined;

  constructor(work: PendingWork) {
    this.#work = work;
  }

  /** Opens the timeline in place of the one open before and follows its rows until the follower is closed. */
  async follow(
    session: CoreSession,
    key: TimelineKey,
    aroundEventId: EventId | undefined,
    sink: TimelineSink,
  ): Promise<Follower> {
    const opened = this.#open(session, key, aroundEventId, sink);
    let timeline: CoreTimeline;
    try {
      timeline = await opened.timeline;
    } catch (error) {
      this.#release(opened);
      throw error;
    }
    if (!opened.left) {
      try {
        opened.rows = timeline.followRows((changes) => sink.rows(changes));
      } catch (error) {
        this.#leave(opened);
        throw error;
      }
    }
    return { close: () => this.#leave(opened) };
  }

  /**
   * The timeline that is open as this is called. Its reader may have gone elsewhere by the time it is used: several
   * messages of the page can come at once, and what they did before they left still counts.
   */
  async timeline(key: TimelineKey): Promise<CoreTimeline> {
    return this.#find(key).timeline;
  }

  async composer(key: TimelineKey): Promise<CoreComposer> {
    return (await this.#find(key).timeline).composer();
  }

  /** Does something in a timeline that the reader may have left since they asked for it. */
  async inTimeline<Outcome>(
    session: CoreSession,
    key: TimelineKey,
    act: (timeline: CoreTimeline) => Promise<Outcome>,
  ): Promise<Outcome> {
    const held = this.#held(key);
    if (held) return act(await held.timeline);
    const timeline = await openTimeline(session, key);
    try {
      return await act(timeline);
    } finally {
      await timeline.close();
    }
  }

  async setTyping(key: TimelineKey, on: boolean): Promise<void> {
    const opened = this.#find(key);
    opened.typing = on;
    await (await opened.timeline).composer().typing(on);
  }

  #held(key: TimelineKey): OpenedTimeline | undefined {
    const opened = isThread(key) ? this.#thread : this.#room;
    return opened && sameTimeline(opened.key, key) ? opened : undefined;
  }

  #find(key: TimelineKey): OpenedTimeline {
    const opened = this.#held(key);
    if (opened === undefined) throw notOpen(key);
    return opened;
  }

  #open(
    session: CoreSession,
    key: TimelineKey,
    aroundEventId: EventId | undefined,
    sink: TimelineSink,
  ): OpenedTimeline {
    if (isThread(key)) {
      if (aroundEventId !== undefined) throw refusal(`${nameOf(key)} opens on its root only`);
      if (this.#room?.key.roomId !== key.roomId) throw notOpen({ roomId: key.roomId });
    }
    this.#leaveAndEnd(isThread(key) ? this.#thread : this.#room);
    const timeline = openTimeline(session, key, aroundEventId);
    const opened: OpenedTimeline = { key, timeline, sink, left: false, typing: false };
    if (isThread(key)) this.#thread = opened;
    else this.#room = opened;
    return opened;
  }

  #leaveAndEnd(opened: OpenedTimeline | undefined): void {
    if (opened === undefined) return;
    this.#leave(opened);
    opened.sink.end();
  }

  /** Lets go of the timeline at once: nothing of it reaches the page any more. A room's thread goes with the room. */
  #release(opened: OpenedTimeline): void {
    opened.left = true;
    opened.rows?.close();
    if (this.#thread === opened) this.#thread = undefined;
    if (this.#room !== opened) return;
    this.#room = undefined;
    this.#leaveAndEnd(this.#thread);
  }

  #leave(opened: OpenedTimeline): void {
    if (opened.left) return;
    this.#release(opened);
    this.#work.start(`leaving ${nameOf(opened.key)}`, async () => {
      const timeline = await opened.timeline.catch(() => undefined);
      if (timeline === undefined) return;
      if (opened.typing) await this.#stopTyping(opened.key, timeline);
      try {
        const markerMoved = await timeline.leave();
        logger.debug("the timeline is left", { ...opened.key, markerMoved });
      } catch (error) {
        logger.warn("the timeline could not be left", { ...opened.key, error });
      } finally {
        await timeline.close();
      }
    });
  }

  async #stopTyping(key: TimelineKey, timeline: CoreTimeline): Promise<void> {
    try {
      await timeline.composer().typing(false);
    } catch (error) {
      logger.warn("the typing notice could not be stopped", { ...key, error });
    }
  }
}
