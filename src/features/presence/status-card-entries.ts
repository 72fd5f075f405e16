/*
 * Builds the list of entries for the reader's own card from their status and a set of callbacks,
 * without touching the core or any state. Where presence is supported, the status entry opens a
 * submenu of choices; elsewhere it shrinks to one checkbox. The custom status entry has two forms
 * as well, depending on whether one is set.
 */
import { copyUserIdEntry } from "../../common/controls/menus/clipboard-copy.ts";
import { type MenuEntry, type MenuItem, menuItem } from "../../common/controls/menus/menu-entries.ts";
import { STATUS_WORDS, statusChoiceDot } from "../../common/controls/people/own-status.ts";
import type { OwnStatus, StatusChoice } from "../../shared/core-port/people.ts";

const DO_NOT_DISTURB_NOTE = "You will not receive desktop notifications";

/**
 * The submenu lists the choices in this order.
 */
const CHOICES: readonly StatusChoice[] = ["Online", "Idle", "DoNotDisturb", "Invisible"];

/**
 * A choice that is missing here gets an undefined note.
 */
const STATUS_NOTES: Readonly<Partial<Record<StatusChoice, string>>> = {
  DoNotDisturb: DO_NOT_DISTURB_NOTE,
  Invisible: "You will appear offline",
};

/**
 * Nothing is returned to the menu, so whoever supplies these has to deal with failures.
 */
interface StatusCardActions {
  readonly editProfile: () => void;
  readonly pickStatus: (choice: StatusChoice) => void;
  readonly setCustomStatus: () => void;
  readonly clearCustomStatus: () => void;
  readonly copyUserId: () => void;
}

/** What the card under the reader's own face offers. */
export function statusCardEntries(status: OwnStatus, actions: StatusCardActions): readonly MenuEntry[] {
  return [
    menuItem("editProfile", "Edit Profile", actions.editProfile, { icon: "PencilSimple" }),
    { kind: "Separator", key: "afterEdit" },
    statusEntry(status, actions),
    ...(status.canSetCustomStatus ? [customEntry(status, actions)] : []),
    { kind: "Separator", key: "beforeCopy" },
    copyUserIdEntry(actions.copyUserId),
  ];
}

/** Without presence nobody sees a status: the one that is left keeps the reader undisturbed. */
function statusEntry({ supported, effective, choice }: OwnStatus, { pickStatus }: StatusCardActions): MenuItem {
  // The label shows the effective status while the submenu sends a choice; the two are separate
  // fields and may differ.
  if (supported) {
    return {
      kind: "Item",
      key: "status",
      label: STATUS_WORDS[effective],
      mark: { kind: "Dot", dot: statusChoiceDot(effective) },
      action: { kind: "Submenu", entries: CHOICES.map((one) => choiceEntry(one, pickStatus)) },
    };
  }
  // A press turns Do Not Disturb on or off. With "Idle" chosen the box is unchecked and a press
  // sends "DoNotDisturb"; the next one sends "Online", not "Idle". The choice that choiceEntry
  // hands to the callback is ignored for this.
  const isQuiet = choice === "DoNotDisturb";
  return { ...choiceEntry("DoNotDisturb", () => pickStatus(isQuiet ? "Online" : "DoNotDisturb")), checked: isQuiet };
}

const choiceEntry = (choice: StatusChoice, pick: StatusCardActions["pickStatus"]): MenuItem =>
  menuItem(choice, STATUS_WORDS[choice], () => pick(choice), {
    mark: { kind: "Dot", dot: statusChoiceDot(choice) },
    note: STATUS_NOTES[choice],
  });

function customEntry({ customStatus }: OwnStatus, actions: StatusCardActions): MenuItem {
  // With no custom status there is nothing to take back, so this form has no trailing button.
  if (!customStatus)
    return menuItem("setCustomStatus", "Set Custom Status", actions.setCustomStatus, { icon: "Smiley" });
  const { emoji, text } = customStatus;
  // Pressing the words opens them for editing, while the trailing X clears them. An empty emoji is
  // falsy and falls back to the Smiley icon.
  return {
    ...menuItem("customStatus", text, actions.setCustomStatus),
    ...(emoji ? { mark: { kind: "Emoji", emoji } } : { icon: "Smiley" }),
    trailing: { label: "Clear Custom Status", icon: "X", run: actions.clearCustomStatus },
  };
}
