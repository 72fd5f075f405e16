/*
 * Brings the update state to the reader outside the Updates section: a restart button, a toast for
 * a waiting version and a standing warning. Each component subscribes with useUpdateState by
 * itself and leaves the choice of what to say to update-words.
 */
import { useEffect, useRef } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { NoticeLine, NoticeStrip } from "../../../common/controls/notices/notice-strip.tsx";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { type UpdateOperations, useUpdateState } from "../../../common/controls/use-update-state.ts";
import styles from "./update-notices.module.css";
import { announcementOf, noticeOf, restartOfferOf } from "./update-words.ts";

const UPDATE_READY = "Update Ready!";

interface UpdatesProps {
  readonly updates: UpdateOperations;
}

interface UpdateAnnouncerProps extends UpdatesProps {
  /** Whether updates install by themselves; none until the setting is read. */
  readonly automatic: boolean | undefined;
}

/** The band's button that restarts into a waiting version. */
export function UpdateButton({ updates }: UpdatesProps) {
  const state = useUpdateState(updates);
  const offer = state && restartOfferOf(state);
  // Shown and enabled are separate: with 1.3.0 waiting while the activity is "Checking", the
  // button stays in view but can't be pressed.
  if (!offer?.shown) return null;
  return (
    <Tooltip text={UPDATE_READY} placement="Above">
      <IconButton
        label={UPDATE_READY}
        icon="ArrowLineDown"
        disabled={!offer.enabled}
        onClick={() => updates.restartToUpdate()}
        className={styles.ready}
      />
    </Tooltip>
  );
}

/** Tells of each waiting version once. */
export function UpdateAnnouncer({ updates, automatic }: UpdateAnnouncerProps) {
  const waitingVersion = useUpdateState(updates)?.waitingVersion;
  // A ref keeps the same set across renders, and adding to it causes no new render.
  const announced = useRef(new Set<string>());
  const toast = useToast();
  // Runs again when `automatic` becomes known, so a version that came before the setting was read
  // is still announced. Flipping the switch later also runs it, but the version is in the set by
  // then.
  useEffect(() => {
    const announcement = announcementOf(waitingVersion, automatic, announced.current);
    if (announcement === undefined) return;
    announced.current.add(announcement.version);
    toast({ kind: "Result", text: announcement.text });
  }, [waitingVersion, automatic, toast]);
  return null;
}

/** Says what keeps Talvero from updating itself. */
export function UpdateNotice({ updates }: UpdatesProps) {
  const notice = noticeOf(useUpdateState(updates));
  if (notice === undefined) return null;
  return (
    <NoticeStrip>
      <NoticeLine icon="Warning" tone="Warning">
        {notice}
      </NoticeLine>
    </NoticeStrip>
  );
}
