/*
 * Turns the reader's settings and the system's media queries into marks on the root element, an
 * installed look sheet and messages to the main process. Every change runs `#update`, which
 * rewrites the marks at once and then lets `#askSheet` decide whether a new sheet is needed. When
 * the sheet arrives it is installed and `#update` runs again, because a colour theme may be marked
 * only once its sheet is there. Until the core has answered, the look of the last run fills in for
 * the theme choices.
 */
import type { ReaderSettings } from "../../../common/core/settings/reader-settings.ts";
import { contrastWriting, FORCED_COLOURS_QUERY, writeOwnColours } from "../../../common/look/contrast.ts";
import { MOTION_QUERY, motionInForce, writeMotion } from "../../../common/look/motion.ts";
import { COLOUR_SCHEME_QUERY, writeRootTheme } from "../../../common/look/root-theme.ts";
import type { SheetSlot } from "../../../common/look/sheet-slot.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { ColourTheme, LookSheetRequest, SettingFlag } from "../../../shared/core-port/settings.ts";
import { Logger } from "../../../shared/log.ts";
import { colourThemeOf } from "../../../shared/look/colour-themes.ts";
import type { KeptLook } from "./kept-look.ts";

const logger = new Logger("composition/renderer/look/look-applier");

const FLAGS = [
  "UnderlineLinks",
  "SwitchIndicators",
  "SaturateCustomColours",
  "SyncContrast",
  "ReducedMotion",
  "SyncMotion",
] as const satisfies readonly SettingFlag[];

/** What the system asks of the page's look. */
export interface LookMedia {
  readonly colourScheme: MediaQueryList;
  readonly forcedColours: MediaQueryList;
  readonly reducedMotion: MediaQueryList;
}

export function lookMediaOf(window: Window): LookMedia {
  return {
    colourScheme: window.matchMedia(COLOUR_SCHEME_QUERY),
    forcedColours: window.matchMedia(FORCED_COLOURS_QUERY),
    reducedMotion: window.matchMedia(MOTION_QUERY),
  };
}

/** Tells something only when it is known and another than the time before. */
function onChange<Value>(tell: (value: Value) => void): (value: Value | undefined) => void {
  let told: Value | undefined;
  return (value) => {
    // Unknown values are passed over and leave `told` as it is. Given undefined, 100, 100, 110, it
    // tells 100 and 110.
    if (value === undefined || value === told) return;
    told = value;
    tell(value);
  };
}

/** Keeps the page in the reader's look: marks on the root, the look sheet, and what the main process has to know. */
export class LookApplier {
  readonly #settings: ReaderSettings;
  readonly #root: HTMLElement;
  readonly #media: LookMedia;
  readonly #slot: SheetSlot;
  readonly #stops: readonly (() => void)[];
  readonly #tellTheme;
  readonly #tellZoom;
  readonly #tellIcon;
  readonly #last: KeptLook | undefined;
  readonly #keep: (look: KeptLook) => void;
  #sheet: string | undefined;
  /**
   * The newest request. It serves both to tell whether another is needed and to recognise answers
   * that came too late.
   */
  #asked: LookSheetRequest | undefined;
  /**
   * Whether the installed look sheet draws a colour theme. Marked on the root without one, the theme would leave every
   * surface without a colour.
   */
  #hasLayer: boolean;
  #isClosed = false;

  constructor(
    settings: ReaderSettings,
    root: HTMLElement,
    media: LookMedia,
    bridge: Pick<PageBridge, "setThemeSource" | "setZoom" | "setAppIcon">,
    slot: SheetSlot,
    kept: { readonly last: KeptLook | undefined; readonly keep: (look: KeptLook) => void },
  ) {
    this.#settings = settings;
    this.#root = root;
    this.#media = media;
    this.#slot = slot;
    this.#last = kept.last;
    this.#keep = kept.keep;
    // A kept look names a colour theme only if its sheet drew one, as `#update` leaves the id out
    // otherwise. This relies on the creator having installed that kept sheet in the slot already.
    this.#hasLayer = kept.last?.choices.colourThemeId !== undefined;
    // The bridge's methods are handed over without their object, so they can't rely on `this`.
    this.#tellTheme = onChange(bridge.setThemeSource);
    this.#tellZoom = onChange(bridge.setZoom);
    this.#tellIcon = onChange(bridge.setAppIcon);
    const stores = [
      ...(["theme", "deviceDarkTheme", "colourTheme", "appIcon"] as const).map(settings.setting),
      ...FLAGS.map(settings.settingFlag),
      // Read last: the look's sheet also depends on the others, and would be made anew for each that came later.
      settings.setting("lookSettings"),
    ];
    this.#stops = [
      ...stores.map((store) => store.subscribe(this.#update)),
      ...Object.values(media).map((query: MediaQueryList) => {
        query.addEventListener("change", this.#update);
        return () => query.removeEventListener("change", this.#update);
      }),
    ];
    // Writes the marks right away from the last look, the system and the defaults, whatever the
    // core has answered by now.
    this.#update();
  }

  close(): void {
    // A sheet request may still be under way. The flag keeps its answer from being installed
    // afterwards.
    this.#isClosed = true;
    for (const stop of this.#stops) stop();
  }

  /** Until the core has answered, the system's contrast is followed and nothing else is on. */
  #isOn(flag: (typeof FLAGS)[number]): boolean {
    // `===` binds tighter than `??`, so the comparison is the fallback for a flag that isn't known
    // yet.
    return this.#settings.settingFlag(flag).snapshot() ?? flag === "SyncContrast";
  }

  readonly #update = (): void => {
    const { setting } = this.#settings;
    const last = this.#last?.choices;
    // Kept apart from `choices`, because the sheet must be asked for with the theme's id even
    // while the mark is held back. Otherwise the layer that allows the mark would never be
    // requested.
    const colourThemeId = setting("colourTheme").snapshot() ?? last?.colourThemeId;
    const choices = {
      theme: setting("theme").snapshot() ?? last?.theme,
      deviceDarkTheme: setting("deviceDarkTheme").snapshot() ?? last?.deviceDarkTheme,
      colourThemeId: this.#hasLayer ? colourThemeId : undefined,
    };
    writeRootTheme(this.#root, this.#media.colourScheme, choices);
    // Nothing is stored before a sheet has arrived in this run, so an early reload still finds the
    // earlier look.
    if (this.#sheet !== undefined) this.#keep({ choices, sheet: this.#sheet });
    this.#mark("underlineLinks", this.#isOn("UnderlineLinks"));
    this.#mark("switchIndicators", this.#isOn("SwitchIndicators"));
    const contrast = contrastWriting({
      forcedColours: this.#media.forcedColours.matches,
      syncContrast: this.#isOn("SyncContrast"),
    });
    writeOwnColours(this.#root, contrast);
    const motion = motionInForce({
      reducedMotion: this.#isOn("ReducedMotion"),
      syncMotion: this.#isOn("SyncMotion"),
      systemReduces: this.#media.reducedMotion.matches,
    });
    writeMotion(this.#root, motion);
    // The main process hears the core's answers alone. A theme from the last run is not told, and
    // `onChange` drops undefined.
    this.#tellTheme(setting("theme").snapshot());
    this.#tellZoom(setting("lookSettings").snapshot()?.zoom);
    this.#tellIcon(setting("appIcon").snapshot());
    void this.#askSheet(colourThemeOf(colourThemeId), contrast.sheetColours);
  };

  #mark(name: "underlineLinks" | "switchIndicators", isOn: boolean): void {
    if (isOn) this.#root.dataset[name] = "on";
    else delete this.#root.dataset[name];
  }

  /** Asks for the look sheet when what it depends on has changed. Only the newest answer is installed. */
  async #askSheet(colourTheme: ColourTheme | undefined, colours: LookSheetRequest["colours"]): Promise<void> {
    const settings = this.#settings.setting("lookSettings").snapshot();
    if (!settings) return;
    const saturateCustomColours = this.#isOn("SaturateCustomColours");
    const before = this.#asked;
    // Compares objects by identity, so `colourThemeOf` has to give the same object for the same
    // id. The early return also ends the circle in which an installed sheet calls `#update`, which
    // comes back here.
    if (
      before?.settings === settings &&
      before.saturateCustomColours === saturateCustomColours &&
      before.colourTheme === colourTheme &&
      before.colours === colours
    ) {
      return;
    }
    const request: LookSheetRequest = {
      settings,
      saturateCustomColours,
      colours,
      ...(colourTheme && { colourTheme }),
    };
    // Set before the wait, so that updates in the meantime see this request and don't send it
    // again.
    this.#asked = request;
    const isNewest = (): boolean => request === this.#asked && !this.#isClosed;
    try {
      const sheet = await this.#settings.lookSheet(request);
      if (!isNewest()) return;
      this.#slot.install(sheet);
      this.#sheet = sheet;
      // The layer counts as present only if the sheet was made with written colours. With colours
      // left out, the theme stays unmarked even though the request named it. Both fields are set
      // before `#update`, which reads them.
      this.#hasLayer = colourTheme !== undefined && colours === "Written";
      this.#update();
    } catch (error) {
      // The installed sheet and `#hasLayer` stay as they were. The failed request remains in
      // `#asked`, so the next one goes out when one of its parts changes.
      logger.error("the look's sheet could not be asked for", { error });
    }
  }
}
