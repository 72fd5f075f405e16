import { expect, test } from "vitest";
import { namesOtherAddress } from "./link-words.ts";

test.each([
  ["the harbour", "https://example.org/harbour", false],
  ["https://example.org", "https://example.org/", false],
  ["example.org/harb…", "https://www.example.org/harbour?day=1", false],
  ["https://bank.com/login", "https://example.org/login", true],
  ["bank.com", "https://bank.com.example.org", true],
  ["bank.com", "https://bank.com@example.org", true],
  // Its first letter is a Cyrillic one.
  ["https://аpple.com", "https://apple.com", true],
  ["example.org/ours", "https://example.org/theirs", true],
])("%s, which leads to %s, names another address: %s", (words, address, isOther) => {
  expect(namesOtherAddress(words, address)).toBe(isOther);
});
