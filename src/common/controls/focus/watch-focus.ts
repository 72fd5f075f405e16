/**
 * Calls `lost` when what had the focus in `root` has gone from the page and nothing has taken the focus since. It is told
 * what is left of where that stood. An inner root hears of it before the one round it. Gives what ends the watch.
 */
export function watchFocus(root: HTMLElement, lost: (left: Element) => void): () => void {
  const blurred = ({ target, relatedTarget }: FocusEvent): void => {
    if (relatedTarget || !(target instanceof Element)) return;
    const around: Element[] = [];
    for (let element = target.parentElement; element; element = element.parentElement) around.push(element);
    // An element that is being taken out is still in the page here.
    queueMicrotask(() => {
      if (target.isConnected || document.activeElement !== document.body) return;
      lost(around.find((element) => element.isConnected) ?? document.body);
    });
  };
  root.addEventListener("focusout", blurred);
  return () => root.removeEventListener("focusout", blurred);
}
