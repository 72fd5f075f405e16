import { RadioList } from "../../../common/controls/marks/radio-list.tsx";
import type { Core } from "../../../common/core/core.ts";
import { useSetting } from "../../../common/core/settings/use-setting.ts";
import type { ChoiceName, SettingValue } from "../../../shared/core-port/settings.ts";
import type { FailureWords } from "../failure-words.ts";
import type { SettingRow } from "../navigation/section-words.ts";
import { SettingLead } from "./setting-text.tsx";
import { useKept } from "./use-kept.ts";

/** The settings whose values are words. Another theme also changes other settings. */
type WordSetting = Exclude<
  { [Name in ChoiceName]: SettingValue<Name> extends string ? Name : never }[ChoiceName],
  "theme"
>;

interface ChoiceRowProps<Name extends WordSetting> {
  readonly core: Pick<Core, "setting" | "setSetting">;
  readonly setting: Name;
  /** Its label begins a sentence that each choice ends. */
  readonly row: SettingRow;
  /** What the reader sees of each value, in the order of the list. */
  readonly choices: Readonly<Record<SettingValue<Name>, string>>;
  /** What the reader is told when the core does not keep a choice. */
  readonly words: FailureWords;
}

/** One of the reader's settings as a list of its values, which it reads and keeps by itself. */
export function ChoiceRow<Name extends WordSetting>({ core, setting, row, choices, words }: ChoiceRowProps<Name>) {
  const chosen = useSetting(core, setting);
  const keep = useKept();
  return (
    <>
      <SettingLead row={row} />
      <RadioList
        label={row.label}
        choices={Object.entries<string>(choices).map(([key, content]) => ({ key: key as SettingValue<Name>, content }))}
        chosen={chosen}
        onChoose={(next) => keep(core.setSetting(setting, next), words)}
      />
    </>
  );
}
