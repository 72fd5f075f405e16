import type { RefObject } from "react";
import { isBlankMarkdown } from "../../common/controls/editor/field-text.ts";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import type { LeftText } from "../../common/core/timeline/left-texts.ts";
import { restBehind, withoutSent } from "../../shared/markup/rest-behind.ts";

/** The text of one box as the editor reported it last, or was given it. The editor shows the same. */
export class TypedText {
  readonly #editor: RefObject<RichTextEditorHandle | null>;
  #text = "";
  /** How often the reader has changed it. */
  changes = 0;
  /** The draft has come, or failed to. Nothing may take its place before. */
  hasDraft = false;
  /** What the core has as the timeline's draft, as far as that is known. What the reader has written since began with it. */
  #kept = "";
  /** The text at each Enter while files waited in the box, of which the later ones may have been on their way already. */
  #entered: readonly string[] = [];
  /** A draft, or a text that was not sent, that came when the box held other words already. It waits for the next visit. */
  #earlier = "";

  constructor(editor: RefObject<RichTextEditorHandle | null>) {
    this.#editor = editor;
  }

  get text(): string {
    return this.#text;
  }

  /** What is to stand in the box when the reader comes back. */
  get draft(): string {
    return this.#earlier && this.#text ? `${this.#earlier}\n${this.#text}` : this.#earlier || this.#text;
  }

  /** What is to stand in the box again as soon as the reader comes back. */
  get left(): LeftText {
    return { text: this.draft, draft: this.#kept };
  }

  /** Begins the box with what the reader left in it, before its draft has come. */
  takeLeft({ text, draft }: LeftText): void {
    this.#kept = draft;
    if (text) this.put(text);
  }

  /** Whether the core has another draft than it should. */
  get isUnkept(): boolean {
    return this.draft !== this.#kept;
  }

  /** Notes that the core keeps the draft as it is now. */
  noteKept(): void {
    this.#kept = this.draft;
  }

  /** Notes that a text goes out. The core drops a draft that was just that, but may have given it before. */
  noteSent(sent: string): void {
    if (this.hasDraft && this.#kept === sent) this.#kept = "";
  }

  /** Notes which draft is to come. The box shows it already, unless the reader has gone on from there. */
  expectDraft(draft: string, isShown: boolean): void {
    if (this.hasDraft) {
      // It came while the reader was in the middle of a word, and begins what they have written.
      if (!isShown) this.put("");
      return;
    }
    this.#kept = draft;
    if (isShown) this.put(draft);
  }

  /** Whether the reader has written here before the draft has come. */
  get isBegun(): boolean {
    return this.#kept === "" ? !isBlankMarkdown(this.#text) : this.#text !== this.#kept;
  }

  /** Takes the draft that the core has kept. It doesn't get in among what the reader is writing by then. */
  takeDraft(draft: string): void {
    const expected = this.#kept;
    this.#kept = draft;
    if (draft === expected) return;
    if (this.#text === expected || (isBlankMarkdown(this.#text) && draft !== "")) {
      // It may be the one that waits, read anew.
      this.#earlier = "";
      this.put(draft);
    } else if (draft !== "" && !this.hasDraft && !this.#text.startsWith(draft)) {
      this.#earlier = draft;
    }
  }

  /** Takes a text that could not be sent: into the box where that is empty, else for the next visit. */
  takeBack(markdown: string): void {
    if (isBlankMarkdown(this.#text)) this.put(markdown);
    else this.#earlier = this.#earlier ? `${this.#earlier}\n${markdown}` : markdown;
  }

  /** Puts a text that was written elsewhere behind what the box holds. */
  add(markdown: string): void {
    this.put(isBlankMarkdown(this.#text) ? markdown : `${this.#text}\n${markdown}`);
  }

  /** Begins the box with a text. What it held waits for the next visit, or goes on where it has begun so already. */
  begin(markdown: string): void {
    if (!isBlankMarkdown(this.#text) && this.#text.startsWith(markdown.trimEnd())) return;
    this.#earlier = isBlankMarkdown(this.draft) ? "" : this.draft;
    this.put(markdown);
  }

  /** Notes what the reader typed. */
  typed(markdown: string): void {
    this.#text = markdown;
    this.changes += 1;
  }

  /** Notes an Enter while files wait in the box. */
  noteEnter(): void {
    this.#entered = [...this.#entered.filter((before) => this.#text.startsWith(before)), this.#text];
  }

  /** Takes out of the box what was entered behind the text that has gone out with the files: a message for each Enter. */
  takeEntered(sent: string): readonly string[] {
    const later = this.#entered.filter((text) => text.startsWith(sent));
    this.#entered = [];
    const meant = restBehind(later.at(-1) ?? "", sent) ?? "";
    const rest = restBehind(this.#text.trimStart(), meant);
    if (isBlankMarkdown(meant) || rest === undefined) return [];
    this.put(rest);
    return later
      .map((entered, index) => restBehind(entered, later[index - 1] ?? sent) ?? "")
      .filter((entered) => !isBlankMarkdown(entered));
  }

  /** Puts a text into the box in place of what it holds. */
  put(markdown: string): void {
    this.#text = markdown;
    this.#editor.current?.putMarkdown(markdown);
  }
}

/** Empties the box if it holds exactly this text; gives whether it did. */
export function emptiedIfHolding(typed: TypedText, markdown: string): boolean {
  if (typed.text !== markdown) return false;
  typed.put("");
  return true;
}

/** Takes a sent text out of the box, where it would go out once more. What else the reader has written there stays. */
export function takeSent(typed: TypedText, sent: string): void {
  const rest = withoutSent(typed.text, sent);
  if (rest !== typed.text) typed.put(rest);
}
