/*
 * Draws the whole window of a signed-in reader and holds the state of what lies open over it.
 * Hooks yield that state together with the operations that change it; the operations are gathered
 * into one record of requests and two hosts for the views of people, which go down into the grid,
 * while the state goes mostly to the dialogues drawn after the grid. The order of the hooks
 * matters, since the people layer takes what the columns and the verification return. Effects load
 * modules ahead, follow the list of rooms, and tell the reading side when settings cover the
 * content.
 */
import { memo, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { focusStop } from "../../../common/controls/focus/roving-focus.ts";
import { KeptView } from "../../../common/controls/kept-view/kept-view.tsx";
import { lateView } from "../../../common/controls/late-view.tsx";
import { nameInSentence } from "../../../common/controls/name-in-sentence.ts";
import type { PresenceHost, ProfileHost } from "../../../common/controls/people/profile-host.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { loadModulesAhead } from "../../../common/core/late-module.ts";
import type { ExploreShown } from "../../../common/core/places/explore-shown.ts";
import { ListFollowing } from "../../../common/core/places/list-following.ts";
import { hasHadInput } from "../../../common/core/reader-input.ts";
import { useStorePart } from "../../../common/core/use-store.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { Removal } from "../../../shared/core-port/rooms.ts";
import { NoticeBar } from "../../encryption/notice-bar.tsx";
import { PersonVerificationDialog } from "../../encryption/person-verification-dialog.tsx";
import { usePersonVerifying } from "../../encryption/use-person-verifying.ts";
import { PeopleLayer } from "../../profiles/people-layer.tsx";
import { FindButton } from "../../quick-switcher/find-button.tsx";
import { UpdateNotice } from "../../settings/updates/update-notices.tsx";
import { usePlayback } from "../../timeline/players/playback-store.ts";
import { useColumnToggles } from "../column/use-column-toggles.ts";
import { CombosHost, SettingsHost, SwitcherHost } from "../hosts/reader-hosts.tsx";
import { type RoomDialogRequests, RoomDialogs, useRoomDialogs } from "../hosts/room-dialogs.tsx";
import { type PeopleOperations, usePeopleLayer } from "../people/use-people-layer.ts";
import type { Surroundings } from "../surroundings.ts";
import { UserPanel } from "../user-panel/user-panel.tsx";
import { ContentArea } from "./content-area.tsx";
import { NoticesHost, NoticesPlace } from "./notices.tsx";
import { RailAndList } from "./rail-and-list.tsx";
import { useReaderDialogs } from "./use-reader-dialogs.ts";
import styles from "./workspace.module.css";
import { WorkspaceGrid } from "./workspace-grid.tsx";

/**
 * The import runs inside a function, so the dialogue's module is not part of what loads with the
 * workspace. The view is picked out by name because the module gives it as a named export.
 */
const SetStatusDialog = lateView(async () => (await import("../../presence/set-status-dialog.tsx")).SetStatusDialog);

interface WorkspaceProps extends Surroundings {
  /**
   * Also the subject of the kept user panel, and the reader's id in both hosts.
   */
  readonly userId: UserId;
  readonly platform: DesktopPlatform;
  readonly explore: ExploreShown;
}

/**
 * What a signed-in reader works in: the places, the list of the chosen one, its content, and whatever opens over them.
 * What is open is held here; the cells take only what stays the same, so that opening a card or dialogue draws none.
 */
export const Workspace = memo(function Workspace(props: WorkspaceProps) {
  const { core, userId, platform, explore, chosenPlace, opener, threads, system, clock, updates } = props;
  const { reading, composing, encryption, memberList, profiles, settings } = props;
  const readerDialogs = useReaderDialogs();
  // Stands before the people layer, which is handed the operation that opens the moderation view.
  const columns = useColumnToggles(chosenPlace, threads, opener);
  const verifying = usePersonVerifying(encryption.verification);
  // Taken out by itself, so that the people layer is given this one function and not the whole of
  // the columns, whose state changes.
  const { openModView } = columns.operations;
  const { layer, operations: people } = usePeopleLayer(chosenPlace, userId, { openModView, ...verifying });
  // Carries both the state of the dialogues about rooms and the operations that open them. The
  // full value goes to the views that draw the dialogues; the rest of the workspace takes the copy
  // kept from the first drawing.
  const dialogs = useRoomDialogs(core, chosenPlace, opener);
  // The dialogues' operations of the first drawing are those of every later one.
  const [firstDialogs] = useState(dialogs);
  // As the second input stays the same object, this record is renewed only when the people
  // operations are. A new record on each drawing would reach the list and the content as a changed
  // property.
  const requests = useMemo(() => roomRequestsOf(people, firstDialogs), [people, firstDialogs]);
  // Both hosts are made in one go and share one memo, so a change of any input renews the two
  // together. Opening a dialogue touches none of the inputs by itself.
  const { host, presence } = useMemo(
    () => hostsOf({ core, userId, system, opener, profiles, clock }, people),
    [core, userId, system, opener, profiles, clock, people],
  );
  const playback = usePlayback(core, reading.timeline);
  // The function form makes a single host at the first drawing. A plain call to the constructor
  // here would make another on each drawing, only for it to be dropped.
  const [noticesHost] = useState(() => new NoticesHost());
  // The element itself is kept in state: the content area gets an identical property each time,
  // and the place stays tied to the host whose element the portal below fills.
  const [notices] = useState(<NoticesPlace host={noticesHost} />);
  // Whatever the call returns is dropped with void, because React takes the return value of an
  // effect for its cleanup.
  useEffect(() => void loadModulesAhead(), []);
  const toast = useToast();
  // Taken out so that the effect below depends on these texts alone and does not start over when
  // another part of composing changes.
  const { leftTexts } = composing;
  // What start returns becomes the cleanup of the effect, so the old following ends before one
  // with new inputs begins, and the last ends with the workspace. The toast is the only way a
  // removal is told from here.
  useEffect(() => {
    const tell = (removal: Removal): void => toast({ kind: "Result", text: removalText(removal) });
    return new ListFollowing(core, { chosenPlace, leftTexts }, opener, tell).start();
  }, [core, chosenPlace, leftTexts, opener, toast]);
  // What the window was left with stands until the place is known too: without that there would be nothing to see.
  const hasPlace = useStorePart(chosenPlace, (chosen) => chosen !== undefined);
  // Two kinds of settings count as a cover: the reader's own, and those asked for through the room
  // dialogues. Either is enough.
  const isCovered = readerDialogs.settingsOpen || dialogs.settings.asked !== undefined;
  // The cleanup clears the mark also when the workspace goes away with settings still open, as
  // when a session ends. Without it the reading side would go on taking its content for covered.
  useEffect(() => {
    reading.covered.set(isCovered);
    return () => reading.covered.set(false);
  }, [reading, isCovered]);
  // The memo for the slots hangs on this function and not on the switcher that holds it, so the
  // find button stays the same element for as long as the function does.
  const { show } = readerDialogs.switcher;
  const slots = useMemo(() => ({ find: <FindButton onOpen={show} /> }), [show]);
  // Filled by the rail and list, and read when the content area asks for the focus to go back
  // there.
  const listRef = useRef<HTMLDivElement>(null);
  // Needs no dependencies: the ref object is the same on each drawing, and its current element is
  // read at the moment of the call.
  const toList = useCallback(() => {
    // At the start nothing had the focus yet, and a ring would mean nothing to whoever takes the mouse.
    if (hasHadInput()) focusStop(listRef.current);
  }, []);

  return (
    <>
      <WorkspaceGrid core={core}>
        <RailAndList {...{ core, chosenPlace, clock, system, requests, slots, explore, opener, listRef }} />
        <div className={styles.panelArea} />
        <div className={styles.content} data-kept-with="Header">
          <ContentArea
            {...{ core, chosenPlace, reading, composing, memberList, system, clock, people, playback }}
            {...{ columns, requests, explore, notices, toList }}
            profileHost={host}
            profileMenuFor={layer.profileMenu?.person.userId}
            findToJoin={firstDialogs.joining.findToJoin}
          />
        </div>
        <div className={styles.frame} />
        <div className={styles.userPanel}>
          <KeptView name="UserPanel" subject={hasPlace ? userId : undefined} until="[data-late=false]" />
          <UserPanel
            host={presence}
            onOpenSettings={readerDialogs.openSettings}
            onEditProfile={people.actions.editOwnProfile}
            onSetStatus={people.actions.setStatus}
          />
        </div>
      </WorkspaceGrid>
      {createPortal(
        <NoticeBar core={core} encryption={encryption} lead={<UpdateNotice updates={updates} />} />,
        noticesHost.element,
      )}
      <PeopleLayer host={host} layer={layer} />
      {layer.setStatusShown && <SetStatusDialog host={presence} onClose={layer.closeSetStatus} />}
      <PersonVerificationDialog verification={encryption.verification} />
      <RoomDialogs
        dialogs={dialogs}
        objectUrls={profiles.objectUrls}
        notifications={props.notifications}
        shown={{ core, chosenPlace, system, opener }}
      />
      <SwitcherHost
        shown={{ core, chosenPlace, opener }}
        switcher={readerDialogs.switcher}
        notifications={props.notifications}
      />
      <CombosHost combos={readerDialogs.combos} platform={platform} notifications={props.notifications} />
      <SettingsHost
        shown={{
          ...{ core, platform, settings, system, clock, updates },
          diagnostics: props.diagnostics,
          startSettings: props.startSettings,
          changelog: props.changelog,
        }}
        seeds={composing.seeds}
        opener={opener}
        notifications={props.notifications}
        open={readerDialogs.settingsOpen}
        setOpen={readerDialogs.setSettingsOpen}
        editOwnProfile={people.actions.editOwnProfile}
      />
    </>
  );
});

/**
 * A room without a name, be it missing or empty, is called "the conversation", so that the
 * sentence reads "… removed you from the conversation."
 */
const removalText = ({ by, roomName }: Removal): string =>
  `${nameInSentence(by)} removed you from ${roomName ? nameInSentence(roomName) : "the conversation"}.`;

/**
 * Narrows the properties to what the hosts are made of. A field added here has to join the
 * dependencies of the memo that calls hostsOf too, or the hosts would keep its old value.
 */
type HostInputs = Pick<WorkspaceProps, "core" | "userId" | "system" | "opener" | "profiles" | "clock">;

/** What the views of people reach the core and one another through. */
function hostsOf(
  { core, userId, system, opener, profiles, clock }: HostInputs,
  { actions }: Pick<PeopleOperations, "actions">,
): { readonly host: ProfileHost; readonly presence: PresenceHost } {
  // What both hosts need, with the user id under the name readerId. The opener, the stores and the
  // actions go to the profile host alone, and the clock to the presence host alone.
  const shared = { core, readerId: userId, system };
  return { host: { ...shared, opening: opener, stores: profiles, actions }, presence: { ...shared, clock } };
}

/** The one record through which lists, menus and headers open people and the dialogues about rooms. */
function roomRequestsOf(people: PeopleOperations, dialogs: RoomDialogRequests): RoomRequests {
  // The functions are lifted out of their groups into a flat record, so none of them may rely on
  // being called as a method of its group.
  const { settings, joining, inviting, messaging, editing, followLink } = dialogs;
  return {
    openProfile: people.actions.openCard,
    inviteToGroup: messaging.inviteToGroup,
    editGroup: editing.editGroup,
    newMessage: messaging.newMessage,
    addToDm: messaging.addToDm,
    inviteToRoom: inviting.inviteToRoom,
    inviteToSpace: inviting.inviteToSpace,
    openSettings: settings.open,
    joinOrCreate: joining.joinOrCreate,
    createChannel: joining.createChannel,
    createCategory: joining.createCategory,
    editSpaceProfile: people.editSpaceProfile,
    changeNickname: people.openNickname,
    followLink,
  };
}
