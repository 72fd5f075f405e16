import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { Page } from "playwright-core";

const AXE = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

interface Finding {
  readonly id: string;
  readonly nodes: readonly {
    readonly target: readonly string[];
    readonly html: string;
    readonly any: readonly { readonly message: string }[];
  }[];
}

/** Colours that the design gives: of people, of initials on faces, and of rows that stand back. */
const GIVEN_COLOURS = ["[data-colour]", "[class*=_initials_]", "[class*=_faint_] *", "[class*=_line_]"];

/** What somebody with a screen reader, or with weak eyes where colours count, would stumble over on the page now. */
export async function findingsOn(page: Page, { colours = false } = {}): Promise<readonly string[]> {
  await page.evaluate(AXE);
  const findings = await page.evaluate(
    async (given) => {
      const axe = (window as unknown as { axe: { run(options: unknown): Promise<{ violations: Finding[] }> } }).axe;
      if (given) {
        // Empty layers over the page let presses through, but the check can't look through them.
        for (const layer of document.querySelectorAll<HTMLElement>("div, span"))
          if (!layer.textContent && getComputedStyle(layer).pointerEvents === "none") layer.style.display = "none";
      }
      const { violations } = await axe.run({
        runOnly: ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa"],
        rules: {
          "color-contrast": { enabled: given !== undefined },
          // The engine makes a scrolling box without controls a stop of its own.
          "scrollable-region-focusable": { enabled: false },
          // A line that quotes a message is named by what its press does.
          "label-content-name-mismatch": { enabled: false },
        },
      });
      return violations.map((finding) => ({
        ...finding,
        nodes: finding.nodes.filter(
          ({ target }) =>
            finding.id !== "color-contrast" || !document.querySelector(target[0] ?? "")?.matches(`${given}`),
        ),
      }));
    },
    colours ? GIVEN_COLOURS : undefined,
  );
  return findings.flatMap(({ id, nodes }) =>
    nodes.map(({ html, any }) => `${id}: ${html.slice(0, 200)} ${any[0]?.message ?? ""}`.trim()),
  );
}
