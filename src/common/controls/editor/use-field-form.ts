import { useMemo } from "react";
import type { Core } from "../../core/core.ts";
import { useSettingNotOff } from "../../core/settings/use-setting-not-off.ts";
import type { FieldForm } from "./use-field-editor.ts";

/** How the reader wants message fields to treat their text. */
export function useFieldForm(core: Pick<Core, "settingFlag">): FieldForm {
  const preview = useSettingNotOff(core, "ChatPreview");
  const spellcheck = useSettingNotOff(core, "Spellcheck");
  return useMemo(() => ({ preview, spellcheck }), [preview, spellcheck]);
}
