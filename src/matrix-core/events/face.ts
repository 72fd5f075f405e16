import type { Face, PersonFace } from "../../shared/core-port/people.ts";
import { type Content, type MatrixEvent, text } from "../matrix-event.ts";
import type { RoomStore } from "../storage/room-store.ts";
import { givenName } from "../text/given-name.ts";

const PALETTE_SIZE = 8;
const MARKS = /^[\s#@!*+_.~-]+/;
const REMARK = /(?<=\S)\s+(\([^()]*\)|\[[^[\]]*\])\s*$/;

/** A first letter that doesn't change with the next one. */
const PLAIN_LETTER = /^[a-z0-9](?![^ -~])/i;
/** Its tables take long to load, and most names begin with a plain letter. */
let graphemes: Intl.Segmenter | undefined;

/** How the avatar of a person, room or space is drawn everywhere: its colour follows the id, so a new name keeps it. */
export function faceOf(id: string, name: string, avatarUrl?: string): Face {
  const face = { avatarIndex: paletteIndexOf(id), initials: initialsOf(name) };
  return avatarUrl?.startsWith("mxc://") ? { ...face, avatarUrl } : face;
}

/** A person who has no name of their own, or one of which nothing can be seen, goes by the first part of their id. */
export const personName = (userId: string, name: unknown): string =>
  givenName(name) ?? givenName(localPartOf(userId)) ?? userId;

export function personFace(userId: string, name?: string, avatarUrl?: string): PersonFace {
  const displayName = personName(userId, name);
  return { userId, displayName, ...faceOf(userId, displayName, avatarUrl) };
}

/** No name that anybody goes by is longer. */
const LONGEST_NAME = 100;
/** No name with an id behind it is longer: the id is to be seen on the same line. */
const LONGEST_BEFORE_ID = 30;

const cut = (name: string, length: number): string =>
  name.length > length ? `${name.slice(0, length).replace(/[\uD800-\uDBFF]$/, "")}…` : name;

/** As much of a person's name as stands among what others say: some fill the room with it. */
export const nameAmongOthers = ({ displayName }: Pick<PersonFace, "displayName">): string =>
  cut(displayName.replace(/\s+/g, " "), LONGEST_NAME);

/** An id within a name, also by a colon that only looks like one. */
const NAMES_AN_ID = /@\S*[:\u0589\u05c3\u02d0\u02f8\u2236\ua789]\S/;

/**
 * A person's name, with their id behind it where it is also somebody else's (`isTaken`): nobody can pass for another one by
 * that. Nor can they by a name that brings the other one's id along.
 */
export function nameToldApart(name: string, userId: string, isTaken: boolean): string {
  const namesAnId = name !== userId && NAMES_AN_ID.test(name.normalize("NFKC"));
  return isTaken || namesAnId ? `${cut(name, LONGEST_BEFORE_ID)} (${userId})` : name;
}

/** A face by what a profile or a member event says of a person. */
export const profileFace = (userId: string, profile: Content | undefined): PersonFace =>
  personFace(userId, text(profile?.displayname), text(profile?.avatar_url));

/** Somebody of the room, also once they have left it. */
export function personOf(room: number, userId: string, rooms: RoomStore): PersonFace {
  return memberFace(userId, rooms.member(room, userId)?.event);
}

/** Whoever leaves, or is put out, is named by the change before that. */
export function memberFace(userId: string, event: MatrixEvent | undefined): PersonFace {
  const { content, unsigned } = event ?? {};
  const isGone = content?.membership === "leave" || content?.membership === "ban";
  return profileFace(userId, isGone && text(content.displayname) === undefined ? unsigned?.prev_content : content);
}

export function localPartOf(userId: string): string {
  return /^@([^:]+):/.exec(userId)?.[1] ?? userId;
}

/** FNV-1a: spreads ids that differ in one letter over the whole palette. */
function paletteIndexOf(id: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < id.length; index++) hash = Math.imul(hash ^ id.charCodeAt(index), 0x01000193);
  return ((hash ^ (hash >>> 16)) >>> 0) % PALETTE_SIZE;
}

/** The first letters of the first and the last word. A bridge puts its network behind everybody's name, in brackets. */
function initialsOf(name: string): string {
  const words = name.replace(MARKS, "").replace(REMARK, "").split(/\s+/).filter(Boolean);
  const chosen = words.length > 1 ? [words[0], words.at(-1)] : words;
  return chosen.map((word) => firstLetterOf(word ?? "")).join("");
}

function firstLetterOf(word: string): string {
  if (PLAIN_LETTER.test(word)) return word.charAt(0).toUpperCase();
  graphemes ??= new Intl.Segmenter(undefined, { granularity: "grapheme" });
  const [first] = graphemes.segment(word.replace(/^[^\p{L}\p{N}\p{Extended_Pictographic}]+/u, "") || word);
  return (first?.segment ?? "").toUpperCase();
}
