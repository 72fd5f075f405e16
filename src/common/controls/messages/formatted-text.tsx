/*
 * Draws a message from its flat list of blocks. The blocks are first turned into a tree in which
 * quotations hold their parts; the tree is then walked recursively, and each leaf is drawn by its
 * kind. A leaf keeps its index in the flat list, which decides both the place of its runs and
 * whether it carries the suffix.
 */
import { memo, type ReactNode, useMemo } from "react";
import type { RichBlock } from "../../../shared/core-port/messages.ts";
import { classNames } from "../class-names.ts";
import { CodeBlock } from "../code/code-block.tsx";
import styles from "./message-text.module.css";
import { RichRuns, type RunPlace } from "./rich-runs.tsx";
import { blockIndent, isJumboMessage, listMarker, type TextPart, textParts } from "./text-parts.ts";

interface BlockProps {
  readonly block: RichBlock;
  readonly place: RunPlace;
  readonly suffix: ReactNode;
  readonly onCopyCode: ((text: string) => void) | undefined;
}

function Block({ block, place, suffix, onCopyCode }: BlockProps) {
  const indent = blockIndent(block);
  // Without an indent no style is set at all, so the margin is left to the style sheet.
  const style = indent ? { marginLeft: indent } : undefined;
  const runs = <RichRuns runs={block.runs} place={place} />;
  switch (block.kind) {
    case "Code":
      // Code takes only the joined text of its runs, without their styles. The suffix can't stand
      // inside the code, so it gets a paragraph below.
      return (
        <>
          <CodeBlock
            text={block.runs.map(({ text }) => text).join("")}
            language={block.language}
            style={style}
            onCopy={onCopyCode}
          />
          {suffix && <p className={styles.paragraph}>{suffix}</p>}
        </>
      );
    case "ListItem": {
      const marker = listMarker(block);
      // The padding grows with the marker: one of four characters gets 4ch where that is wider
      // than 1.25em, so the text starts clear of it.
      return (
        <div
          data-block="ListItem"
          style={{ ...style, paddingLeft: `max(1.25em, ${marker.length}ch)` }}
          className={styles.item}
        >
          <span aria-hidden="true" className={styles.marker}>
            {`${marker} `}
          </span>
          {runs}
          {suffix}
        </div>
      );
    }
    default:
      return (
        <p
          data-block={block.kind}
          style={style}
          className={block.kind === "Heading" ? styles.heading : styles.paragraph}
        >
          {runs}
          {suffix}
        </p>
      );
  }
}

interface PartsProps {
  readonly parts: readonly TextPart[];
  /**
   * Takes the index in the whole message, also for a block inside a quotation.
   */
  readonly placeOf: (block: number) => RunPlace;
  /** The place of the message's last block, which carries the suffix. */
  readonly last: number;
  readonly suffix: ReactNode;
  readonly onCopyCode: ((text: string) => void) | undefined;
}

/**
 * Calls itself for each quotation and hands the shared props on unchanged, so the last block gets
 * the suffix at any depth. Memo skips the drawing only while each prop stays the same value,
 * functions and suffix included.
 */
const Parts = memo(function Parts({ parts, ...shared }: PartsProps): ReactNode {
  const { placeOf, last, suffix, onCopyCode } = shared;
  return parts.map((part, position) =>
    part.kind === "Quote" ? (
      <blockquote key={`quote ${position}`} className={styles.quote}>
        <Parts parts={part.parts} {...shared} />
      </blockquote>
    ) : (
      <Block
        key={part.index}
        block={part.block}
        place={placeOf(part.index)}
        suffix={part.index === last && suffix}
        onCopyCode={onCopyCode}
      />
    ),
  );
});

interface FormattedTextProps {
  readonly blocks: readonly RichBlock[];
  /** Where the runs of the block at an index stand. */
  readonly placeOf: (block: number) => RunPlace;
  /** Follows the last block's text. */
  readonly suffix?: ReactNode;
  readonly className?: string | undefined;
  readonly onCopyCode?: ((text: string) => void) | undefined;
}

/** A message's text in its blocks: paragraphs, headings, quotations, list items and code. */
export function FormattedText({ blocks, placeOf, suffix, className, onCopyCode }: FormattedTextProps) {
  // Both results hold for as long as the same array comes in; a new array with equal blocks is
  // worked out again. For an empty one the last index below is -1, which matches no block.
  const [parts, isJumbo] = useMemo(() => [textParts(blocks), isJumboMessage(blocks)], [blocks]);
  return (
    <div data-jumbo={isJumbo} className={classNames(styles.text, isJumbo && styles.jumbo, className)}>
      <Parts parts={parts} placeOf={placeOf} last={blocks.length - 1} suffix={suffix} onCopyCode={onCopyCode} />
    </div>
  );
}
