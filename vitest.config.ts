import { defineConfig } from "vitest/config";

/** The kinds of tests, told apart by the ending of their file's name, and what is set up for each of their runs. */
const SET_UPS = {
  page: ["src/testing/pages-run.ts", "src/testing/gallery-run.ts"],
  homeserver: ["src/testing/homeserver-run.ts"],
  app: ["src/testing/built-app-run.ts", "src/testing/homeserver-run.ts"],
};
const KINDS = Object.keys(SET_UPS);

export default defineConfig({
  test: {
    // A busy machine takes its time, and a virtual one can stand still for more than a minute.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    setupFiles: "src/testing/patience.ts",
    projects: [
      {
        extends: true,
        test: {
          name: "plain",
          include: ["src/**/*.test.{ts,tsx}", "scripts/**/*.test.ts"],
          exclude: KINDS.map((kind) => `**/*.${kind}.test.*`),
        },
      },
      ...Object.entries(SET_UPS).map(([kind, globalSetup]) => ({
        extends: true as const,
        test: {
          name: kind,
          include: [`src/**/*.${kind}.test.{ts,tsx}`],
          globalSetup,
          // On a machine that is busy with all kinds at once, an answer can come late, and a press between two frames.
          // `scripts/test.ts` names the tests that needed it: a fault may stand behind it.
          retry: 1,
          ...(kind === "app" ? { fileParallelism: false } : {}),
        },
      })),
    ],
  },
});
