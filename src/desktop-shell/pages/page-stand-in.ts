import { STAND_IN, type StandIn, type StandInFrame } from "../../shared/bridge/stand-in.ts";

const nextFrame = (): Promise<unknown> => new Promise((drawn) => requestAnimationFrame(drawn));

const hasFrame = ({ script, width, height, pixelRatio, isDark }: StandInFrame): boolean =>
  script === document.querySelector<HTMLScriptElement>("script[defer]")?.src &&
  width === innerWidth &&
  height === innerHeight &&
  pixelRatio === devicePixelRatio &&
  isDark === matchMedia("(prefers-color-scheme: dark)").matches;

/** Whether the document has its style sheet, once that is decided. */
async function hasStyles(): Promise<boolean> {
  const link = document.querySelector<HTMLLinkElement>("link[rel=stylesheet]");
  if (link === null) return false;
  if (!link.sheet) await new Promise((loaded) => link.addEventListener("load", loaded, { once: true }));
  return true;
}

/**
 * Shows a snapshot of the window as it was left, after the page's first frame and before its script has run. Completes
 * when that is about to be drawn, or when it is of no use, and answers which.
 */
export async function showStandIn(text: string): Promise<boolean> {
  let scriptRuns = false;
  document.addEventListener("DOMContentLoaded", () => {
    scriptRuns = true;
  });
  await nextFrame();
  // What is done before the frame is drawn holds it up.
  await new Promise((drawn) => setTimeout(drawn));
  const left = JSON.parse(text) as StandIn;
  if (!hasFrame(left.frame) || !(await hasStyles())) return false;
  const element = standInOf(left, STAND_IN);
  // Without its fonts the engine would write all texts twice.
  await Promise.allSettled([
    ...left.fonts.map((font) => document.fonts.load(font)),
    ...Array.from(element.querySelectorAll("img"), (picture) => picture.decode()),
  ]);
  if (scriptRuns) return false;
  putStandIn(left, element);
  await nextFrame();
  return true;
}

/** Refers to nothing outside, so that a test can run it in a page as it stands. */
export function standInOf({ markup, day }: StandIn, id: string): HTMLElement {
  const element = document.createElement("div");
  element.id = id;
  element.style.cssText = "position: fixed; inset: 0";
  element.innerHTML = markup;
  for (const styled of element.querySelectorAll<HTMLElement>("[data-style]"))
    styled.style.cssText = styled.dataset.style ?? "";
  // What was sent "today" isn't of today any more.
  if (day !== new Date().toDateString())
    for (const time of element.querySelectorAll("time"))
      if (/day/i.test(time.textContent)) time.style.visibility = "hidden";
  return element;
}

/** Shows the stand-in until the page has drawn. Refers to nothing outside: a test can run it in a page as it stands. */
export function putStandIn({ theme, sheet }: StandIn, element: HTMLElement): void {
  /** A page that hasn't drawn anything by then has failed. */
  const LONGEST_MS = 10_000;
  Object.assign(document.documentElement.dataset, theme);
  const styles = new CSSStyleSheet();
  styles.replaceSync(sheet);
  document.adoptedStyleSheets.push(styles);
  document.body.append(element);
  const box = element.querySelector<HTMLElement>("[contenteditable]");
  box?.focus({ preventScroll: true });
  // Behind what stands there already.
  if (box) document.getSelection()?.setPosition(box, box.childNodes.length);
  // A press elsewhere reaches nothing yet, and would take the keyboard from the box.
  element.addEventListener("mousedown", (press) => box?.contains(press.target as Node) || press.preventDefault());
  box?.addEventListener("keydown", (press) => {
    if (press.key !== "Enter" || press.shiftKey || press.isComposing) return;
    press.preventDefault();
    if (press.repeat || !box.textContent.trim()) return;
    // The page sends it once it has come.
    const entered = document.createElement("span");
    entered.hidden = true;
    entered.dataset.entered = "";
    entered.append(...box.childNodes);
    box.before(entered);
  });

  const gone = new MutationObserver(() => {
    if (element.isConnected) return;
    gone.disconnect();
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((adopted) => adopted !== styles);
  });
  gone.observe(document.body, { childList: true });
  setTimeout(() => element.remove(), LONGEST_MS);
}
