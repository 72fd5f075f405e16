import { type Content, record, text, texts } from "../matrix-event.ts";

/** The reader's push rules as their account data holds them; nothing in them is checked. */
export type PushRules = Content;

/** What a rule may ask about an event and its room. */
export interface AlertSubject {
  readonly roomId: string;
  /** By its clear type where that is known. */
  readonly type: string;
  readonly sender: string;
  readonly stateKey?: string | undefined;
  readonly content: Content;
  readonly memberCount: number;
  /** The name that the room shows for the reader. */
  readonly readerName: string;
  /** Whether the sender may alert the whole room ("room"). */
  readonly mayNotify: (key: string) => boolean;
}

/** What the rules make of an event. */
export interface Verdict {
  readonly notify: boolean;
  /** The event mentions the reader, or a word that they watch for. */
  readonly highlight: boolean;
}

const SILENT: Verdict = { notify: false, highlight: false };
/** The first rule that matches decides, in this order of the kinds. */
const KINDS = ["override", "content", "room", "sender", "underride"] as const;
export type RuleKind = (typeof KINDS)[number];

/** Rules that look for a mention in the words. They are for the messages of clients that don't say whom they mention. */
const BY_WORDS: readonly unknown[] = [
  ".m.rule.contains_display_name",
  ".m.rule.contains_user_name",
  ".m.rule.roomnotif",
];

/**
 * What the reader's rules say of an event. The homeserver does the same for events that it can read; for encrypted ones
 * only we can.
 */
export function judge(rules: PushRules, subject: AlertSubject): Verdict {
  const tellsMentions = subject.content["m.mentions"] !== undefined;
  for (const kind of KINDS) {
    for (const rule of rulesOf(rules, kind)) {
      if (rule.enabled === false || (tellsMentions && BY_WORDS.includes(rule.rule_id))) continue;
      if (matches(kind, rule, subject)) return verdictOf(rule.actions);
    }
  }
  return SILENT;
}

export function rulesOf(rules: PushRules, kind: RuleKind): readonly Content[] {
  const list = record(rules.global)?.[kind];
  return Array.isArray(list) ? list.map(record).filter((rule) => rule !== undefined) : [];
}

function verdictOf(actions: unknown): Verdict {
  if (!Array.isArray(actions)) return SILENT;
  const isHighlight = (action: Content | undefined): boolean =>
    action?.set_tweak === "highlight" && action.value !== false;
  return { notify: actions.includes("notify"), highlight: actions.map(record).some(isHighlight) };
}

function matches(kind: RuleKind, rule: Content, subject: AlertSubject): boolean {
  switch (kind) {
    case "room":
      return rule.rule_id === subject.roomId;
    case "sender":
      return rule.rule_id === subject.sender;
    case "content":
      return holdsWord(text(subject.content.body), text(rule.pattern));
    default:
      return Array.isArray(rule.conditions)
        ? rule.conditions.every((condition) => isMet(record(condition) ?? {}, subject))
        : true;
  }
}

function isMet(condition: Content, subject: AlertSubject): boolean {
  switch (condition.kind) {
    case "event_match": {
      const value = text(valueAt(text(condition.key), subject));
      const pattern = text(condition.pattern);
      if (condition.key === "content.body") return holdsWord(value, pattern);
      return value !== undefined && pattern !== undefined && expression(pattern, false).test(value);
    }
    case "event_property_is":
      return valueAt(text(condition.key), subject) === condition.value;
    case "event_property_contains": {
      const values = valueAt(text(condition.key), subject);
      return Array.isArray(values) && values.includes(condition.value);
    }
    case "contains_display_name":
      return holdsWord(text(subject.content.body), escapeGlob(subject.readerName));
    case "room_member_count":
      return isCount(text(condition.is) ?? "", subject.memberCount);
    case "sender_notification_permission":
      return subject.mayNotify(text(condition.key) ?? "");
    default:
      return false;
  }
}

/** A value of the event by its dotted path; a backslash makes a dot part of a name. */
function valueAt(path: string | undefined, { roomId, type, sender, stateKey, content }: AlertSubject): unknown {
  if (path === undefined) return undefined;
  const names = path.match(/(?:\\.|[^.\\])+/g)?.map((name) => name.replace(/\\(.)/g, "$1")) ?? [];
  const event: unknown = { room_id: roomId, type, sender, state_key: stateKey, content };
  return names.reduce<unknown>((value, name) => {
    const parent = record(value);
    return parent && Object.hasOwn(parent, name) ? parent[name] : undefined;
  }, event);
}

function isCount(written: string, count: number): boolean {
  const [, sign = "", digits = ""] = /^(==|<=|>=|<|>|)(\d+)$/.exec(written) ?? [];
  if (digits === "") return false;
  const limit = Number(digits);
  if (sign === "<") return count < limit;
  if (sign === ">") return count > limit;
  if (sign === "<=") return count <= limit;
  if (sign === ">=") return count >= limit;
  return count === limit;
}

function holdsWord(body: string | undefined, pattern: string | undefined): boolean {
  return body !== undefined && pattern !== undefined && pattern !== "" && expression(pattern, true).test(body);
}

const GLOB = /[*?]/g;
const escapeGlob = (value: string): string => value.replace(GLOB, "\\$&");
const expressions = new Map<string, RegExp>();

/** The glob as an expression that ignores case: of the whole value, or of words within a text. */
function expression(glob: string, asWord: boolean): RegExp {
  const key = `${asWord} ${glob}`;
  const known = expressions.get(key);
  if (known) return known;
  const source = glob.replace(/\\[*?]|\*+|\?|[^*?\\]+|\\/g, (part) => {
    if (part.startsWith("*")) return asWord ? "\\S*?" : "[^]*?";
    if (part === "?") return asWord ? "\\S" : "[^]";
    return RegExp.escape(part === "\\*" || part === "\\?" ? part.slice(1) : part);
  });
  const letter = "[\\p{L}\\p{N}_]";
  const made = new RegExp(asWord ? `(?<!${letter})(?:${source})(?!${letter})` : `^(?:${source})$`, "iu");
  if (expressions.size > 500) expressions.clear();
  expressions.set(key, made);
  return made;
}

/** Whether an event addresses the reader, by the list of mentions that its sender put beside the text. */
export function mentionsPerson(content: Content, userId: string): boolean {
  return texts(record(content["m.mentions"])?.user_ids).includes(userId);
}
