/*
 * Presses through people on the gallery's "faces" page while its clock stands still, so the card's
 * text right after a press can be told from the text a second later: "none" first, and after ada
 * then grace only GRACE.
 */
import { expect, test } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const openGallery = startGallery();

test("a person's card is never shown for another person, however late it comes", async () => {
  const page = await openGallery("faces");
  const card = page.getByRole("status", { name: "Card" });
  const press = (name: string) => page.getByRole("button", { name }).click();
  await card.getByText("GRACE").waitFor();
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(3_600_000);
  await press("ada");
  expect(await card.textContent()).toBe("none");
  await press("grace");
  await page.clock.runFor(1000);
  expect(await card.textContent()).toBe("GRACE");
  await press("katherine");
  expect(await card.textContent()).toBe("none");
});
