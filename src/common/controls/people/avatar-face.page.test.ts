/*
 * Drives one face in a gallery page through three picture addresses: one that loads, one held
 * back, and one that is broken. Each step starts from the face the step before left behind, so
 * their order matters.
 */
import { expect, test } from "vitest";
import { LANDSCAPE, LOGO } from "../../../testing/gallery/pictures.ts";
import { startGallery } from "../../../testing/gallery-page.ts";

const openGallery = startGallery();

test("a face shows initials until its picture has loaded, and never judges one picture by another", async () => {
  const page = await openGallery("faces");
  const face = page.getByTestId("changing");
  const picture = face.locator("img");
  const address = page.getByRole("textbox", { name: "Picture" });

  await address.fill(LOGO);
  await face.getByText("GH").waitFor({ state: "detached" });
  expect(await picture.isVisible()).toBe(true);
  expect(await face.locator(":scope > div > div").count(), "a clear picture lies on a tile").toBe(1);

  // The route waits on this promise, which keeps the picture loading for as long as the checks
  // need.
  let answer = (): void => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route("**/late.svg", async (route) => {
    await answered;
    await route.fulfill({ contentType: "image/svg+xml", body: decodeURIComponent(LANDSCAPE.split(",")[1] ?? "") });
  });
  await address.fill("/late.svg");
  expect(await face.getByText("GH").isVisible()).toBe(true);
  expect(await picture.isVisible()).toBe(false);
  answer();
  await face.getByText("GH").waitFor({ state: "detached" });
  expect(await picture.isVisible()).toBe(true);
  // This picture is opaque: neither the plate of initials nor a tile is left, whereas the clear
  // one above kept its tile.
  expect(await face.locator(":scope > div > div").count()).toBe(0);

  await address.fill("data:image/png;base64,broken");
  await face.getByText("GH").waitFor();
  // A failed picture is taken out of the page, not just hidden.
  await picture.waitFor({ state: "detached" });
});
