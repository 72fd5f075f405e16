import { useMemo } from "react";
import type { Core } from "../../core/core.ts";
import { useSettingFlag } from "../../core/settings/use-setting.ts";
import type { FieldForm } from "./use-field-editor.ts";

/** How the reader wants message fields to treat their text. */
export function useFieldForm(core: Pick<Core, "settingFlag">): FieldForm {
  const preview = useSettingFlag(core, "ChatPreview");
  const spellcheck = useSettingFlag(core, "Spellcheck");
  return useMemo(() => ({ preview, spellcheck }), [preview, spellcheck]);
}
