import type { HLJSApi } from "highlight.js";
import highlighter from "highlight.js/lib/core";
import bash from "highlight.js/lib/languages/bash";
import c from "highlight.js/lib/languages/c";
import cpp from "highlight.js/lib/languages/cpp";
import csharp from "highlight.js/lib/languages/csharp";
import css from "highlight.js/lib/languages/css";
import diff from "highlight.js/lib/languages/diff";
import dockerfile from "highlight.js/lib/languages/dockerfile";
import go from "highlight.js/lib/languages/go";
import ini from "highlight.js/lib/languages/ini";
import java from "highlight.js/lib/languages/java";
import javascript from "highlight.js/lib/languages/javascript";
import json from "highlight.js/lib/languages/json";
import kotlin from "highlight.js/lib/languages/kotlin";
import lua from "highlight.js/lib/languages/lua";
import markdown from "highlight.js/lib/languages/markdown";
import php from "highlight.js/lib/languages/php";
import powershell from "highlight.js/lib/languages/powershell";
import python from "highlight.js/lib/languages/python";
import ruby from "highlight.js/lib/languages/ruby";
import rust from "highlight.js/lib/languages/rust";
import scss from "highlight.js/lib/languages/scss";
import shell from "highlight.js/lib/languages/shell";
import sql from "highlight.js/lib/languages/sql";
import swift from "highlight.js/lib/languages/swift";
import typescript from "highlight.js/lib/languages/typescript";
import xml from "highlight.js/lib/languages/xml";
import yaml from "highlight.js/lib/languages/yaml";
import { type CodeToken, CodeTokenTree, keyColonsApart } from "./code-tokens.ts";

/** The languages that the page colours, by the name under which each is registered. */
const CODE_LANGUAGES = {
  bash,
  c,
  cpp,
  csharp,
  css,
  diff,
  dockerfile,
  go,
  ini,
  java,
  javascript,
  json,
  kotlin,
  lua,
  markdown,
  php,
  powershell,
  python,
  ruby,
  rust,
  scss,
  shell,
  sql,
  swift,
  typescript,
  xml,
  yaml,
};

type CodeLanguage = keyof typeof CODE_LANGUAGES;

let reader: HLJSApi | undefined;

/** The page's own highlighter, which writes tokens and never markup. It is made for the first block of code. */
function codeReader(): HLJSApi {
  if (reader) return reader;
  reader = highlighter.newInstance();
  reader.configure({ __emitter: CodeTokenTree });
  for (const [name, grammar] of Object.entries(CODE_LANGUAGES)) reader.registerLanguage(name, grammar);
  return reader;
}

const languageNames = Object.keys(CODE_LANGUAGES) as CodeLanguage[];

/** The registered name of the language that a code block names, in any case and by any of its aliases. */
export function codeLanguageOf(name: string | undefined): CodeLanguage | undefined {
  const wanted = name?.trim().toLowerCase();
  const language = wanted ? codeReader().getLanguage(wanted) : undefined;
  return language && languageNames.find((each) => codeReader().getLanguage(each) === language);
}

/** A code block's text as tokens to colour; one plain text when its language is unknown or the reading fails. */
export function codeTokensOf(text: string, language?: string): readonly CodeToken[] {
  const name = codeLanguageOf(language);
  if (!name) return [text];
  const reading = codeReader().highlight(text, { language: name, ignoreIllegals: true });
  const tree: unknown = reading._emitter;
  return reading.errorRaised || !(tree instanceof CodeTokenTree) ? [text] : keyColonsApart(tree.tokens);
}
