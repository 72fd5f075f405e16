/** A part of the window as it was left. Of its markup the styles stand in `data-style`: the page refuses them as they are. */
interface KeptPart {
  /** What the part showed, such as a room. */
  readonly subject: string;
  readonly width: number;
  readonly markup: string;
}

interface KeptWindow {
  readonly frame: string;
  readonly day: string;
  readonly parts: readonly (readonly [name: string, part: KeptPart])[];
}

/** A part that is drawn. */
interface DrawnPart {
  readonly subject: string;
  readonly element: Element;
  /** Whether the part has come, and shows what it would show at a start. */
  readonly isAsAtStart: () => boolean;
}

/** What can't be kept as markup. It leaves its place free. */
const PICTURES = "img[src^='blob:'], video, audio, canvas, iframe";
/** Whether others are there, which nobody knows at a start. */
const PRESENCE = ":is(li, aside) div:has(> [data-presence])";
/** The window is drawn by then. What is drawn later may have changed. */
const HOLDS_MS = 2000;
/** More would take longer to draw than the parts themselves take to come. */
const MOST_LETTERS = 400_000;

/**
 * What the parts of the window showed when the app was closed. At the next start that stands in for each of them until its
 * first rows are there: for the eyes only, and just for a moment.
 */
export class KeptViews {
  readonly #frame: () => string;
  readonly #drawn = new Map<string, DrawnPart>();
  #kept = new Map<string, KeptPart>();
  #isOfToday = false;

  /** `frame` tells of what must be the same for a part to look as it did. */
  constructor(frame: () => string) {
    this.#frame = frame;
  }

  /** Takes what the last run kept, for the parts that are about to be drawn. */
  restore(text: string): void {
    const { frame, day, parts } = JSON.parse(text) as KeptWindow;
    if (frame !== this.#frame()) return;
    this.#isOfToday = day === today();
    this.#kept = new Map(parts);
    setTimeout(() => this.#kept.clear(), HOLDS_MS);
  }

  /** What the window shows now, for the next run; nothing where that is of no use. */
  text(): string {
    const parts = [...this.#drawn]
      .filter(([, { isAsAtStart }]) => isAsAtStart())
      .map(([name, { subject, element }]) => [name, { subject, ...keptPart(element) }] as const);
    if (parts.length === 0) return "";
    const text = JSON.stringify({ frame: this.#frame(), day: today(), parts } satisfies KeptWindow);
    return text.length > MOST_LETTERS ? "" : text;
  }

  /** Follows a part while it stands; gives what ends that. */
  follow(name: string, part: DrawnPart): () => void {
    this.#drawn.set(name, part);
    return () => {
      if (this.#drawn.get(name) === part) this.#drawn.delete(name);
    };
  }

  /** What the part showed last, once. */
  take(name: string, subject: string): { readonly width: number; readonly content: DocumentFragment } | undefined {
    const kept = this.#kept.get(name);
    if (kept?.subject !== subject) return undefined;
    this.#kept.delete(name);
    const content = contentOf(kept.markup);
    if (!this.#isOfToday) hideDays(content);
    return { width: kept.width, content };
  }
}

const today = (): string => new Date().toDateString();

/** What was sent "today" when the app was closed isn't of today any more. */
function hideDays(content: DocumentFragment): void {
  for (const time of content.querySelectorAll("time"))
    if (/day/i.test(time.textContent)) time.style.visibility = "hidden";
}

/** The part as it looks: what is out of view is left out, and what is scrolled moved up. */
function keptPart(part: Element): Pick<KeptPart, "width" | "markup"> {
  const view = part.getBoundingClientRect();
  const copy = part.cloneNode(true) as Element;
  const copies = copy.querySelectorAll<HTMLElement>("*");
  for (const [index, original] of part.querySelectorAll("*").entries()) {
    const copied = copies[index];
    if (copied === undefined) continue;
    copied.removeAttribute("id");
    // A row says all of its message there once more.
    copied.removeAttribute("aria-label");
    moveUp(copied, original.scrollTop);
    if (original.localName === "li") shortenRow(copied, original.getBoundingClientRect(), view);
    else if (original.matches(PICTURES)) keepPlace(copied, original.getBoundingClientRect());
  }
  dropPresence(copy);
  for (const styled of copy.querySelectorAll("[style]")) {
    styled.setAttribute("data-style", styled.getAttribute("style") ?? "");
    styled.removeAttribute("style");
  }
  return { width: view.width, markup: copy.innerHTML };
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

function dropPresence(part: Element): void {
  for (const dot of part.querySelectorAll(PRESENCE)) {
    const face = dot.previousElementSibling;
    // It has a cut for the dot.
    if (face instanceof HTMLElement) face.style.maskImage = "none";
    dot.remove();
  }
}

function contentOf(markup: string): DocumentFragment {
  const template = document.createElement("template");
  template.innerHTML = markup;
  for (const styled of template.content.querySelectorAll<HTMLElement>("[data-style]"))
    styled.style.cssText = styled.dataset.style ?? "";
  return template.content;
}
