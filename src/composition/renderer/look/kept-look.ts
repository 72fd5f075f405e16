import type { ThemeChoices } from "../../../common/look/root-theme.ts";

const KEY = "look";

/** The page's look as it was last. The next run starts in it, before the core has told the reader's. */
export interface KeptLook {
  readonly choices: ThemeChoices;
  /** The look sheet. */
  readonly sheet: string;
}

export function keptLook(storage: Storage): KeptLook | undefined {
  try {
    return JSON.parse(storage.getItem(KEY) ?? "") as KeptLook;
  } catch {
    return undefined;
  }
}

export function keepLook(storage: Storage, look: KeptLook): void {
  storage.setItem(KEY, JSON.stringify(look));
}
