import type { SettingRow, Subsection } from "../navigation/section-words.ts";

/** The marks by which the pane finds what it scrolls to. An element carries one of them at most. */
const SUBSECTION_ATTRIBUTE = "data-subsection";
const ROW_ATTRIBUTE = "data-setting-row";

export type AnchorAttributes = Readonly<Record<string, string>>;

/** For the heading of a subsection. */
export const subsectionAnchor = ({ id }: Pick<Subsection, "id">): AnchorAttributes => ({ [SUBSECTION_ATTRIBUTE]: id });

/** For the outermost element of a setting, or for the heading that stands for it. */
export const rowAnchor = ({ anchor }: Pick<SettingRow, "anchor">): AnchorAttributes => ({ [ROW_ATTRIBUTE]: anchor });

/** An element's mark as a heading or a row. */
const anchorOf = (element: Element): string | null =>
  element.getAttribute(SUBSECTION_ATTRIBUTE) ?? element.getAttribute(ROW_ATTRIBUTE);

/** Where the tops of the drawn subsection headings stand on the screen, by their ids. */
export const headingTops = (pane: Element): ReadonlyMap<string, number> => topsOf(pane, `[${SUBSECTION_ATTRIBUTE}]`);

/** The same for headings and rows alike. */
export const anchorTops = (pane: Element): ReadonlyMap<string, number> =>
  topsOf(pane, `[${SUBSECTION_ATTRIBUTE}],[${ROW_ATTRIBUTE}]`);

function topsOf(pane: Element, selector: string): ReadonlyMap<string, number> {
  return new Map(
    Array.from(pane.querySelectorAll(selector), (element) => [
      anchorOf(element) ?? "",
      element.getBoundingClientRect().top,
    ]),
  );
}
