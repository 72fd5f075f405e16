import { expect, test } from "vitest";
import { folded, foldedPlaces } from "./folded.ts";

// What readers of each language take for the same word, however it was typed.
test.each([
  ["don’t", "don't"],
  ["“well‑known”", '"well-known"'],
  ["CAFÉ", "cafe\u0301"],
  ["Köln", "koln"],
  ["Straße", "STRASSE"],
  ["Smørrebrød", "smorrebrod"],
  ["Łódź", "lodz"],
  ["Nguyễn", "nguyen"],
  ["İstanbul", "ıstanbul"],
  ["ΟΔΌΣ", "οδος"],
  ["Ёжик", "ежик"],
  ["за́мок", "замок"],
  ["שָׁלוֹם", "שלום"],
  ["مُحَمَّد", "محمد"],
  ["أحمد", "احمد"],
  ["ｶﾞｽ", "ガス"],
  ["Ｔｏｋｙｏ", "tokyo"],
  ["한글".normalize("NFD"), "한글"],
  ["й".normalize("NFD"), "й"],
  ["𝐁𝐞𝐧", "ben"],
  ["so\u00adft\u200b", "soft"],
])("%s is %s", (one, other) => {
  expect(folded(one)).toBe(folded(other));
  // The search index folds what it has in small letters.
  expect(folded(one.toLowerCase())).toBe(folded(one));
});

// Here the mark makes another letter, and so another word.
test.each([
  ["мой", "мои"],
  ["їжак", "іжак"],
  ["ўсё", "усе"],
  ["がき", "かき"],
  ["パン", "バン"],
  ["한", "하"],
  ["¯\\_(ツ)_/¯", " "],
  ["ㅋㅋㅜㅜ", "ㅋ쿠"],
  ["हिन्दी", "हन्द"],
  ["น้ำ", "นำ"],
])("%s is not %s, nor does it hold it", (one, other) => {
  expect(folded(one)).not.toContain(folded(other));
});

test("a part of the folded text leads back to its letters", () => {
  const text = "Die Straße zum за́мок";
  const { form, written } = foldedPlaces(text);
  expect(form).toBe(folded(text));
  const found = ["strasse", "ras", "zum", "замок", "за"].map((word) => {
    const { start, end } = written(form.indexOf(word), form.indexOf(word) + word.length);
    return text.slice(start, end);
  });
  expect(found).toEqual(["Straße", "raß", "zum", "за́мок", "за́"]);
});
