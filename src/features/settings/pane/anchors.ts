import { isByKeyboard, stillIdle } from "../../../common/core/reader-input.ts";
import type { SettingRow, Subsection } from "../navigation/section-words.ts";

/** The marks by which the pane finds what it scrolls to. An element carries one of them at most. */
const SUBSECTION_ATTRIBUTE = "data-subsection";
const ROW_ATTRIBUTE = "data-setting-row";
const ANCHORED = `[${SUBSECTION_ATTRIBUTE}],[${ROW_ATTRIBUTE}]`;

export type AnchorAttributes = Readonly<Record<string, string>>;

/** For the heading of a subsection. */
export const subsectionAnchor = ({ id }: Pick<Subsection, "id">): AnchorAttributes => ({ [SUBSECTION_ATTRIBUTE]: id });

/** For the outermost element of a setting, or for the heading that stands for it. */
export const rowAnchor = ({ anchor }: Pick<SettingRow, "anchor">): AnchorAttributes => ({ [ROW_ATTRIBUTE]: anchor });

/** An element's mark as a heading or a row. */
const anchorOf = (element: Element): string | null =>
  element.getAttribute(SUBSECTION_ATTRIBUTE) ?? element.getAttribute(ROW_ATTRIBUTE);

/** How often, and how many times, it is tried to focus what can't be seen yet. */
const FOCUS_EVERY_MS = 50;
const MOST_TRIES = 60;

/**
 * Puts a reader who goes by the keyboard at the first of the marked headings and rows, so that Tab leads on from there. A
 * section shows only once it has been read; whoever has gone on by then stays where they are.
 */
export async function focusFirst(pane: Element, anchors: readonly string[]): Promise<void> {
  if (!isByKeyboard()) return;
  const isStillIdle = stillIdle();
  for (let tries = 0; tries < MOST_TRIES && isStillIdle(); tries += 1) {
    const all = Array.from(pane.querySelectorAll<HTMLElement>(ANCHORED));
    const first = all.find((element) => anchors.includes(anchorOf(element) ?? ""));
    if (first) first.tabIndex = -1;
    first?.focus({ preventScroll: true });
    if (first && first === document.activeElement) return;
    await new Promise((resolve) => setTimeout(resolve, FOCUS_EVERY_MS));
  }
}

/** Where the tops of the drawn subsection headings stand on the screen, by their ids. */
export const headingTops = (pane: Element): ReadonlyMap<string, number> => topsOf(pane, `[${SUBSECTION_ATTRIBUTE}]`);

/** Where the tops of the drawn subsection headings and rows stand on the screen, by their ids. */
export const anchorTops = (pane: Element): ReadonlyMap<string, number> => topsOf(pane, ANCHORED);

function topsOf(pane: Element, selector: string): ReadonlyMap<string, number> {
  return new Map(
    Array.from(pane.querySelectorAll(selector), (element) => [
      anchorOf(element) ?? "",
      element.getBoundingClientRect().top,
    ]),
  );
}
