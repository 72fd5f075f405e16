import { codeTokensOf } from "./code-languages.ts";
import type { CodeToken } from "./code-tokens.ts";

/** A block of code to be read. */
export interface CodeText {
  readonly text: string;
  readonly language: string;
}

/** What the worker tells: first that it has started, and then the tokens of each block. */
export type CodeWorkerMessage = "Started" | readonly CodeToken[];

const worker = self as unknown as {
  onmessage: (event: MessageEvent<CodeText>) => void;
  postMessage(message: CodeWorkerMessage): void;
};
worker.onmessage = ({ data: { text, language } }) => worker.postMessage(codeTokensOf(text, language));
worker.postMessage("Started");
