import type { Locator } from "playwright-core";
import { expect } from "vitest";
import { findingsOn } from "./accessibility.ts";
import { type BuiltPageOptions, builtPages } from "./built-page.ts";
import type { ScriptedCore } from "./scripted-core.ts";

/** What somebody presses, by role. */
const PRESSED = ["button", "menuitem", "menuitemcheckbox", "tab", "combobox", "switch"] as const;

/**
 * For a file of page tests: the result opens the app and gives what walks it from one state to the next. `audit` looks
 * at a part of the page, or at all of it, as it stands by then.
 */
export function auditedPages() {
  const openPage = builtPages();
  return async (core: ScriptedCore, options?: BuiltPageOptions) => {
    const page = await openPage(core, { reducedMotion: true, ...options });
    const button = (name: string) => page.getByRole("button", { name, exact: true });
    return {
      page,
      button,
      form: page.getByRole("form"),
      dialog: page.getByRole("dialog"),
      menu: page.getByRole("menu"),
      notices: page.getByRole("region", { name: "Notices" }),
      press: (name: string) => button(name).first().click(),
      /** Presses what lies on top by that name, whatever it is. "menu of " before a name asks for its menu. */
      pressOnTop: (words: string) => {
        const name = words.replace(/^menu of /, "");
        const [first, ...others] = PRESSED.map((role) => page.getByRole(role, { name, exact: true }));
        const found = others.reduce((either, other) => either.or(other), first as Locator);
        return found.last().click({ button: name === words ? "left" : "right" });
      },
      choose: (name: string) => page.getByRole("menuitem", { name, exact: true }).click(),
      type: (text: string) => page.keyboard.type(text),
      key: (name: string) => page.keyboard.press(name),
      /** Waits for the words. */
      until: (words: string) => page.getByText(words).first().waitFor(),
      audit: async (what: string, part = page.locator("html")) => expect.soft(await findingsOn(part), what).toEqual([]),
    };
  };
}
