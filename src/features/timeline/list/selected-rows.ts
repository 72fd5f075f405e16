/**
 * The selected text of a list, where it reaches over several rows: each row's begins a line. Copied by the engine, blank
 * lines would part them.
 */
export function selectedRowsText(list: Element): string | undefined {
  const selection = getSelection();
  const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
  const rows = [...list.children].filter((row) => range?.intersectsNode(row));
  if (!selection || !range || rows.length < 2) return undefined;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  // Only what is selected can be had as text with the lines that it shows.
  const texts = rows.map((row) => {
    const part = document.createRange();
    part.selectNodeContents(row);
    if (range.compareBoundaryPoints(Range.START_TO_START, part) > 0)
      part.setStart(range.startContainer, range.startOffset);
    if (range.compareBoundaryPoints(Range.END_TO_END, part) < 0) part.setEnd(range.endContainer, range.endOffset);
    selection.removeAllRanges();
    selection.addRange(part);
    return selection.toString().trim();
  });
  if (anchorNode && focusNode) selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  return texts.filter((text) => text !== "").join("\n");
}
