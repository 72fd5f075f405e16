/*
 * Shows the round picture editor in two sizes, each without a saved picture, with one, and with
 * one but disabled. Each Edited keeps its own choice, so the editors do not affect each other's. A
 * choice goes from the editor through onChange into the state, and from there back to the editor,
 * to the hook that looks after its preview and to the output.
 */
import { useState } from "react";
import { DialogLayer } from "../../../common/controls/dialogs/dialog-layer.tsx";
import {
  type PictureChoice,
  previewUrlOf,
  usePreviewRevoked,
} from "../../../common/controls/pictures/picture-choice.ts";
import { RoundPictureEditor } from "../../../common/controls/pictures/round-picture-editor.tsx";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import { PAGE_OBJECT_URLS } from "../../../common/core/object-urls.ts";
import { LANDSCAPE } from "../pictures.ts";
import { Stand } from "../stand.tsx";

/**
 * The upload limit resolves to undefined, so the editor gets no number to hold a file against.
 */
const CORE = { uploadLimit: async () => undefined };

interface EditedProps {
  readonly size: "Compact" | "Large";
  readonly savedUrl?: string;
  readonly disabled?: boolean;
}

/**
 * The test id is put together from the props: "Compact none" without a saved picture, "Large saved
 * disabled" with one that can't be changed.
 */
function Edited({ size, savedUrl, disabled = false }: EditedProps) {
  const [picture, setPicture] = useState<PictureChoice>({ kind: "Kept" });
  usePreviewRevoked(previewUrlOf(picture), PAGE_OBJECT_URLS);
  return (
    <div data-testid={`${size} ${savedUrl ? "saved" : "none"}${disabled ? " disabled" : ""}`}>
      <RoundPictureEditor
        core={CORE}
        size={size}
        title="Change Icon"
        picture={picture}
        savedUrl={savedUrl}
        urls={PAGE_OBJECT_URLS}
        disabled={disabled}
        onChange={setPicture}
      />
      <output>{picture.kind === "Chosen" ? picture.picture.fileName : picture.kind}</output>
    </div>
  );
}

export function Page() {
  return (
    <ToastHost>
      <DialogLayer>
        <div style={{ background: "var(--brush-card)" }}>
          {(["Compact", "Large"] as const).map((size) => (
            <Stand key={size} title={size}>
              <Edited size={size} />
              <Edited size={size} savedUrl={LANDSCAPE} />
              <Edited size={size} savedUrl={LANDSCAPE} disabled />
            </Stand>
          ))}
        </div>
      </DialogLayer>
    </ToastHost>
  );
}
