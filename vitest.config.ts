import { defineConfig } from "vitest/config";

/** The kinds of tests, told apart by the ending of their file's name. */
const KINDS = ["page", "homeserver", "app"] as const;

export default defineConfig({
  test: {
    // A busy machine takes its time.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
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
      ...KINDS.map((kind) => ({
        extends: true as const,
        test: {
          name: kind,
          include: [`src/**/*.${kind}.test.{ts,tsx}`],
          globalSetup:
            kind === "page"
              ? ["src/testing/pages-run.ts", "src/testing/gallery-run.ts"]
              : "src/testing/homeserver-run.ts",
          ...(kind === "app" ? { fileParallelism: false } : {}),
        },
      })),
    ],
  },
});
