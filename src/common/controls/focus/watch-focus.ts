/**
 * Calls `lost` when what had the focus in `root` has gone from sight and nothing has taken the focus since. It is told
 * what is left of where that stood. An inner root hears of it before the one round it. Gives what ends the watch.
 */
export function watchFocus(root: HTMLElement, lost: (left: Element) => void): () => void {
  const blurred = ({ target, relatedTarget }: FocusEvent): void => {
    if (relatedTarget || !(target instanceof Element)) return;
    const around: Element[] = [];
    for (let element = target.parentElement; element; element = element.parentElement) around.push(element);
    // An element that is being taken out is still in the page here.
    queueMicrotask(() => {
      if (target.checkVisibility() || document.activeElement !== document.body) return;
      lost(around.find((element) => element.checkVisibility()) ?? document.body);
    });
  };
  root.addEventListener("focusout", blurred);
  return () => root.removeEventListener("focusout", blurred);
}
