/** What was typed on behind a text that has gone out meanwhile; none where something else stands there by now. */
export const restBehind = (text: string, sent: string): string | undefined =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : undefined;

/**
 * A text without what has gone out of it meanwhile, which is nothing where files went without a text. An earlier draft may
 * stand before it.
 */
export function withoutSent(text: string, sent: string): string {
  if (sent.trim() === "") return text;
  const behind = restBehind(text, sent);
  const at = text.lastIndexOf(`\n${sent}`);
  if (behind !== undefined || at < 0) return behind ?? text;
  const rest = text.slice(at + 1 + sent.length).trimStart();
  return rest === "" ? text.slice(0, at) : `${text.slice(0, at)}\n${rest}`;
}
