import { STAND_IN, type StandIn } from "../../../shared/bridge/stand-in.ts";
import { betweenWords, composing } from "../../core/composing.ts";
import { type Caret, caretIn } from "../editor/field-caret.ts";
import { isPlainMarkdown, plainFieldMarkdown, plainFieldText } from "../editor/field-text.ts";

/** A part of the window that is drawn. */
interface DrawnPart {
  /** What the part shows, such as a room. */
  readonly subject: string;
  readonly element: Element;
  /** Whether the part has come, and shows what it would show at a start. */
  readonly isAsAtStart: () => boolean;
}

/** What can't be kept as markup. It leaves its place free. */
const PICTURES = "img[src^='blob:'], video, audio, canvas, iframe";
/** Whether others are there, which nobody knows at a start. */
const PRESENCE = ":is(li, aside) div:has(> [data-presence])";
/** What a view marks so isn't there at a start, and dialogues neither. */
const PASSING = "[data-passing], [role=dialog]";
/** A view marks so what it keeps only while the part of that name is followed. */
const KEPT_WITH = "data-kept-with";
const MESSAGE_BOX = "[role=textbox][contenteditable]";
/** A page that takes longer says so, which the reader is to see. */
const STANDS_IN_MS = 2000;
/** All parts are drawn so long after the first one. What is drawn later may have changed. */
const HOLDS_MS = 2000;
/** More would take longer to draw than the page takes to come. */
const MOST_LETTERS = 500_000;
const MOST_LETTERS_OF_DRAFT = 2000;
/** In a draft, what makes its words look other than they are written. */
const FORMATTED = ":not(p, br.ProseMirror-trailingBreak, [data-emoji])";

/**
 * What the parts of the window showed when the app was closed. That stands in for the page until its script has run, and
 * then for each part until its first rows are there: for the eyes only, and just for a moment.
 */
export class KeptViews {
  readonly #drawn = new Map<string, DrawnPart>();
  #left = document.getElementById(STAND_IN);
  #isDrawn = false;
  /** Whether a word is being composed in the message box that stands in, which goes on in the page's own. */
  #holdsWord = false;

  constructor() {
    setTimeout(() => betweenWords(() => this.#isDrawn || this.#left?.remove()), STANDS_IN_MS);
  }

  /** The window as it is left, for the next start; nothing where that would be of no use. */
  standIn(): string | undefined {
    const page = document.getElementById("root")?.firstElementChild;
    const parts = [...this.#drawn].map(([name, part]) => ({ name, ...part, isKept: part.isAsAtStart() }));
    if (!page || !parts.some(({ isKept }) => isKept)) return undefined;
    const standIn: StandIn = {
      frame: {
        script: document.querySelector<HTMLScriptElement>("script[defer]")?.src ?? "",
        width: innerWidth,
        height: innerHeight,
        pixelRatio: devicePixelRatio,
        isDark: matchMedia("(prefers-color-scheme: dark)").matches,
      },
      day: new Date().toDateString(),
      theme: { ...document.documentElement.dataset },
      sheet: document.adoptedStyleSheets
        .flatMap(({ cssRules }) => [...cssRules].map((rule) => rule.cssText))
        .join("\n"),
      fonts: [...new Set([...document.fonts].filter(({ status }) => status === "loaded").map(fontOf))],
      markup: markupOf(page, parts),
    };
    const text = JSON.stringify(standIn);
    return text.length > MOST_LETTERS ? undefined : text;
  }

  /** Follows a part while it stands; gives what ends that. */
  follow(name: string, part: DrawnPart): () => void {
    this.#drawn.set(name, part);
    return () => {
      if (this.#drawn.get(name) === part) this.#drawn.delete(name);
    };
  }

  /** What the part showed last, once. Whoever asks draws the page that the window was left with. */
  take(name: string, subject: string): LeftPart | undefined {
    if (!this.#isDrawn) {
      this.#isDrawn = true;
      const drop = (): void => this.#left?.remove();
      queueMicrotask(() => (this.#holdsWord ? betweenWords(drop) : drop()));
      setTimeout(() => betweenWords(() => this.end()), HOLDS_MS);
    }
    // All of it still stands over the page.
    if (this.#holdsWord) return undefined;
    const part = this.#part(name, subject);
    if (!part?.hasChildNodes()) return undefined;
    const content = new DocumentFragment();
    content.append(...part.childNodes);
    return { width: Number(part.dataset.width), content };
  }

  /** The message box that stands in, if the part beside it showed the same. */
  messageBox(beside: string, subject: string): LeftMessageBox | undefined {
    const box = this.#part(beside, subject) && this.#left?.querySelector<HTMLElement>(MESSAGE_BOX);
    if (!box) return undefined;
    this.#holdsWord = composing.snapshot();
    return {
      label: box.getAttribute("aria-label") ?? undefined,
      takeWritten: (take) =>
        betweenWords(() => {
          const line = box.parentElement;
          if (line === null) return;
          const written = {
            entered: Array.from(line.querySelectorAll("[data-entered]"), (sent) =>
              plainFieldMarkdown(plainFieldText(sent)),
            ),
            text: plainFieldText(box),
            draft: box.dataset.draft ?? "",
            caret: caretIn(box),
          };
          // Whoever holds on to it would hold the whole window as it was left.
          box.remove();
          take(written);
        }),
    };
  }

  #part(name: string, subject: string): HTMLElement | undefined {
    const part = this.#left?.querySelector<HTMLElement>(`[data-part=${name}]`);
    return part?.dataset.subject === subject ? part : undefined;
  }

  /** Something else is drawn than what the window was left with. */
  end(): void {
    this.#left?.remove();
    this.#left = null;
  }
}

interface LeftPart {
  readonly width: number;
  readonly content: DocumentFragment;
}

interface LeftMessageBox {
  readonly label: string | undefined;
  /** Gives what the reader has written into it, once, and whether they are still at it: between two of their words. */
  takeWritten(take: (written: Written) => void): void;
}

export interface Written {
  /** The texts that were sent off by Enter, and are still to be sent, in the message dialect. */
  readonly entered: readonly string[];
  readonly text: string;
  /** What the box held at first. */
  readonly draft: string;
  /** None where the box doesn't have the focus. */
  readonly caret: Caret | undefined;
}

interface PartToKeep {
  readonly name: string;
  readonly subject: string;
  readonly element: Element;
  readonly isKept: boolean;
}

/** The text of a box that a start can show as it stood there; none of one with formats. */
function draftIn(box: Element): string {
  const lines = box.querySelector("p")
    ? Array.from(box.children, ({ textContent }) => textContent)
    : [plainFieldText(box)];
  const draft = lines.join("\n");
  return draft.length > MOST_LETTERS_OF_DRAFT || box.querySelector(FORMATTED) || !isPlainMarkdown(draft) ? "" : draft;
}

const fontOf = ({ style, weight, family }: FontFace): string => `${style} ${weight} 16px ${family}`;

/** The page as it looks: what is out of view is left out, and what is scrolled moved up. */
function markupOf(page: Element, parts: readonly PartToKeep[]): string {
  const copy = page.cloneNode(true) as Element;
  const copies = copy.querySelectorAll<HTMLElement>("*");
  const isDrawn = (name: string): boolean => parts.some((part) => part.name === name);
  const views = new Map(parts.map(({ element }) => [element, element.getBoundingClientRect()]));
  for (const [index, original] of page.querySelectorAll("*").entries()) {
    const copied = copies[index];
    if (copied === undefined) continue;
    // A glyph refers to its cut by that.
    if (original.localName !== "mask") copied.removeAttribute("id");
    copied.removeAttribute("inert");
    // What a menu belongs to is lit while that is open.
    copied.removeAttribute("aria-expanded");
    copied.removeAttribute("data-menu-open");
    // A row says all of its message there once more.
    if (!original.matches(MESSAGE_BOX)) copied.removeAttribute("aria-label");
    moveUp(copied, original.scrollTop);
    if (original.localName === "li") {
      const view = views.get(parts.find(({ element }) => element.contains(original))?.element ?? page);
      if (view) shortenRow(copied, original.getBoundingClientRect(), view);
    } else if (original.matches(PICTURES)) keepPlace(copied, original.getBoundingClientRect());
    const part = parts.find(({ element }) => element === original);
    if (part)
      Object.assign(copied.dataset, { part: part.name, subject: part.subject, width: views.get(original)?.width });
    const keptWith = original.getAttribute(KEPT_WITH);
    if (part?.isKept === false || (keptWith !== null && !isDrawn(keptWith))) copied.replaceChildren();
    else if (original.matches(PASSING)) copied.remove();
  }
  dropPresence(copy);
  leaveOnlyMessageBox(copy);
  for (const styled of copy.querySelectorAll("[style]")) {
    styled.setAttribute("data-style", styled.getAttribute("style") ?? "");
    styled.removeAttribute("style");
  }
  return copy.outerHTML;
}

/** The reader may write at once, but reaches nothing else. */
function leaveOnlyMessageBox(copy: Element): void {
  const box = copy.querySelector<HTMLElement>(MESSAGE_BOX);
  if (!box) {
    copy.setAttribute("inert", "");
    return;
  }
  const draft = draftIn(box);
  box.dataset.draft = draft;
  box.replaceChildren(draft.endsWith("\n") ? `${draft}\n` : draft);
  box.setAttribute("contenteditable", "plaintext-only");
  for (let inside = box; inside.parentElement && inside.parentElement !== copy; inside = inside.parentElement)
    for (const beside of inside.parentElement.children) if (beside !== inside) beside.setAttribute("inert", "");
}

function moveUp(scroller: HTMLElement, pixels: number): void {
  const inner = scroller.firstElementChild;
  if (pixels === 0 || !(inner instanceof HTMLElement)) return;
  inner.style.marginTop = `${-pixels}px`;
  // The rest may fit in, and would take the scroll bar's width.
  scroller.style.overflowY = "scroll";
}

/** Leaves of a row above the view its height, and nothing of one below it. */
function shortenRow(row: HTMLElement, { top, bottom, height }: DOMRect, view: DOMRect): void {
  if (top >= view.bottom) row.remove();
  else if (bottom <= view.top) {
    row.replaceChildren();
    row.style.height = `${height}px`;
  }
}

function keepPlace(picture: HTMLElement, { width, height }: DOMRect): void {
  const place = document.createElement("span");
  place.className = picture.className;
  place.style.cssText = `display: inline-block; width: ${width}px; height: ${height}px`;
  picture.replaceWith(place);
}

function dropPresence(page: Element): void {
  for (const dot of page.querySelectorAll(PRESENCE)) {
    const face = dot.previousElementSibling;
    // It has a cut for the dot.
    if (face instanceof HTMLElement) face.style.maskImage = "none";
    dot.remove();
  }
}
