/** The operations of a start, in the order in which they run. */
interface StartSteps<Settings> {
  /** Answers whether this start holds the data folder. */
  readonly claimDataFolder: () => Promise<boolean>;
  readonly endSecondStart: () => Promise<void>;
  /** From here on every request to quit goes through the one stop. */
  readonly followQuits: () => void;
  readonly loadStartSettings: () => Settings;
  /** What can only be decided before the windows' engine starts. */
  readonly applyBeforeReady: (settings: Settings) => void;
  readonly whenReady: () => Promise<void>;
  readonly open: (settings: Settings) => Promise<void>;
  readonly failStart: (error: unknown) => Promise<void>;
}

/** Runs a start. A second start on the same data folder ends before it has touched anything. */
export async function startUp<Settings>(steps: StartSteps<Settings>): Promise<void> {
  try {
    if (!(await steps.claimDataFolder())) {
      await steps.endSecondStart();
      return;
    }
    steps.followQuits();
    const settings = steps.loadStartSettings();
    steps.applyBeforeReady(settings);
    await steps.whenReady();
    await steps.open(settings);
  } catch (error) {
    await steps.failStart(error);
  }
}
