/*
 * Checks the decisions the dialogues rest on, without a page: which creation comes of a kind and a
 * number of picked people, and what is said of those who were refused. Slices of the same two
 * people stand for picking nobody, one or both.
 */
import { expect, test } from "vitest";
import { person } from "../../../testing/records.ts";
import { addOutcomeOf } from "../add-outcome.ts";
import { creationOf, type MessageDialogKind } from "./creation.ts";

const people = [person("Ada"), person("Ben")] as const;
const idsOf = (count: number) => people.slice(0, count).map(({ userId }) => userId);
const picture = { bytes: new Uint8Array([1]), mimeType: "image/png" };
/**
 * The preview address and the file name are for the page alone, so the expected groups carry just
 * the bytes and the type.
 */
const chosen = { kind: "Chosen", picture: { ...picture, previewUrl: "blob:1", fileName: "a.png" } } as const;

test.each<[MessageDialogKind, number, ReturnType<typeof creationOf>]>([
  ["NewMessage", 0, undefined],
  ["NewMessage", 1, { kind: "Open", person: people[0] }],
  ["NewMessage", 2, { kind: "Group", userIds: idsOf(2), name: "Hike", picture }],
  ["AddToDm", 1, undefined],
  ["AddToDm", 2, { kind: "Group", userIds: idsOf(2), name: "Hike", picture }],
])("%s with %i picked creates", (kind, count, creation) => {
  expect(creationOf(kind, people.slice(0, count), "Hike", chosen)).toEqual(creation);
});

test("a removed picture is not sent", () => {
  expect(creationOf("NewMessage", people, "", { kind: "Removed" })).toEqual({
    kind: "Group",
    userIds: idsOf(2),
    name: "",
  });
});

test("tells of all who were refused, those together whom the same keeps out, and who was added", () => {
  const [ada = "", ben = ""] = idsOf(2);
  const failures = [
    { userId: ben, message: "Ben is banned." },
    { userId: "@eve", message: "unknown" },
  ];
  expect(addOutcomeOf(people, failures)).toEqual({
    kind: "SomeRefused",
    text: "Ben could not be added: Ben is banned. @eve could not be added: unknown.",
    invited: [ada],
  });
  // Four people leave one beyond the three that are named, and a single one is named too. Five
  // leave two, which are counted.
  const many = ["@a", "@b", "@c", "@d", "@e"].map((userId) => ({ userId, message: "no" }));
  expect(addOutcomeOf(people, many.slice(0, 4))).toMatchObject({ text: "@a, @b, @c and @d could not be added: no." });
  expect(addOutcomeOf(people, many)).toMatchObject({ text: "@a, @b, @c and 2 others could not be added: no." });
  expect(addOutcomeOf(people, [])).toEqual({ kind: "AllInvited" });
});
