/*
 * Puts the navigation, the chosen page and the bar for unsaved changes into one window-filling
 * dialog. The editor hook loads the settings and holds the draft, and nothing is rendered until it
 * returns an editor. Choosing another page, starting a deletion and giving way to an opened room
 * first pass a check for changes that would be lost. If there are some, the action is dropped and
 * the changes bar is nudged instead.
 */
import { useState } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { quietCard } from "../../common/controls/dialogs/quiet-card.ts";
import { useGivingWay } from "../../common/controls/dialogs/use-giving-way.ts";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { useCallingOff } from "../../common/controls/menus/use-calling-off.ts";
import { ChangesBar } from "../../common/controls/notices/changes-bar.tsx";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { RoomSettings } from "../../shared/core-port/rooms.ts";
import { PageBody } from "./page-body.tsx";
import { subjectOf } from "./placement.ts";
import styles from "./room-settings-dialog.module.css";
import { RoundClose } from "./round-close.tsx";
import { SettingsNavigation } from "./settings-navigation.tsx";
import { pageLeadOf, pageTitleOf, type SettingsPage } from "./settings-pages.ts";
import words from "./settings-words.module.css";
import { useChannelDeletion } from "./use-channel-deletion.ts";
import { useRoomSettings } from "./use-room-settings.ts";

interface RoomSettingsDialogProps {
  readonly core: Core;
  readonly roomId: RoomId;
  /** The space in which the room was shown. */
  readonly spaceId?: SpaceId | undefined;
  readonly objectUrls: ObjectUrls;
  readonly notifications: Pick<PageBridge, "onOpenRoom">;
  readonly onInvite: (settings: RoomSettings) => void;
  /** Runs once the channel is deleted. */
  readonly onDeleted: (roomId: RoomId) => void;
  readonly onClose: () => void;
}

/** The settings of one room or space, over the whole window. */
export function RoomSettingsDialog(props: RoomSettingsDialogProps) {
  const { core, roomId, spaceId, objectUrls, onInvite, onDeleted, onClose } = props;
  // Undefined until there are settings to edit, which is why the lines before the early return
  // read it with optional chaining.
  const editor = useRoomSettings(core, objectUrls, roomId, spaceId, onClose);
  const deletion = useChannelDeletion(core, roomId, editor?.loaded.settings.displayName ?? "", onDeleted);
  // The page is also the key of the scroll area, so another choice mounts a new one with its
  // content. Without that, Invites and Bans, which share a component, would keep each other's
  // local state.
  const [page, setPage] = useState<SettingsPage>("Overview");
  // A count and not a flag: each held-back attempt changes the prop, so the bar can tell a second
  // one from the first. Two attempts take it from 0 to 2.
  const [nudges, setNudges] = useState(0);
  // Its first argument is true just while the editor is missing, when this component has no dialog
  // on screen that could be closed.
  useCallingOff(!editor, onClose, undefined);
  // Decides whether the bar is shown and the content gets its extra style; a missing editor counts
  // as no changes.
  const unsaved = editor?.unsaved === true;
  /** Changes that are not saved are neither lost nor forgotten: the bar that holds them asks for a decision. */
  const unlessUnsaved = (leave: () => void): void => {
    // The leave function is not kept for later. After saving or resetting, the reader has to
    // repeat what they tried to do.
    if (editor?.hasToLose) setNudges((before) => before + 1);
    else leave();
  };
  useGivingWay(props.notifications, true, () => unlessUnsaved(onClose));
  // The hooks above must stay above this return, since React needs them to run in the same order
  // on each render.
  if (!editor) return null;

  const { loaded } = editor;
  // The deletion hook runs regardless of mayDelete; the right only decides whether the navigation
  // is given the deletion.
  const { settings, placement, mayDelete } = loaded;
  const { isSpace } = settings;
  const title = pageTitleOf(page, isSpace);
  const lead = pageLeadOf(page, isSpace);

  // Names both the overlay and the card in it, while the section inside is named after the current
  // page.
  const label = isSpace ? "Space Settings" : "Channel Settings";
  return (
    <DialogOverlay label={label} onClose={onClose}>
      <div {...quietCard(label)} data-fills-window="" className={styles.frame}>
        <SettingsNavigation
          subject={subjectOf(settings, placement)}
          deletion={mayDelete ? deletion : undefined}
          page={page}
          onChoose={(chosen) => unlessUnsaved(() => setPage(chosen))}
          onDelete={() => unlessUnsaved(deletion.start)}
        />
        <div className={styles.side}>
          <ScrollArea key={page} bar="Regular" contentClassName={classNames(unsaved && styles.withChanges)}>
            <section aria-label={title} className={styles.column}>
              <h1 className={styles.title}>{title}</h1>
              {lead && <p className={words.note}>{lead}</p>}
              <PageBody page={page} editor={editor} core={core} roomId={roomId} onInvite={() => onInvite(settings)} />
            </section>
          </ScrollArea>
          <RoundClose onClose={onClose} className={styles.close} />
          {unsaved && (
            <ChangesBar
              canSave={editor.canSave}
              saving={editor.saving}
              nudges={nudges}
              onReset={editor.reset}
              onSave={editor.save}
              className={styles.changes}
            />
          )}
        </div>
      </div>
    </DialogOverlay>
  );
}
