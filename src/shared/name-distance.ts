import { folded } from "./folded.ts";

/** The distance of names that don't hold what was typed. */
export const NO_MATCH = 3;

/** No name is looked for by more letters. Each word of a pasted article would be looked for in each of thousands. */
const MOST_LETTERS = 255;

/**
 * Gives how near the nearest of some names is to what was typed, all folded: -1 when it is that, 0 when it begins with that,
 * 1 when its words begin with the words typed, 2 when it only holds them.
 */
export function nameDistance(typed: string): (...names: readonly string[]) => number {
  if (typed.length > MOST_LETTERS) return () => NO_MATCH;
  const words = typed.split(/\s+/).filter(Boolean);
  const wanted = words.join(" ");
  const distanceOf = (whole: string): number => {
    const name = /^[#@!]/.test(whole) ? whole.slice(1) : whole;
    if (name.startsWith(wanted)) return name === wanted ? -1 : 0;
    if (!words.every((word) => name.includes(word))) return NO_MATCH;
    const parts = name.split(/[^\p{L}\p{N}]+/u);
    return words.every((word) => parts.some((part) => part.startsWith(word))) ? 1 : 2;
  };
  return (...names) => Math.min(...names.map(distanceOf));
}

/** What a person is found by, folded. */
export interface PersonWords {
  readonly names: readonly string[];
  /** Without the "@", and as far as its colon. */
  readonly address: string;
  readonly localPart: string;
}

export function personWords(userId: string, ...names: readonly string[]): PersonWords {
  const address = folded(userId.slice(1));
  const forms = names.map(folded);
  for (const name of forms.filter((form) => SELDOM_TYPED.test(form))) forms.push(name.replace(SELDOM_TYPED, "$1"));
  return { names: forms, address, localPart: address.replace(/:.*/, "") };
}

/** The apostrophe of O'Brien, and the blank of 田中 太郎. */
const SELDOM_TYPED = /'|([\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af])\s/;

/**
 * Gives how near a person is to what was typed, by any of their names and by their address. What stands after its colon
 * counts only for whoever types one: all of a homeserver's people have it.
 */
export function personDistance(typed: string): (person: PersonWords) => number {
  const wanted = typed.replace(/^@/, "");
  const isAddress = wanted.includes(":");
  const distanceOf = nameDistance(wanted);
  return ({ names, address, localPart }) => distanceOf(...names, isAddress ? address : localPart);
}

/** Whether somebody is named by their whole id: so they are found also by whoever shares no room with them. */
export const isWholeId = (words: string): boolean => /^@[^\s:]+:\S+$/.test(words);

/** Whether only the homeserver's name in a person's address holds what was typed. Directories of people find them so. */
export function isFoundByHomeserver(typed: string): (person: PersonWords) => boolean {
  const [personOff, addressOff] = [personDistance(typed), nameDistance(typed.replace(/^@/, ""))];
  return (person) => personOff(person) === NO_MATCH && addressOff(person.address) < NO_MATCH;
}

/** Those who are at all near, the nearest first and else as they stand. */
export const nearest = <Item>(items: readonly Item[], distanceOf: (item: Item) => number): readonly Item[] =>
  items
    .map((item) => ({ item, distance: distanceOf(item) }))
    .filter(({ distance }) => distance < NO_MATCH)
    .sort((one, other) => one.distance - other.distance)
    .map(({ item }) => item);
