/**
 * The views that are still to be built, by their modules below `features`. Each module takes its final inputs already.
 * Whoever builds one takes its line out, and the controls that lead to it appear.
 */
const STAND_INS = ["settings/updates/update-notices"] as const;

/** Whether the module's view is still to be built. */
export const isStandIn = (module: string): boolean => (STAND_INS as readonly string[]).includes(module);
