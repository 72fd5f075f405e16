import { useMemo } from "react";
import type { Core } from "../../core/core.ts";
import { useSettingOn } from "../../core/settings/use-setting-on.ts";
import type { FieldForm } from "./use-field-editor.ts";

/** How the reader wants message fields to treat their text. */
export function useFieldForm(core: Pick<Core, "settingFlag">): FieldForm {
  const preview = useSettingOn(core, "ChatPreview");
  const spellcheck = useSettingOn(core, "Spellcheck");
  return useMemo(() => ({ preview, spellcheck }), [preview, spellcheck]);
}
