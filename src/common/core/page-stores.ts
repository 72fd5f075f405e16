import type { ItemId, RoomId, UserId } from "../../shared/core-port/identifiers.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import type { Core } from "./core.ts";
import { DeviceListStore } from "./encryption/device-list-store.ts";
import { VerificationStore } from "./encryption/verification-store.ts";
import { PAGE_OBJECT_URLS } from "./object-urls.ts";
import { MentionRequests, OpeningRequests } from "./opening-requests.ts";
import { MemberListStore } from "./people/member-list-store.ts";
import { ProfileScopeRegistry } from "./people/profile-scope.ts";
import { AvatarImages } from "./pictures/avatar-images.ts";
import { TimelinePictures } from "./pictures/timeline-pictures.ts";
import { ChosenPlaceStore } from "./places/chosen-place-store.ts";
import { type Jump, RoomOpener, type ThreadToOpen } from "./places/room-opener.ts";
import { EditStore } from "./timeline/edit-store.ts";
import { LeftTexts } from "./timeline/left-texts.ts";
import { RecentRooms } from "./timeline/recent-rooms.ts";
import { RoomPositionsStore } from "./timeline/room-positions.ts";
import { StagedFilesStore } from "./timeline/staged-files-store.ts";
import type { OpenTimeline } from "./timeline/timeline-state.ts";
import { TimelineStore } from "./timeline/timeline-store.ts";
import { ValueStore } from "./value-store.ts";

/** The message that the composer of its timeline answers. */
export interface StartedReply extends TimelineKey {
  readonly itemId: ItemId;
  readonly senderName: string;
  /** The reader wrote the message. */
  readonly own: boolean;
}

/** A person whom the composer of an open timeline is to mention. */
interface MentionRequest extends TimelineKey {
  readonly userId: UserId;
  readonly displayName: string;
}

/** What the opened room's composer box is to begin with. */
export interface BoxSeed {
  readonly roomId: RoomId;
  readonly markdown: string;
  readonly files: readonly File[];
}

/** The page's stores over its core, one of each, made at the page's start. */
export class PageStores {
  readonly replies = new ValueStore<StartedReply | undefined>(undefined);
  /** What an opening of a room asked for, until the room's views take it. */
  readonly jumps = new OpeningRequests<Jump>();
  readonly threads = new OpeningRequests<ThreadToOpen>();
  readonly seeds = new OpeningRequests<BoxSeed>();
  readonly mentions = new MentionRequests<MentionRequest>();
  /** A dialogue fills the window: what comes into the open room and its thread meanwhile is not seen. */
  readonly covered = new ValueStore(false);
  /** A thread or another panel stands in the place of the open room's messages. */
  readonly roomCovered = new ValueStore(false);
  readonly objectUrls = PAGE_OBJECT_URLS;
  readonly avatars: AvatarImages;
  readonly chosenPlace: ChosenPlaceStore;
  readonly opener: RoomOpener;
  readonly #leftRooms: RecentRooms<OpenTimeline>;
  readonly timeline: TimelineStore;
  readonly threadTimeline: TimelineStore;
  readonly memberList: MemberListStore;
  readonly timelinePictures: TimelinePictures;
  readonly roomPositions: RoomPositionsStore;
  readonly verification: VerificationStore;
  readonly devices: DeviceListStore;
  readonly stagedFiles: StagedFilesStore;
  readonly leftTexts: LeftTexts;
  readonly edits: EditStore;
  readonly profileScope: ProfileScopeRegistry;

  constructor(core: Core) {
    this.avatars = new AvatarImages(core, this.objectUrls);
    this.chosenPlace = new ChosenPlaceStore(core);
    this.leftTexts = new LeftTexts(core);
    this.opener = new RoomOpener(core, this.chosenPlace, this.jumps, this.threads, this.leftTexts);
    this.#leftRooms = new RecentRooms(core.account);
    this.timeline = new TimelineStore(core, this.#leftRooms);
    this.threadTimeline = new TimelineStore(core);
    this.memberList = new MemberListStore(core);
    this.timelinePictures = new TimelinePictures(core, this.timeline, this.objectUrls);
    this.roomPositions = new RoomPositionsStore(core.account);
    this.verification = new VerificationStore(core);
    this.devices = new DeviceListStore(core);
    this.stagedFiles = new StagedFilesStore(core, this.objectUrls);
    this.edits = new EditStore(core);
    // Whoever answers, edits or mentions somebody here writes here, and waits for no other room.
    this.replies.subscribe(() => this.replies.snapshot() && this.opener.stay());
    this.mentions.subscribe(() => this.mentions.snapshot() && this.opener.stay());
    this.edits.subscribe(() => this.edits.snapshot().kind === "Starting" && this.opener.stay());
    this.profileScope = new ProfileScopeRegistry(core);
  }

  /** Ends everything that is followed and frees every object URL, the thread before its room. */
  close(): void {
    this.threadTimeline.close();
    this.timeline.close();
    this.#leftRooms.close();
    this.memberList.close();
    this.timelinePictures.close();
    this.verification.close();
    this.devices.close();
    this.roomPositions.close();
    this.stagedFiles.close();
    this.leftTexts.close();
    this.opener.close();
    this.edits.close();
    this.avatars.close();
  }
}
