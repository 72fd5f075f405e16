/*
 * Puts one rich text editor on a page, with canned completions, and prints beneath it what the
 * editor reports. Reports flow from the editor's callbacks into the page's state and on into the
 * outputs. The other way round, some buttons call the editor through its ref, while Preview and
 * Disable change the props with which it is drawn. Completions come from a fixed table, once a
 * promise that may stand on the window has settled.
 */
import { useRef, useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import type { CompletionSource } from "../../../common/controls/editor/completion-source.ts";
import { RichTextEditor, type RichTextEditorHandle } from "../../../common/controls/editor/rich-text-editor.tsx";
import type { CompletionRow } from "../../../shared/core-port/composing.ts";
import { personPill } from "../../../shared/markup/document.ts";
import { person } from "../../records.ts";
import { Stand } from "../stand.tsx";
import styles from "./editor.module.css";

/**
 * The literal kind has to survive the map: without `as const` it widens to string, and the rows no
 * longer fit CompletionRow.
 */
const PEOPLE = ["Ada Lovelace", "Annie Jump Cannon", "Grace Hopper"].map((name) => ({
  kind: "Member" as const,
  ...person(name),
}));

/**
 * Keyed by the kind of completion that is asked for. Members has the two mentions besides the
 * people, Others has the people alone, and Banned is cut to the third person. The command "me"
 * stands twice, under two sections, so a query for it yields two rows.
 */
const ROWS: Readonly<Record<string, readonly CompletionRow[]>> = {
  Members: [...PEOPLE, { kind: "RoomMention" }, { kind: "HereMention" }],
  Others: PEOPLE,
  Banned: PEOPLE.slice(2),
  Rooms: ["general", "gardening"].map((name) => ({ kind: "Room", roomId: `!${name}:talvero.test`, displayName: name })),
  Emoji: [
    { kind: "Emoji", emoji: "😄", shortcode: "smile" },
    { kind: "Emoji", emoji: "😺", shortcode: "smile_cat" },
  ],
  Commands: [
    { kind: "Command", command: "Me", name: "me", description: "Says what you do.", section: "FrequentlyUsed" },
    { kind: "Command", command: "Kick", name: "kick", description: "Removes a person.", section: "BuiltIn" },
    { kind: "Command", command: "Leave", name: "leave", description: "Leaves the room.", section: "BuiltIn" },
    { kind: "Command", command: "Me", name: "me", description: "Says what you do.", section: "BuiltIn" },
  ],
};

/**
 * Gives the text that a query is matched against. The query arrives in lower case, so a shortcode
 * or command name with a capital in ROWS would not be found by it. A mention has no display name
 * and goes by its kind: "RoomMention" becomes "roommention", which "room" finds.
 */
const wordsOf = (row: CompletionRow): string => {
  if (row.kind === "Emoji") return row.shortcode;
  if (row.kind === "Command") return row.name;
  return "displayName" in row ? row.displayName.toLowerCase() : row.kind.toLowerCase();
};

/** A test can hold an answer back: it waits for the promise that it put here. */
const gate = window as unknown as { completionsHeld?: Promise<void> };

/**
 * The gate is read anew on each call, so a promise put there later holds back only the calls that
 * follow. With nothing there, the await passes at once. A kind without rows gives an empty list,
 * and an empty query matches every row of its kind. "SMILE" is lowered and finds both emoji, since
 * a match may be any part of the word.
 */
const complete: CompletionSource = async (kind, query) => {
  await gate.completionsHeld;
  return (ROWS[kind] ?? []).filter((row) => wordsOf(row).includes(query.toLowerCase()));
};

/** A message field with everything round it; what it tells stands beneath. */
export function Page() {
  const field = useRef<RichTextEditorHandle>(null);
  // Each report is appended through the updater form, so that two reports before the next draw are
  // both kept. Before the first one, `at(-1)` is undefined and the Markdown output is empty.
  const [changes, setChanges] = useState<readonly string[]>([]);
  const [sent, setSent] = useState<readonly string[]>([]);
  // Starts undefined, and is printed with String, so "undefined" tells that the field has not
  // reported yet, as distinct from "false".
  const [blank, setBlank] = useState<boolean>();
  const [preview, setPreview] = useState(true);
  const [disabled, setDisabled] = useState(false);
  const [markdown, setMarkdown] = useState("");
  return (
    <div className={styles.page}>
      <div className={styles.host}>
        <RichTextEditor
          ref={field}
          label="Message #general"
          placeholder="Message #general"
          disabled={disabled}
          form={{ preview, spellcheck: false }}
          complete={complete}
          onChange={(text) => setChanges((before) => [...before, text])}
          onSubmit={(text) => setSent((before) => [...before, text])}
          onBlankChange={setBlank}
        />
      </div>
      <Stand title="What the field tells">
        <output aria-label="Markdown">{changes.at(-1)}</output>
        <output aria-label="Changes">{changes.length}</output>
        <output aria-label="Sent">{JSON.stringify(sent)}</output>
        <output aria-label="Blank">{String(blank)}</output>
      </Stand>
      <Stand title="What its owner does">
        <textarea aria-label="Text to put" value={markdown} onChange={({ target }) => setMarkdown(target.value)} />
        <Button kind="Secondary" type="button" onClick={() => field.current?.putMarkdown(markdown)}>
          Put
        </Button>
        <Button
          kind="Secondary"
          type="button"
          onClick={() => field.current?.appendPill(personPill("@ada:talvero.test", "Ada Lovelace"))}
        >
          Mention
        </Button>
        <Button kind="Secondary" type="button" onClick={() => field.current?.insertText("🙂")}>
          Insert
        </Button>
        <Button kind="Secondary" type="button" onClick={() => field.current?.focus()}>
          Focus
        </Button>
        <Button kind="Secondary" type="button" onClick={() => setPreview(!preview)}>
          Preview
        </Button>
        <Button kind="Secondary" type="button" onClick={() => setDisabled(!disabled)}>
          Disable
        </Button>
      </Stand>
    </div>
  );
}
