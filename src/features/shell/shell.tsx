/*
 * Builds the window's root and decides which frame fills it. `Shell` lays the providers and hosts
 * for icons, toasts, dialogues and recovery around `AccountFrame`, which reads the account and the
 * close from the core and hands a signed-in reader on to `SessionFrame`. Because the hosts stand
 * above that choice, they keep their state when one frame gives way to another.
 */
import { SIGNING_OUT } from "../../common/controls/account/use-sign-out.ts";
import { AppIconChoiceProvider } from "../../common/controls/app-icon-choice.tsx";
import { DialogLayer } from "../../common/controls/dialogs/dialog-layer.tsx";
import { ToastHost } from "../../common/controls/toasts/toast-host.tsx";
import { signedInUser } from "../../common/core/signed-in-user.ts";
import { useStore, useStorePart } from "../../common/core/use-store.ts";
import { pageOf } from "../../common/core/window-page.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { Account } from "../../shared/core-port/account.ts";
import { RecoveryHost } from "../encryption/use-recovery-flow.tsx";
import { UpdateAnnouncer } from "../settings/updates/update-notices.tsx";
import { SignInPage } from "../sign-in/sign-in-page.tsx";
import { CaptionButtons } from "./caption-buttons.tsx";
import { ClosingPage } from "./closing-page.tsx";
import { Frame } from "./frame.tsx";
import { SessionFrame } from "./session-frame.tsx";
import styles from "./shell.module.css";
import type { Surroundings } from "./surroundings.ts";
import { TitleBand } from "./title-band.tsx";

/** What the window says while it has no page. */
const WAITS: Readonly<Partial<Record<Account["kind"], string>>> = {
  Restoring: "Restoring the session...",
  SigningOut: SIGNING_OUT,
};

interface ShellProps extends Surroundings {
  readonly bridge: PageBridge;
}

/** The page's root: the frame that fits the account, under everything that stays whatever the frame shows. */
export function Shell({ bridge, ...surroundings }: ShellProps) {
  const { core, updates } = surroundings;
  const automatic = useStore(core.setting("autoUpdates"));
  const icon = useStore(core.setting("appIcon"));
  // Takes just the signed-in user out of the account, so a change such as `sync` going offline
  // concerns the frames below and not the dialogues.
  const reader = useStorePart(core.account, signedInUser);
  // Nobody is left to answer once the app closes, and a question would lie over what it waits for.
  const isClosing = useStore(core.closing) !== undefined;
  // Dialogues lie inside the toast host, so both they and the frames can reach it. The caption
  // buttons stand beside the dialogue layer and not in it, which keeps them usable while a
  // dialogue is open.
  return (
    <div className={styles.shell}>
      <AppIconChoiceProvider choice={icon}>
        <ToastHost>
          <UpdateAnnouncer updates={updates} automatic={automatic} />
          <DialogLayer reader={isClosing ? undefined : reader} className={styles.frame}>
            <RecoveryHost core={core} system={surroundings.system}>
              <AccountFrame bridge={bridge} {...surroundings} />
            </RecoveryHost>
          </DialogLayer>
        </ToastHost>
      </AppIconChoiceProvider>
      {bridge.platform !== "macOS" && <CaptionButtons bridge={bridge} />}
    </div>
  );
}

/** Nothing but the account and the app's close decide which frame stands. */
function AccountFrame({ bridge, ...surroundings }: ShellProps) {
  const { core } = surroundings;
  const account = useStore(core.account);
  const closing = useStore(core.closing);
  // Comes before any look at the account: a close shows its page even while the reader is still
  // signed in.
  if (closing !== undefined) return <Frame band={<TitleBand title="" />} page={<ClosingPage />} isOther />;
  if (account.kind === "SignedIn") {
    // The key gives another user a frame built from scratch, so no state of the previous reader,
    // such as the held recovery page, carries over.
    return (
      <SessionFrame
        key={account.userId}
        {...surroundings}
        account={account}
        platform={bridge.platform}
        zoomKeys={bridge}
      />
    );
  }
  // `closing` is undefined by now, and without a session there is no recovery step to pass. While
  // restoring or signing out the page is empty and the text from `WAITS` stands in its stead.
  const page = pageOf(account, undefined, false, closing);
  return (
    <Frame
      band={<TitleBand title="" />}
      page={page === "SignIn" && <SignInPage core={core} />}
      isOther={account.kind !== "Restoring"}
      wait={WAITS[account.kind]}
    />
  );
}
