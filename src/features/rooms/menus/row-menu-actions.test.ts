/*
 * Checks that a refused request reaches the reader as one failure toast with the right text. Each
 * case names the request that the host refuses, the expected text and the action to run; the
 * actions come from rowMenuActions over a paired core and small fakes for the rest.
 */
import { expect, test, vi } from "vitest";
import type { Toast } from "../../../common/controls/toasts/use-toast.ts";
import type { RequestName } from "../../../shared/core-port/requests.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { conversation, person, space } from "../../../testing/records.ts";
import { type RowMenuActions, type RowMenuPlace, rowMenuActions } from "./row-menu-actions.ts";

const pair = pairedCore();

test.each<[RequestName, string, (actions: RowMenuActions) => void]>([
  ["setRoomMode", "The room's notifications could not be changed.", ({ setMode }) => setMode("Muted")],
  ["markRead", "The conversation could not be marked as read.", ({ markRead }) => markRead()],
  ["muteUntil", "The conversation could not be muted.", ({ mute }) => mute("OneHour")],
  ["unmute", "The conversation could not be unmuted.", ({ unmute }) => unmute()],
  ["setRoomPinned", "The conversation could not be pinned: you may not.", ({ pin }) => pin()],
  ["setRoomPinned", "The conversation could not be unpinned: you may not.", ({ unpin }) => unpin()],
  ["closeDirectMessage", "The direct message could not be closed.", ({ closeDm }) => closeDm()],
  ["leaveRoom", "Ada could not be left: you may not.", ({ leave }) => leave()],
  ["roomLink", "The room's link could not be copied.", ({ copyLink }) => copyLink()],
  ["ignore", "Ada could not be ignored.", ({ ignore }) => ignore()],
  ["unignore", "Ada could not be unignored.", ({ unignore }) => unignore()],
  [
    "invite",
    "Ada could not be invited to Garden. The homeserver refused the invitation: you may not.",
    ({ inviteToServer }) => inviteToServer(space("Garden")),
  ],
])("the reader hears of it when %s is refused: %s", async (request, text, act) => {
  const toasts: Toast[] = [];
  // Holds just what the cases touch. The room has a partner, since ignore, unignore and
  // inviteToServer would otherwise do nothing and raise no toast, and confirm agrees so that a
  // question asked first does not stop the request.
  const place = {
    core: pair.core,
    chosenPlace: { openAfterLeaving: () => {} },
    system: { copyText: async () => {} },
    clock: () => 0,
    room: conversation(person("Ada")),
    dialogs: { confirm: async () => true },
    toast: (toast: Toast) => toasts.push(toast),
  };
  pair.host.refuses(request, "Forbidden", "you may not");
  act(rowMenuActions(place as unknown as RowMenuPlace));
  // The actions return nothing to await, so the toast is polled for. Comparing the whole list also
  // catches a second toast raised with it.
  await vi.waitFor(() => expect(toasts).toEqual([{ kind: "Failure", text }]));
});
