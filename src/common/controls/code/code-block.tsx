import { type CSSProperties, memo, type ReactNode, useMemo } from "react";
import { lateModule } from "../../core/late-module.ts";
import { useStore } from "../../core/use-store.ts";
import { IconButton } from "../buttons/icon-button.tsx";
import styles from "./code-block.module.css";
import { codeColourOf } from "./code-colours.ts";
import type { CodeToken } from "./code-tokens.ts";

const COPY_CODE = "Copy Code";

/** The page's first messages come before their code's colours. */
const idle = new Promise((resolve) => requestIdleCallback(resolve, { timeout: 2000 }));
const codeLanguages = lateModule(idle.then(() => import("./code-languages.ts")));

/** The tokens as text in spans, each span in its scope's colour if the scope has one. */
function tokenElements(tokens: readonly CodeToken[]): readonly ReactNode[] {
  return tokens.map((token, index) => {
    if (typeof token === "string") return token;
    const colour = codeColourOf(token.scope);
    return (
      <span key={index} data-code={colour} style={colour && { color: `var(--brush-code-${colour.toLowerCase()})` }}>
        {tokenElements(token.tokens)}
      </span>
    );
  });
}

interface CodeBlockProps {
  readonly text: string;
  /** As the message names it at the block's fence. */
  readonly language?: string | undefined;
  readonly style?: CSSProperties | undefined;
  /** Copies the text; without it there is no copy button. */
  readonly onCopy?: ((text: string) => void) | undefined;
}

/** A message's block of code, coloured when the page knows its language. */
export const CodeBlock = memo(function CodeBlock({ text, language, style, onCopy }: CodeBlockProps) {
  const languages = useStore(codeLanguages);
  const elements = useMemo(
    () => tokenElements(languages?.codeTokensOf(text, language) ?? [text]),
    [languages, text, language],
  );
  return (
    <pre data-block="Code" style={style} className={styles.box}>
      <code className={styles.code}>{elements}</code>
      {onCopy && (
        <IconButton label={COPY_CODE} icon="CopySquares" className={styles.copy} onClick={() => onCopy(text)} />
      )}
    </pre>
  );
});
