/*
 * Checks, through a page's streams and requests, how a verification and an identity reset are
 * started, replaced and let go. The core is scripted: it records its calls in order, can hold a
 * call open until the test gives its result, and can refuse one. Waiting some turns lets the
 * promise work between page and core run before anything is compared.
 */
import { describe, expect, it } from "vitest";
import { runSignedIn, turns } from "../../../testing/core-host-run.ts";

describe("a verification", () => {
  // Done is a final stage, so the verification counts as ended before the stream closes. The stop
  // that follows then skips the cancel and only closes, and with nothing held any more a confirm
  // is refused.
  it("ends its stream after its last stage, without a cancel", async () => {
    const { core, page } = await runSignedIn();
    const stages = page.follow("verification", { kind: "Person", userId: "@bo" });
    await turns();
    const emojis = [{ symbol: "🐶", description: "Dog" }];
    core.tells("verification", "followStages", { kind: "Comparing", emojis });
    core.tells("verification", "followStages", { kind: "Done" });
    await turns();
    expect(stages.items).toEqual([{ kind: "Comparing", emojis }, { kind: "Done" }]);
    expect(stages.end).toBe("Ended");
    expect(core.calls.slice(-2)).toEqual(["verification.followStages closed", "verification.close"]);
    expect(core.calls).not.toContain("verification.cancel");
    await expect(page.request("confirmVerification")).rejects.toThrow("no verification runs");
  });

  it("is cancelled before the core lets go of it", async () => {
    const { core, page } = await runSignedIn();
    const stages = page.follow("verification", { kind: "Request" });
    await turns();
    // Drops the calls of the start, so that the whole list can be compared, order included.
    core.forget();
    stages.cancel();
    await turns();
    expect(core.calls).toEqual(["verification.cancel", "verification.followStages closed", "verification.close"]);
  });

  // The first request is still open in the core when its stream is cancelled, so the second waits
  // for it. Once the first arrives, it is cancelled at once, and only then does the second request
  // go out.
  it("that was called off while it started keeps no later one from starting", async () => {
    const { core, page } = await runSignedIn();
    const asked = core.holds("session", "requestVerification");
    page.follow("verification", { kind: "Request" }).cancel();
    await turns();
    const again = page.follow("verification", { kind: "Request" });
    await turns();
    core.forget();
    asked.gives(core.object("verification"));
    await turns();
    expect(core.calls.filter((call) => /cancel|request/.test(call))).toEqual([
      "verification.cancel",
      "session.requestVerification",
    ]);
    expect(again.end).toBeUndefined();
  });

  it("falls silent when a newer one replaces it, and stands when a newer one can't start", async () => {
    const { core, page } = await runSignedIn();
    const older = page.follow("verification", { kind: "Request" });
    await turns();
    // The refusal comes before the holder replaces anything, so the older verification is still
    // the one that the confirm below reaches.
    core.refuses("session", "acceptRequest", "Busy");
    const busy = page.follow("verification", { kind: "Accept", flowId: "f" });
    await turns();
    expect(busy.end).toMatchObject({ kind: "Busy" });
    await page.request("confirmVerification");

    const newer = page.follow("verification", { kind: "Person", userId: "@bo" });
    await turns();
    core.tells("verification", "followStages", { kind: "Ready" });
    // The older stream gets neither the stage nor an end. Being replaced marks its verification as
    // ended, hence no cancel.
    expect([older.items, older.end, newer.items]).toEqual([[], undefined, [{ kind: "Ready" }]]);
    expect(core.calls).not.toContain("verification.cancel");
  });
});

describe("an identity reset", () => {
  it("stays for another try after a wrong password, and goes after any other failure", async () => {
    const { core, page } = await runSignedIn();
    core.gives("reset", "confirmation", { kind: "Password" });
    expect(await page.request("startIdentityReset")).toEqual({ kind: "Password" });
    await expect(page.request("startIdentityReset")).rejects.toThrow("an identity reset runs already");
    // A wrong password keeps the reset held, so the next finish reaches the same one. The network
    // failure lets go of it, which makes the third finish find none and accounts for the single
    // close.
    core.refuses("reset", "finish", "WrongPassword");
    await expect(page.request("finishIdentityReset", "x")).rejects.toMatchObject({ kind: "WrongPassword" });
    core.refuses("reset", "finish", "Network");
    await expect(page.request("finishIdentityReset", "x")).rejects.toMatchObject({ kind: "Network" });
    await expect(page.request("finishIdentityReset", "x")).rejects.toThrow("no identity reset runs");
    expect(core.calls.filter((call) => call === "reset.close")).toHaveLength(1);
  });

  // The cancel waits for the reset that is still being made, then cancels and closes it, so that
  // it doesn't stay open in the core.
  it("is cancelled when its page goes while it starts", async () => {
    const { core, page } = await runSignedIn();
    const started = core.holds("session", "resetIdentity");
    void page.request("startIdentityReset");
    await turns();
    page.close();
    started.gives(core.object("reset"));
    await turns();
    expect(core.calls.slice(-2)).toEqual(["reset.cancel", "reset.close"]);
  });
});
