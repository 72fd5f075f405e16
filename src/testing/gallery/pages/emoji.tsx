/*
 * Shows the emoji button in several settings: beside a text, in other looks, inside name fields
 * and within a dialogue. One gallery core serves them all. Whatever is picked from a button that
 * stands by itself lands in one shared output, while the name fields write to a shared name.
 */
import { useState } from "react";
import { DialogLayer } from "../../../common/controls/dialogs/dialog-layer.tsx";
import { DialogOverlay } from "../../../common/controls/dialogs/dialog-overlay.tsx";
import { EmojiButton } from "../../../common/controls/emoji/emoji-button.tsx";
import { NameField } from "../../../common/controls/emoji/name-field.tsx";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import { galleryEmoji } from "../emoji-core.ts";
import { Stand } from "../stand.tsx";

/**
 * Made once when the module loads, so every control gets the same object on every draw.
 */
const core = galleryEmoji();

function Contents() {
  const [picked, setPicked] = useState("");
  // One name stands behind all four fields, so a change in the first shows in the channel and the
  // read-only field too. The empty field keeps showing "" but still reports into this name.
  const [name, setName] = useState("harbour");
  // The overlay is mounted only while this is true, so each opening starts with a fresh emoji
  // button. What was picked outlives the closing, because it is held out here.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Stand title="Beside a text">
        <EmojiButton core={core} onPick={setPicked} />
        <output aria-label="Picked">{picked}</output>
      </Stand>
      <Stand title="With a chosen emoji, plain, disabled">
        <EmojiButton core={core} onPick={setPicked} chosen="🌊" />
        <EmojiButton core={core} onPick={setPicked} look="Plain" />
        <EmojiButton core={core} onPick={setPicked} disabled />
      </Stand>
      <Stand title="In name fields" stacked width={360}>
        <label htmlFor="name">Name</label>
        <label htmlFor="fixed">Fixed name</label>
        <NameField id="name" value={name} onChange={setName} readOnly={false} core={core} />
        <NameField id="channel" value={name} onChange={setName} readOnly={false} core={core} look="Channel" />
        <NameField id="empty" value="" onChange={setName} readOnly={false} core={core} look="Channel" />
        <NameField id="fixed" value={name} onChange={setName} readOnly core={core} />
      </Stand>
      <Stand title="In a dialogue">
        <button type="button" onClick={() => setIsOpen(true)}>
          Open
        </button>
        {isOpen && (
          <DialogOverlay label="Status" onClose={() => setIsOpen(false)}>
            <div style={{ margin: "auto", padding: 24, background: "var(--brush-card)" }}>
              <EmojiButton core={core} onPick={setPicked} />
            </div>
          </DialogOverlay>
        )}
      </Stand>
    </>
  );
}

/**
 * The state lives in Contents, beneath the two hosts, so a pick or a typed letter does not make
 * Page draw again.
 */
export function Page() {
  return (
    <ToastHost>
      <DialogLayer>
        <Contents />
      </DialogLayer>
    </ToastHost>
  );
}
