import { type Content, record, text } from "../matrix-event.ts";

/** Both forms of a poll's start: the standard's, and the older one that many clients still write. */
export function pollOf(content: Content): Content | undefined {
  return record(content["m.poll"]) ?? record(content["org.matrix.msc3381.poll.start"]);
}

export function questionOf(content: Content): string | undefined {
  const poll = pollOf(content);
  return poll && wordsOf(poll.question);
}

/** The text of a part of a poll, in any of the forms that clients write. */
export function wordsOf(part: unknown): string | undefined {
  const { "m.text": texts, "org.matrix.msc1767.text": older, body } = record(part) ?? {};
  if (Array.isArray(texts)) {
    const plain = texts.map(record).find((one) => one?.mimetype === undefined || one.mimetype === "text/plain");
    if (plain) return text(plain.body);
  }
  return text(older) ?? text(body);
}
