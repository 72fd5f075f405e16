/*
 * Checks when typed words become a question to the directory and whose answers reach the listener.
 * The clock is faked and the answers are settled by hand, so a test decides whether an answer
 * comes before or after the next key.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { person } from "../../../testing/records.ts";
import { KEY_PAUSE_MS } from "../key-pause.ts";
import { DirectorySearch } from "./directory-search.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function searching() {
  const asked: { readonly term: string; readonly answer: PromiseWithResolvers<readonly PersonFace[]> }[] = [];
  const heard: unknown[] = [];
  const search = new DirectorySearch(
    (term) => {
      const answer = Promise.withResolvers<readonly PersonFace[]>();
      asked.push({ term, answer });
      return answer.promise;
    },
    {
      found: (term, people) => heard.push([term, people.map(({ displayName }) => displayName)]),
      failed: (error) => heard.push(error),
    },
  );
  // The async form also lets promise callbacks run, so an answer settled before `rest` has been
  // heard after it.
  return { search, asked, heard, rest: () => vi.advanceTimersByTimeAsync(KEY_PAUSE_MS) };
}

test("asks once the keys rest, for the trimmed words, and never for blanks", async () => {
  const { search, asked, heard, rest } = searching();
  search.type("a");
  // This restarts the pause that "a" began, so "a" is not asked for.
  search.type(" ada ");
  await rest();
  expect(asked.map(({ term }) => term)).toEqual(["ada"]);
  asked[0]?.answer.resolve([person("Ada")]);
  await rest();
  expect(heard).toEqual([["ada", ["Ada"]]]);
  search.type("   ");
  await rest();
  expect(asked).toHaveLength(1);
});

test("drops the answers and failures of words that were replaced, and everything once it is closed", async () => {
  const { search, asked, heard, rest } = searching();
  search.type("ada");
  await rest();
  search.type("adam");
  // "adam" has moved the generation from 1 to 2, so this failure of generation 1 goes unheard.
  asked[0]?.answer.reject(new Error("late"));
  await rest();
  search.close();
  // Closing moved the generation on to 3, which drops this answer of generation 2; "eve" is not
  // even asked for.
  asked[1]?.answer.resolve([person("Adam")]);
  search.type("eve");
  await rest();
  expect(heard).toEqual([]);
  expect(asked).toHaveLength(2);
});
