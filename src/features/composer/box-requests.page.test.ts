/*
 * Checks in the gallery's composer that a mention or a seed requested early waits for the box's
 * draft: the mention is added to it, the seed replaces it.
 */
import { expect, test } from "vitest";
import { startGallery } from "../../testing/gallery-page.ts";

const open = startGallery();

test("a mention waits for the box's draft, and stands behind it", async () => {
  const page = await open("composer");
  const field = page.getByRole("textbox", { name: "Message #seedlings" });
  await page.getByRole("button", { name: "Mention" }).click();
  // The request is still waiting here, so the field has to be empty.
  expect((await field.innerText()).trim()).toBe("");
  await page.getByRole("button", { name: "Open" }).click();
  await field.getByText("@Priya Nair").waitFor();
  await page.keyboard.type("!");
  expect(await field.innerText()).toBe("A draft @Priya Nair !");
});

test("a seed waits too, and takes the draft's place with its files", async () => {
  const page = await open("composer");
  const field = page.getByRole("textbox", { name: "Message #seedlings" });
  await page.getByRole("button", { name: "Seed" }).click();
  await page.getByRole("button", { name: "Open" }).click();
  await page.getByRole("listitem", { name: "log.txt" }).waitFor();
  // The whole content is compared, so any rest of the draft would fail the test.
  await expect.poll(() => field.innerHTML()).toBe("<p><strong>Seeded</strong></p>");
});
