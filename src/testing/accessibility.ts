import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { Locator } from "playwright-core";

const AXE = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

interface Finding {
  readonly id: string;
  readonly nodes: readonly {
    readonly element: Element;
    readonly html: string;
    readonly any: readonly { readonly message: string }[];
  }[];
}

interface Axe {
  run(part: Element, options: unknown): Promise<{ readonly violations: readonly Finding[] }>;
}

/** What the design gives, by the rule that would have it otherwise. */
const GIVEN: Readonly<Record<string, readonly string[]>> = {
  "color-contrast": [
    // Initials, code, what a text calls by name, and the button that takes something on have colours of their own.
    "[class*=_initials_], [data-code], [data-run=Mention], [data-run=Command], [class*=_success_]",
    // A channel that is muted or not joined stands back, and so does a message that is on its way.
    "[class*=_faint_] *, [class*=_faded_], [class*=_faded_] *",
    // Faint on the window's own ground.
    "[data-roving-item] [class*=_line_], [class*=_wait_]",
  ],
  "label-content-name-mismatch": [
    // Initials are a picture, and what stands beside a name is its description.
    ":has([class*=_initials_]), [aria-description]",
    // A quoted line is named by what its press does.
    "[aria-label^='Jump to the message']",
  ],
  // The engine makes a scrolling box without controls a stop of its own.
  "scrollable-region-focusable": ["[data-bar]"],
};

/** What somebody with a screen reader, or with weak eyes, would stumble over in the part as it stands, in each theme. */
export async function findingsOn(part: Locator): Promise<readonly string[]> {
  await part.waitFor({ state: "attached" });
  const page = part.page();
  if (!(await page.evaluate(() => "axe" in window))) {
    await page.evaluate(AXE);
    // A colour that fades over is none to measure.
    await page.evaluate(() => {
      const still = new CSSStyleSheet();
      still.replaceSync("*, ::before, ::after { transition: none !important }");
      document.adoptedStyleSheets.push(still);
    });
  }
  return part.evaluate(async (element, given) => {
    const { axe } = window as unknown as { readonly axe: Axe };
    const root = document.documentElement;
    const { theme: before } = root.dataset;
    // The layers over the page let presses through, but the check of colours can't look through them.
    const layers = [...document.querySelectorAll<HTMLElement>("div, span")].filter(
      (layer) =>
        (!layer.textContent || (layer.ariaLive && !layer.contains(element))) &&
        getComputedStyle(layer).pointerEvents === "none",
    );
    for (const layer of layers) layer.style.display = "none";
    const found = new Map<string, string[]>();
    for (const theme of ["light", "ash", "dark", "onyx"]) {
      root.dataset.theme = theme;
      const { violations } = await axe.run(element, {
        // Another theme changes nothing but colours.
        runOnly: theme === "light" ? ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa"] : ["color-contrast"],
        resultTypes: ["violations"],
        elementRef: true,
        preload: false,
      });
      for (const { id, nodes } of violations)
        for (const { element: faulty, html, any } of nodes) {
          if (given[id]?.some((selector) => faulty.matches(selector))) continue;
          const finding = `${id}: ${html.slice(0, 200)} ${any[0]?.message ?? ""}`.trim();
          found.set(finding, [...(found.get(finding) ?? []), theme]);
        }
    }
    for (const layer of layers) layer.style.display = "";
    if (before) root.dataset.theme = before;
    return [...found].map(([finding, themes]) => `${themes.join(", ")}: ${finding}`);
  }, GIVEN);
}
