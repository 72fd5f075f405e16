export interface PickerOption {
  readonly key: string;
  readonly label: string;
  /** A second line under the label. */
  readonly hint?: string | undefined;
}

/** How much may be chosen, and what is. */
export type PickerChoice =
  | { readonly kind: "ExactlyOne"; readonly chosen: string; readonly onChoose: (key: string) => void }
  | {
      readonly kind: "AtMostOne";
      readonly chosen: string | undefined;
      readonly onChoose: (key: string | undefined) => void;
    }
  | { readonly kind: "Many"; readonly chosen: readonly string[]; readonly onChoose: (keys: readonly string[]) => void };

export function chosenKeys({ chosen }: PickerChoice): readonly string[] {
  if (chosen === undefined) return [];
  return typeof chosen === "string" ? [chosen] : chosen;
}

/** The keys chosen once the reader picked `key`: several stand in the order of the options. */
export function pickedKeys(
  kind: PickerChoice["kind"],
  options: readonly PickerOption[],
  chosen: readonly string[],
  key: string,
): readonly string[] {
  if (kind === "ExactlyOne") return [key];
  if (kind === "AtMostOne") return chosen.includes(key) ? [] : [key];
  const keys = new Set(chosen);
  if (!keys.delete(key)) keys.add(key);
  return options.map((option) => option.key).filter((each) => keys.has(each));
}

/** Reports what the reader picked in the form of the choice's kind. */
export function choose(choice: PickerChoice, options: readonly PickerOption[], key: string): void {
  const keys = pickedKeys(choice.kind, options, chosenKeys(choice), key);
  if (choice.kind === "Many") choice.onChoose(keys);
  else if (choice.kind === "AtMostOne") choice.onChoose(keys[0]);
  else choice.onChoose(key);
}

/** Whether the list of options closes once one is picked. */
export const closesOnPick = (kind: PickerChoice["kind"]): boolean => kind !== "Many";

export const chosenLabels = (options: readonly PickerOption[], chosen: readonly string[]): string =>
  options
    .filter((option) => chosen.includes(option.key))
    .map((option) => option.label)
    .join(", ");
