/*
 * Checks the Linux login item on real files in a temporary folder: how a path is quoted, how the
 * entry is written and removed, and which hand-edited entries count as on. The last test covers
 * when a login item is offered at all.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { execValue, LOGIN_ITEM_FILES_ON_DISK, linuxLoginItem } from "./linux-login-item.ts";
import { createLoginItem } from "./login-item.ts";

let folder: string;
beforeEach(() => {
  // The inner folder isn't made here, so turning on has to create it; the cleanup removes its
  // parent.
  folder = join(mkdtempSync(join(tmpdir(), "talvero-login-")), "autostart");
});
afterEach(() => rmSync(join(folder, ".."), { recursive: true }));
const itemOf = (image: string) => linuxLoginItem(folder, image, LOGIN_ITEM_FILES_ON_DISK);
const entry = (): string => readFileSync(join(folder, "Talvero.desktop"), "utf8");

it("quotes the image's path for the key and then for the entry", () => {
  // Two rounds of escaping: `$` becomes `\$` for the quoted argument, and the entry's own escaping
  // doubles that backslash to `\\$`.
  expect(execValue("/home/a b/T$.AppImage")).toBe('"/home/a b/T\\\\$.AppImage" --autostart');
  // A backslash goes through both rounds and ends as four, while `%` is doubled because a single
  // one starts a field code.
  expect(execValue('/a"b`c\\d%e')).toBe('"/a\\\\"b\\\\`c\\\\\\\\d%%e" --autostart');
});

describe("the start at login", () => {
  it.each(["/opt/Talvero.AppImage", '/a"b$c`d\\e%f g.AppImage'])("turns on and off for %s", async (image) => {
    const item = itemOf(image);
    // Turning off before anything was written succeeds, since removing a missing file is no
    // failure.
    expect(await item.set(false)).toBe("Changed");
    expect(await item.isOn()).toBe(false);
    expect(await item.set(true)).toBe("Changed");
    expect(await item.isOn()).toBe(true);
    expect(await itemOf("/elsewhere.AppImage").isOn()).toBe(false);
    expect(await item.set(false)).toBe("Changed");
    expect(await item.isOn()).toBe(false);
  });

  it("refuses a path that would add lines to the entry", async () => {
    // The text is built before the write begins, so a refusal leaves no file and `entry` throws as
    // it reads.
    expect(await itemOf("/a\nExec=evil").set(true)).toBe("Refused");
    expect(entry).toThrow();
  });

  // Spaces around the equals sign don't count, and of a repeated key the first decides. Either
  // switch-off key beats a matching `Exec`, and lines in other groups or behind `#` are passed
  // over.
  it.each<[string, boolean]>([
    ["[Desktop Entry]\nExec =  EXEC", true],
    ["[Desktop Entry]\nExec=EXEC\nExec=other", true],
    ["[Desktop Entry]\nExec=other\nExec=EXEC", false],
    ["[Desktop Entry]\nExec=EXEC\nHidden=true", false],
    ["[Desktop Entry]\nExec=EXEC\nX-GNOME-Autostart-enabled=false", false],
    ["[Desktop Action New]\nExec=EXEC", false],
    ["[Desktop Entry]\n#Exec=EXEC", false],
  ])("reads the entry %j as %s", async (text, on) => {
    mkdirSync(folder);
    // The replacement is a function because `$` in a replacement string can be read as a pattern.
    writeFileSync(
      join(folder, "Talvero.desktop"),
      text.replaceAll("EXEC", () => execValue("/T")),
    );
    expect(await itemOf("/T").isOn()).toBe(on);
  });

  it("is offered to a packed image only", () => {
    const of = { autostartFolder: folder, files: LOGIN_ITEM_FILES_ON_DISK };
    const environment = { ...of, platform: "Linux", program: ["/node", "/T.js"] } as const;
    expect(createLoginItem({ ...environment, packed: false, appImage: "/T" })).toBeUndefined();
    expect(createLoginItem({ ...environment, packed: true, appImage: undefined })).toBeUndefined();
    expect(createLoginItem({ ...environment, packed: true, appImage: "/T" })).toBeDefined();
  });
});
