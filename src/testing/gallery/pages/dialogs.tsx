/*
 * Shows confirmation questions, dialogues that open over one another, a menu and a failing
 * sign-out. Questions go through the dialogue layer's `confirm`, and their answers are collected
 * in a visible output. The other dialogues are drawn from a list of open names, which their
 * buttons add to and their `onClose` takes from.
 */
import { useRef, useState } from "react";
import { useSignOut } from "../../../common/controls/account/use-sign-out.ts";
import { Button } from "../../../common/controls/buttons/button.tsx";
import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import { DialogHead } from "../../../common/controls/dialogs/dialog-head.tsx";
import { DialogLayer } from "../../../common/controls/dialogs/dialog-layer.tsx";
import { DialogOverlay } from "../../../common/controls/dialogs/dialog-overlay.tsx";
import { FieldDialog } from "../../../common/controls/dialogs/field-dialog.tsx";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { Picker } from "../../../common/controls/fields/picker.tsx";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { MessageText } from "../../../common/controls/messages/message-text.tsx";
import { messageItem, textBlock, textRun } from "../../messages.ts";
import { Stand } from "../stand.tsx";
import styles from "./dialogs.module.css";

/**
 * The text comes in pieces so that the group's name alone is bold. The line break opens the last
 * piece.
 */
const LEAVE: ConfirmationQuestion = {
  title: "Leave group",
  text: [
    { text: "Are you sure you want to leave " },
    { text: "Weekend walkers", bold: true },
    { text: "?\nYou need a new invite to come back." },
  ],
  confirmLabel: "Leave group",
  danger: true,
};

/**
 * The repeated name is 960 characters long, which tests how the dialogue wraps a text. Title and
 * label stay those of LEAVE, so its answers read the same in the output.
 */
const LEAVE_LONG_NAME: ConfirmationQuestion = { ...LEAVE, text: `Leave ${"Weekend walkers ".repeat(60)}?` };

/**
 * Unlike the others, this question has a `tone` and isn't marked as dangerous. Its preview is
 * plain markup, not a real message.
 */
const PIN: ConfirmationQuestion = {
  title: "Pin it. Pin it good.",
  text: "Pin this message to the current room?",
  tone: "Body",
  preview: (
    <div data-size="Small">
      <strong>Ada</strong> The boat leaves at nine, from the northern pier. Bring something warm.
    </div>
  ),
  protip: "Hold down shift when pinning to skip this question.",
  confirmLabel: "Pin it",
  danger: false,
};

/**
 * Forty repeats make the preview much taller than a usual message. The second block ends in a
 * spoiler, to show how a preview treats hidden text.
 */
const LONG_MESSAGE = messageItem({
  rich: [
    textBlock(["The boat leaves at nine, from the northern pier, and it waits for nobody. ".repeat(40)]),
    textBlock(["It was ", textRun("the butler", { spoiler: true })]),
  ],
});

/**
 * `isRevealed` always says no and `reveal` does nothing, so the spoiler in the preview stays
 * covered even when it is clicked.
 */
const READ: ConfirmationQuestion = {
  title: "Delete Message",
  text: "Are you sure you want to delete this message?",
  preview: <MessageText item={LONG_MESSAGE} reveals={{ isRevealed: () => false, reveal: () => {} }} faded={false} />,
  protip: "You can hold down shift when clicking delete message to bypass this confirmation entirely.",
  confirmLabel: "Delete",
  danger: true,
};

/**
 * The contents are a component of their own because they call `useDialogLayer`. Called in here,
 * the hook would run outside the layer that this component draws.
 */
export function Page() {
  return (
    <DialogLayer>
      <Contents />
    </DialogLayer>
  );
}

type Open = "Plain" | "Inner" | "Field" | "Text";

function Contents() {
  const { confirm } = useDialogLayer();
  const [answers, setAnswers] = useState<readonly string[]>([]);
  // Several can be open: "Plain" and then "Inner" gives both names, and both overlays are drawn.
  // Which one comes later in the page is decided by the markup below, not by the order in this
  // list.
  const [open, setOpen] = useState<readonly Open[]>([]);
  const [menu, setMenu] = useState(false);
  // Held here and not in the inner dialogue, so the choice is still there when that dialogue is
  // opened again.
  const [size, setSize] = useState("small");
  // Serves the menu twice: its rectangle places the menu, and the ref itself is handed over as the
  // opener. It is null until the button is first drawn, hence the check before the menu.
  const menuButton = useRef<HTMLButtonElement>(null);
  const show = (which: Open): void => setOpen((shown) => [...shown, which]);
  // Takes out every entry of that name, so one call closes a dialogue even if it was added twice.
  // The others stay: closing "Plain" leaves "Inner" open.
  const hide = (which: Open): void => setOpen((shown) => shown.filter((other) => other !== which));
  const ask = async (question: ConfirmationQuestion): Promise<void> => {
    const answer = await confirm(question);
    // Adds to the latest list, not to the one from when the question was asked. Two questions can
    // wait at the same time, and the later answer would otherwise wipe out the earlier one.
    setAnswers((given) => [...given, `${question.title}: ${answer}`]);
  };
  return (
    <>
      <Stand title="Questions">
        <Button kind="Secondary" type="button" onClick={() => ask(LEAVE)}>
          Leave
        </Button>
        <Button kind="Secondary" type="button" onClick={() => ask(LEAVE_LONG_NAME)}>
          Leave long name
        </Button>
        <Button kind="Secondary" type="button" onClick={() => ask(PIN)}>
          Pin
        </Button>
        <Button kind="Secondary" type="button" onClick={() => ask(READ)}>
          Delete long message
        </Button>
        <Button
          kind="Secondary"
          type="button"
          onClick={() => {
            // Neither call is awaited, so the second question is asked while the first still has
            // no answer. This shows how the layer deals with two at once.
            void ask(LEAVE);
            void ask(PIN);
          }}
        >
          Both at once
        </Button>
        <SignOutButton />
        <output aria-label="Answers">{answers.join(", ")}</output>
      </Stand>
      <Stand title="Dialogues">
        <Button kind="Secondary" type="button" onClick={() => show("Plain")}>
          Plain dialogue
        </Button>
        <Button kind="Secondary" type="button" onClick={() => show("Text")}>
          Terms
        </Button>
        <form
          onSubmit={(event) => {
            // Without this the browser would send the form and load the page anew, losing its
            // state. The stand's own button doesn't submit, but the rename dialogue is a child of
            // this form in React's tree, where a submit event rises unless it is stopped.
            event.preventDefault();
            // Replaces the earlier answers, so the output then holds this sentence alone.
            setAnswers(["The form round the dialogue was sent"]);
          }}
        >
          <Button kind="Secondary" type="button" onClick={() => show("Field")}>
            Rename
          </Button>
          {open.includes("Field") && <RenameDialog onClose={() => hide("Field")} />}
        </form>
        <Button ref={menuButton} kind="Secondary" type="button" expanded={menu} onClick={() => setMenu(!menu)}>
          Menu
        </Button>
        {menu && menuButton.current && (
          <Menu
            label="Menu"
            width="Menu"
            anchor={{ kind: "UnderLeftEdge", target: menuButton.current.getBoundingClientRect() }}
            opener={menuButton}
            onClose={() => setMenu(false)}
            entries={[
              { kind: "Item", key: "ask", label: "Leave group", action: { kind: "Run", run: () => void ask(LEAVE) } },
            ]}
          />
        )}
      </Stand>
      {open.includes("Plain") && (
        <DialogOverlay label="Plain dialogue" onClose={() => hide("Plain")} onBackdrop={() => hide("Plain")}>
          <div className={styles.card}>
            <DialogHead title="Plain dialogue" onClose={() => hide("Plain")} />
            <p>Its first focus is the overlay itself.</p>
            <Button kind="Primary" type="button" onClick={() => show("Inner")}>
              Open another
            </Button>
          </div>
        </DialogOverlay>
      )}
      {open.includes("Inner") && (
        <DialogOverlay label="Inner dialogue" onClose={() => hide("Inner")}>
          <div className={styles.card}>
            <DialogHead
              title="An inner dialogue with a title that is too long for one line of its card"
              onClose={() => hide("Inner")}
            />
            <Picker
              label="Size"
              kind="ExactlyOne"
              options={[
                { key: "small", label: "Small" },
                { key: "large", label: "Large" },
              ]}
              chosen={size}
              onChoose={setSize}
            />
          </div>
        </DialogOverlay>
      )}
      {open.includes("Text") && (
        <DialogOverlay label="Terms" onClose={() => hide("Text")}>
          <div className={styles.card}>
            <DialogHead title="Terms" onClose={() => hide("Text")} />
            <ScrollArea bar="Thin" className={styles.terms}>
              {"Whoever takes the last boat puts out the lamp. ".repeat(100)}
            </ScrollArea>
          </div>
        </DialogOverlay>
      )}
    </>
  );
}

/**
 * Shows the way to a failed sign-out: `useSignOut` gets two made-up requests, and the problem it
 * reports is drawn as an alert under the button. It has to be drawn inside the dialogue layer,
 * like the rest of the contents.
 */
function SignOutButton() {
  const { problem, signOut } = useSignOut({
    // The rejected promise is made at the call and not beforehand, so there is no rejection
    // without a handler while nobody signs out.
    signOut: () => Promise.reject(new Error("no answer")),
    // Reports unsent messages each time, so the hook meets that case on every try.
    hasUnsent: async () => true,
  });
  return (
    <>
      <Button kind="Danger" type="button" onClick={signOut}>
        Sign out
      </Button>
      {problem && <p role="alert">{problem}</p>}
    </>
  );
}

/**
 * It is mounted only while "Field" is open, so each opening starts again with "Laptop" and without
 * a problem.
 */
function RenameDialog({ onClose }: { readonly onClose: () => void }) {
  // Given to the dialogue as well as to the text field, so the dialogue can reach the input that
  // it surrounds.
  const field = useRef<HTMLInputElement>(null);
  const [name, setName] = useState("Laptop");
  const [problem, setProblem] = useState<string>();
  return (
    <FieldDialog
      title="Rename device"
      text="People you write with can see this name."
      width="Narrow"
      shape="Form"
      label={{ fieldId: "device-name", text: "Device name" }}
      field={field}
      problem={problem}
      secondary={{ label: "Cancel", kind: "Secondary", onClick: onClose }}
      primary={{
        label: "Save",
        kind: "Primary",
        disabled: name === "",
        // Saving fails every time and leaves the dialogue open with the typed name. An empty name
        // can't get here, as it disables the button, but a single space can.
        onClick: () => setProblem("The name could not be saved. The log holds the details."),
      }}
      onClose={onClose}
    >
      <TextField id="device-name" ref={field} kind="Text" value={name} onChange={setName} />
    </FieldDialog>
  );
}
