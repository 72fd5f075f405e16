/*
 * Picks the settings section to draw and hands it just the parts of the app that it uses. The
 * section's name looks up a drawing function in a table, which takes what it needs from one shared
 * bundle of surroundings and returns the element. The result is memoised, so a redraw of the
 * parent reaches the section only when the name, the bundle or the callback changes.
 */
import { memo, type ReactNode } from "react";
import type { Core } from "../../common/core/core.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { System } from "../../common/core/system.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import { AccessibilitySection } from "./accessibility/accessibility-section.tsx";
import { AccountSection } from "./account/account-section.tsx";
import { AppearanceSection } from "./appearance/appearance-section.tsx";
import { ChangelogSection } from "./changelog/changelog-section.tsx";
import { DevicesSection } from "./devices/devices-section.tsx";
import { EncryptionSection } from "./encryption/encryption-section.tsx";
import type { SettingsSection } from "./navigation/sections.ts";
import { NotificationsSection } from "./notifications-section.tsx";
import { SystemSection } from "./system/system-section.tsx";
import { UpdatesSection } from "./updates/updates-section.tsx";

/** What the sections reach the rest of the app through. */
export interface SectionSurroundings {
  readonly core: Core;
  readonly platform: DesktopPlatform;
  readonly stores: PageStores;
  readonly system: System;
  readonly clock: () => number;
  readonly diagnostics: PageBridge;
  readonly updates: PageBridge;
  readonly startSettings: PageBridge;
  readonly changelog: string;
  readonly onClose: () => void;
  readonly onReport: () => void;
}

interface ShownSectionProps {
  readonly section: SettingsSection;
  readonly surroundings: SectionSurroundings;
  readonly onShow: (section: SettingsSection) => void;
}

/**
 * Called as a plain function and not mounted as a component, so a drawing must not use hooks
 * itself; the section it returns can.
 */
type Drawing = (surroundings: SectionSurroundings, onShow: ShownSectionProps["onShow"]) => ReactNode;

/**
 * The Record type demands an entry for every SettingsSection, so a newly added section fails to
 * compile until it has its drawing here.
 */
const DRAWINGS: Readonly<Record<SettingsSection, Drawing>> = {
  MyAccount: ({ core }) => <AccountSection core={core} />,
  Encryption: ({ core, stores, onClose }) => (
    <EncryptionSection core={core} verification={stores.verification} onClose={onClose} />
  ),
  Devices: ({ stores, system, clock }) => <DevicesSection devices={stores.devices} system={system} clock={clock} />,
  Appearance: ({ core, system }) => <AppearanceSection core={core} system={system} />,
  Notifications: ({ core, platform }) => <NotificationsSection core={core} platform={platform} />,
  Updates: ({ core, updates }) => <UpdatesSection core={core} updates={updates} />,
  System: ({ core, diagnostics, startSettings, platform, onReport }) => (
    <SystemSection {...{ core, diagnostics, startSettings, platform, onReport }} />
  ),
  // The one drawing that uses onShow: its section can send the reader on to Appearance.
  Accessibility: ({ core, platform }, onShow) => (
    <AccessibilitySection core={core} platform={platform} onOpenAppearance={() => onShow("Appearance")} />
  ),
  Changelog: ({ changelog }) => <ChangelogSection text={changelog} />,
};

/** The section on show. It stays as it is while the navigation is searched and the pane is scrolled. */
export const ShownSection = memo(function ShownSection({ section, surroundings, onShow }: ShownSectionProps) {
  // The memo compares props by identity, so a surroundings object built anew on each draw of the
  // parent would redraw the section every time.
  return DRAWINGS[section](surroundings, onShow);
});
