/*
 * Checks the function that tells whether a link's words name an address other than the one it
 * leads to. A table pairs words and address with the expected answer, covering both deceptive and
 * harmless links. A last test bounds the time that very long words may take.
 */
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
  // With signs and words beside it, as a person still reads it.
  ["paypal.com.", "https://example.org", true],
  ["(paypal.com)", "https://example.org", true],
  ["“paypal.com”", "https://example.org", true],
  ["Log in at paypal.com, please", "https://example.org", true],
  ["→paypal.com/login!", "https://example.org/login", true],
  ["PayPal:paypal.com", "https://example.org", true],
  ["https://paypal.com@example.org", "https://example.org", true],
  ["PayPal.COM", "https://example.org/paypal.com", true],
  ["pay\u200bpal\u00ad.com", "https://example.org", true],
  ["paypal\u2024com", "https://example.org", true],
  // Turned round by a sign, it reads "paypal.com".
  ["\u202emoc.lapyap", "https://example.org", true],
  ["ｐａｙｐａｌ．ｃｏｍ", "https://example.org", true],
  ["http://10.0.0.1/", "https://example.org", true],
  ["help@paypal.com", "https://example.org", true],
  ["help@paypal.com", "mailto:help@example.org", true],
  ["paypal.md", "https://example.org/", true],
  // Harmless ones.
  ["The harbour (example.org).", "https://www.example.org/harbour", false],
  ["example.org/harbour, the page", "https://example.org/harbour?day=1", false],
  ["https://example.org/a_(b)", "https://example.org/a_(b)", false],
  ["https://example.org/go?to=paypal.com", "https://example.org/go?to=paypal.com", false],
  ["https://example.org/long/pa...", "https://example.org/long/path", false],
  ["http://example.org:80/", "http://example.org/", false],
  ["https://example.org/übung", "https://example.org/%C3%BCbung", false],
  ["kim.lind@example.org", "mailto:kim.lind@example.org", false],
  ["Node.js 24.1, e.g. here", "https://example.org", false],
  ["the report.pdf of 31.12.2025", "https://example.org/files/7", false],
  ["README.md", "https://example.org/ours/README.md", false],
  ["#garden:example.org", "https://matrix.to/#/%23garden%3Aexample.org", false],
  ["@kim.example.org", "https://social.example/profile/@kim.example.org", false],
])("%s, which leads to %s, names another address: %s", (words, address, isOther) => {
  expect(namesOtherAddress(words, address)).toBe(isOther);
});

test("a text of any length is looked through at once", () => {
  const before = process.threadCpuUsage();
  // Each part repeats something an address is made of, so that a search which starts over at every
  // letter would show: with 60,000 letters that comes to billions of steps.
  for (const part of ["a.", "a", "-", ".", "@", "https://", "a.a ", "/."]) {
    namesOtherAddress(part.repeat(60_000), "https://example.org");
  }
  // In microseconds, so two seconds for all eight texts together. Only this thread's own computing
  // counts, which keeps a busy machine from failing the test by making it wait.
  expect(process.threadCpuUsage(before).user).toBeLessThan(2_000_000);
});
