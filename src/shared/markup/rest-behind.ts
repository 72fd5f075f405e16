/** What was typed on behind a text that has gone out meanwhile; none where something else stands there by now. */
export const restBehind = (text: string, sent: string): string | undefined =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : undefined;
