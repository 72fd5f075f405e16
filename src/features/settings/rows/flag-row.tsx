import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SettingFlag } from "../../../shared/core-port/settings.ts";
import type { FailureWords } from "../failure-words.ts";
import type { SettingRow } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import { SwitchRow } from "./switch-row.tsx";
import { useKept } from "./use-kept.ts";

interface FlagRowProps {
  readonly core: Pick<Core, "settingFlag" | "setSettingFlag">;
  readonly flag: SettingFlag;
  readonly row: SettingRow;
  readonly sentence?: string | undefined;
  /** What the reader is told when the core does not keep a choice. */
  readonly words: FailureWords;
  readonly showsIndicator?: boolean | undefined;
}

/**
 * The switch of one of the reader's settings, which it reads and keeps by itself. It can be pressed once the setting has
 * been read. Its label comes from `navigation/section-words.ts`, by which the search finds it.
 */
export function FlagRow({ core, flag, row, sentence, words, showsIndicator }: FlagRowProps) {
  const on = useStore(core.settingFlag(flag));
  const keep = useKept();
  return (
    <SwitchRow
      plain
      tall
      title={row.label}
      sentence={sentence}
      checked={on}
      showsIndicator={showsIndicator}
      onToggle={(next) => keep(core.setSettingFlag(flag, next), words)}
      dataAttributes={rowAnchor(row)}
    />
  );
}
