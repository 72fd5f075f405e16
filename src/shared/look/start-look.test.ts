import { expect, test } from "vitest";
import type { SettingValue, SettingValues } from "../core-port/settings.ts";
import { defaultLookSettings } from "./look-settings.ts";
import { readStartLook } from "./start-look.ts";

function keeperWith(colourTheme: string): Parameters<typeof readStartLook>[0] {
  const settings: Partial<SettingValues> = {
    theme: "System",
    deviceDarkTheme: "Onyx",
    colourTheme,
    lookSettings: { ...defaultLookSettings(), roundness: 2, accent: "#E91E63", zoom: 110 },
    appIcon: "Dark",
  };
  return {
    // The cast hides that a setting absent from the list above comes back undefined.
    setting: async (name) => settings[name] as SettingValue<typeof name>,
    settingFlag: async (flag) => flag === "SyncContrast",
  };
}

test("the start look holds the choices, and the sheet with and without colours", async () => {
  const look = await readStartLook(keeperWith("SLATE_TIDE"));
  expect(look).toMatchObject({
    theme: "System",
    deviceDarkTheme: "Onyx",
    syncContrast: true,
    zoom: 110,
    appIcon: "Dark",
  });
  expect(look.colourTheme?.name).toBe("Slate Tide");
  expect(look.lookSheet).toContain("--colour-theme-gradient:");
  expect(look.lookSheet).toContain("#e91e63");
  // Roundness 2 doubles the 8px corner.
  expect(look.measuresSheet).toContain("--radius-medium: 16px 16px 16px 16px;");
  // Colours in these sheets start with #, so none may have slipped in.
  expect(look.measuresSheet).not.toContain("#");
});

test("a kept colour theme that is gone leaves no layer", async () => {
  const look = await readStartLook(keeperWith("GONE"));
  // Looks at the keys because the entry must be absent, not merely undefined.
  expect(Object.keys(look)).not.toContain("colourTheme");
  expect(look.lookSheet).not.toContain("data-colour-theme");
});
