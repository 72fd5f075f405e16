import { type CSSProperties, memo, type ReactNode, useMemo } from "react";
import { useStore } from "../../core/use-store.ts";
import { IconButton } from "../buttons/icon-button.tsx";
import { textNodes } from "../text-nodes.ts";
import styles from "./code-block.module.css";
import { codeColourOf } from "./code-colours.ts";
import { codeTokens } from "./code-reader.ts";
import type { CodeToken } from "./code-tokens.ts";

const COPY_CODE = "Copy Code";

/** The tokens as text in spans, each span in its scope's colour if the scope has one. */
function tokenElements(tokens: readonly CodeToken[]): readonly ReactNode[] {
  return tokens.map((token, index) => {
    if (typeof token === "string") return textNodes(token);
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
export const CodeBlock = memo(function CodeBlock({ text, language = "", style, onCopy }: CodeBlockProps) {
  const tokens = useStore(useMemo(() => codeTokens(text, language), [text, language]));
  const elements = useMemo(() => tokenElements(tokens), [tokens]);
  return (
    <pre data-block="Code" style={style} className={styles.box}>
      <code className={styles.code}>{elements}</code>
      {onCopy && (
        <IconButton label={COPY_CODE} icon="CopySquares" className={styles.copy} onClick={() => onCopy(text)} />
      )}
    </pre>
  );
});
