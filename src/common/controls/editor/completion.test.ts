/*
 * Checks two halves of autocompletion without an editor: how the text before the caret becomes a
 * trigger, and how the card shows, drops and picks rows for such triggers. All card tests but the
 * last hold back the source's answers and release them by hand, so that an older question can be
 * answered late or a pick can come before its rows. Questions are kept in the order asked and
 * addressed by that index. What the reader would see is read from the card's snapshot.
 */
import { describe, expect, test, vi } from "vitest";
import type { CompletionRow } from "../../../shared/core-port/composing.ts";
import { PILL_CHARACTER } from "../../../shared/markup/document.ts";
import { Completion } from "./completion.ts";
import type { CompletionSource } from "./completion-source.ts";
import { type CompletionTrigger, completionTrigger } from "./completion-trigger.ts";

describe("what can be completed before the caret", () => {
  // An expected string holds the kind, the query and the offset where the completed stretch
  // begins. "/msg  bo" gives 6 because both spaces are skipped, while the 3 of the address with
  // two @ signs points at the first of them.
  test.each<[string, string | undefined, string?]>([
    ["/", "Commands '' 0"],
    ["/ki", "Commands 'ki' 0"],
    ["/kick", "Commands 'kick' 0"],
    ["/kick ", "Others '' 6"],
    ["/msg  bo", "Others 'bo' 6"],
    ["/unban bo", "Banned 'bo' 7"],
    ["/kick @bo", "Members 'bo' 6"],
    ["/kick bo for", undefined],
    ["/me ", undefined],
    ["/Kick ", undefined],
    [" /ki", undefined],
    ["@", "Members '' 0"],
    ["hi\u00a0@an@b", "Members 'an@b' 3"],
    ["hi@an", undefined],
    [`${PILL_CHARACTER} #gen`, "Rooms 'gen' 2"],
    [`${PILL_CHARACTER}@an`, undefined],
    [":s", undefined],
    [":sm", "Emoji 'sm' 0"],
    ["ok :größe+1", "Emoji 'größe+1' 3"],
    [":sm:", undefined],
    [":sm ", undefined],
    [":-D", undefined],
    [":-1", "Emoji '-1' 0"],
  ])("%j: %s", (before, expected) => {
    const found = completionTrigger(before, "FirstLine");
    expect(found && `${found.kind} '${found.query}' ${found.start}`).toBe(expected);
  });

  test("commands belong to the first line alone", () => {
    expect(completionTrigger("/ki", "LaterLine")).toBeUndefined();
    expect(completionTrigger("/kick bo", "LaterLine")).toBeUndefined();
  });
});

const room = (displayName: string): CompletionRow => ({ kind: "Room", roomId: `!${displayName}`, displayName });
const typed = (query: string, start = 0): CompletionTrigger => ({ kind: "Rooms", query, start });

/** A card whose rows come when the test sends them. */
function openCard() {
  const asked: { query: string; answer: (...names: string[]) => Promise<void> }[] = [];
  const source: CompletionSource = (_, query) => {
    const { promise, resolve } = Promise.withResolvers<readonly CompletionRow[]>();
    // The card began to await this promise when it asked, so its continuation runs before the one
    // here. Once answer() has been awaited, a test can look at the card at once.
    const answer = async (...names: string[]) => {
      resolve(names.map(room));
      await promise;
      await Promise.resolve();
    };
    asked.push({ query, answer });
    return promise;
  };
  const card = new Completion(source);
  const shown = () => card.snapshot()?.rows.map((row) => "displayName" in row && row.displayName);
  return { card, asked, shown };
}

describe("the card's rows", () => {
  test("stay while the reader types on, and an overtaken answer is dropped", async () => {
    const { card, asked, shown } = openCard();
    card.follow(typed("g"));
    card.follow(typed("g"));
    await asked[0]?.answer("general", "garden");
    card.follow(typed("ge"));
    card.follow(typed("gen"));
    expect(shown()).toEqual(["general", "garden"]);
    // The third question is answered before the second. When "germany" arrives, the card has
    // counted 3 askings and this was number 2, so its rows are dropped.
    await asked[2]?.answer("general");
    await asked[1]?.answer("germany");
    expect(shown()).toEqual(["general"]);
    expect(asked.map(({ query }) => query)).toEqual(["g", "ge", "gen"]);
    card.follow(typed("g", 7));
    expect(shown()).toBeUndefined();
  });

  test("keep shut in a stretch that the reader closed, until another one is closed", async () => {
    const { card, asked, shown } = openCard();
    card.follow(typed("g"));
    await asked[0]?.answer("general");
    card.close();
    card.follow(typed("ge"));
    await asked[1]?.answer("general");
    // Leaving the stretch doesn't lift the dismissal, and without a trigger the source isn't
    // asked. The next "g" is therefore asked[2], and its rows stay hidden because offset 0 was
    // closed.
    card.follow(undefined);
    card.follow(typed("g"));
    await asked[2]?.answer("general");
    expect(shown()).toBeUndefined();
    card.follow(typed("g", 4));
    await asked[3]?.answer("general");
    expect(shown()).toEqual(["general"]);
    card.follow({ ...typed("g"), block: 9 });
    await asked[4]?.answer("general");
    expect(shown(), "in another line").toEqual(["general"]);
    // Without this, "g" at offset 0 would still be dismissed: opening the card at offset 4 and in
    // block 9 closed nothing new.
    card.startAfresh();
    card.follow(typed("g"));
    await asked[5]?.answer("general");
    expect(shown(), "in the next text").toEqual(["general"]);
  });

  test("are lit in a circle, and each answer begins at its first", async () => {
    const { card, asked } = openCard();
    card.follow(typed("g"));
    await asked[0]?.answer("a", "b", "c");
    card.move(-1);
    expect(card.snapshot()?.selected).toBe(2);
    card.move(1);
    expect(card.snapshot()?.selected).toBe(0);
    card.move(1);
    card.follow(typed("ge"));
    await asked[1]?.answer("a", "b", "c");
    expect(card.snapshot()?.selected).toBe(0);
  });
});

describe("a pick by the keyboard", () => {
  test("takes the lit row of the present query", async () => {
    const { card, asked } = openCard();
    const pick = vi.fn();
    card.follow(typed("g"));
    await asked[0]?.answer("general", "garden");
    card.move(1);
    card.choose(pick);
    expect(pick).toHaveBeenCalledExactlyOnceWith(typed("g"), room("garden"));
  });

  test("waits for the rows of the present query, and takes their first", async () => {
    const { card, asked } = openCard();
    const pick = vi.fn();
    card.follow(typed("g"));
    await asked[0]?.answer("general", "garden");
    card.follow(typed("ga"));
    // The rows on show still answer "g", so picking the lit "general" now would insert a row that
    // doesn't belong to "ga". The pick is kept until asked[1] is answered.
    card.choose(pick);
    expect(pick).not.toHaveBeenCalled();
    await asked[1]?.answer("garden");
    expect(pick).toHaveBeenCalledExactlyOnceWith(typed("ga"), room("garden"));
  });

  test("comes to nothing without such a row, or when the reader types on or closes the card", async () => {
    const { card, asked } = openCard();
    const [pick, otherwise] = [vi.fn(), vi.fn()];
    card.follow(typed("g"));
    await asked[0]?.answer("general");
    card.follow(typed("gx"));
    card.choose(pick, otherwise);
    // A new trigger ends the waiting pick silently, without running its fallback. That is why
    // otherwise counts one call and not two after "gxy" is answered with no rows.
    card.follow(typed("gxy"));
    card.choose(pick, otherwise);
    await asked[2]?.answer();
    expect(otherwise, "the key that found nothing to pick").toHaveBeenCalledOnce();
    card.follow(typed("g"));
    await asked[3]?.answer("general");
    card.follow(typed("ge"));
    card.choose(pick);
    card.close();
    await asked[4]?.answer("general");
    expect(pick).not.toHaveBeenCalled();
  });

  test("asks again when the present query's rows could not be read", async () => {
    const answers = [
      async () => [room("general")],
      async () => Promise.reject(new Error("lost")),
      async () => [room("garden")],
    ];
    const card = new Completion(() => answers.shift()?.() ?? Promise.resolve([]));
    const pick = vi.fn();
    card.follow(typed("g"));
    await vi.waitFor(() => expect(card.snapshot()).toBeDefined());
    card.follow(typed("ga"));
    // The timer lets the rejection arrive first, so that choose finds the asking failed and asks a
    // third time. A pick made before the failure would be ended by it and never run.
    await new Promise((resolve) => setTimeout(resolve));
    card.choose(pick);
    await vi.waitFor(() => expect(pick).toHaveBeenCalledExactlyOnceWith(typed("ga"), room("garden")));
  });
});
