import { LATEST_MS } from "../event-reader.ts";
import { type Content, type MatrixEvent, number, record, text } from "../matrix-event.ts";
import { drawableText } from "../text/drawable.ts";

/** For how long a poll takes votes. Matrix has no word for it, so other clients see the end that we send then. */
const DURATION = "io.talvero.poll_duration";

/**
 * When a poll ends by itself. It runs from when the homeserver got it: its maker may have been without a network for long, or
 * have a wrong clock. One that is to end at no time that a calendar has does not end by itself.
 */
export function endsAtOf({ origin_server_ts: sentAt }: MatrixEvent, content: Content): number | undefined {
  const duration = number(content[DURATION]);
  return duration !== undefined && sentAt + duration <= LATEST_MS ? sentAt + duration : undefined;
}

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
  const plain = Array.isArray(texts)
    ? texts.map(record).find((one) => one?.mimetype === undefined || one.mimetype === "text/plain")
    : undefined;
  const words = plain ? text(plain.body) : (text(older) ?? text(body));
  return words && drawableText(words);
}

/** A new poll's event. The older form is the one that every client reads today. */
export function startedPoll(
  question: string,
  answers: readonly string[],
  allowsMultiple: boolean,
  durationMs: number,
): { readonly type: string; readonly content: Content } {
  const type = "org.matrix.msc3381.poll.start";
  const options = answers.map((answer) => answer.trim()).filter((answer) => answer !== "");
  const words = [question.trim(), ...options.map((answer, index) => `${index + 1}. ${answer}`)].join("\n");
  const texts = (body: string) => ({ "org.matrix.msc1767.text": body });
  return {
    type,
    content: {
      [type]: {
        kind: "org.matrix.msc3381.poll.disclosed",
        max_selections: allowsMultiple ? options.length : 1,
        question: { ...texts(question.trim()), body: question.trim(), msgtype: "m.text" },
        answers: options.map((answer, index) => ({ id: `${index + 1}`, ...texts(answer) })),
      },
      ...texts(words),
      [DURATION]: durationMs,
    },
  };
}
