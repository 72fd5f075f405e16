/*
 * Maps the chosen settings page to the component that renders it. The overview works on the shared
 * editor, while the other pages get the core and the room's id; the moderation lists are also told
 * what the reader may do.
 */
import type { Core } from "../../common/core/core.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { ModerationListPage } from "./moderation/moderation-list-page.tsx";
import { OverviewPage } from "./overview/overview-page.tsx";
import { PermissionsPage } from "./permissions/permissions-page.tsx";
import type { SettingsPage } from "./settings-pages.ts";
import type { SettingsEditor } from "./use-room-settings.ts";

interface PageBodyProps {
  readonly page: SettingsPage;
  readonly editor: SettingsEditor;
  readonly core: Core;
  readonly roomId: RoomId;
  readonly onInvite: () => void;
}

/** The page of the settings that is shown, without its title. */
export function PageBody({ page, editor, core, roomId, onInvite }: PageBodyProps) {
  const { rights } = editor.loaded;
  // There is no default case: a page added to SettingsPage needs its own case, or this returns
  // undefined.
  switch (page) {
    case "Overview":
      return <OverviewPage editor={editor} core={core} />;
    case "Permissions":
      return <PermissionsPage core={core} roomId={roomId} />;
    // Acting on an invite depends on the right to kick. Without the right to invite, onInvite is
    // passed as undefined.
    case "Invites":
      return (
        <ModerationListPage
          {...{ core, roomId }}
          kind="Invites"
          mayAct={rights.canKick}
          onInvite={rights.canInvite ? onInvite : undefined}
        />
      );
    case "Bans":
      return <ModerationListPage {...{ core, roomId }} kind="Bans" mayAct={rights.canUnban} />;
  }
}
