import type { KeyboardEvent, ReactNode } from "react";
import type { TextRun } from "../../../shared/core-port/messages.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { isWebAddress, namesOtherAddress } from "../links/link-words.ts";
import { WebLink } from "../links/web-link.tsx";
import { textNodes } from "../text-nodes.ts";
import { EmojiSpans } from "./emoji-spans.tsx";
import { SPOILER_WORD } from "./message-item.ts";
import styles from "./rich-runs.module.css";

/**
 * Where a line of runs stands. A quote keeps its spoilers covered and its links plain; a message's own text lets the
 * reader reveal a spoiler, named by its first run's index.
 */
export type RunPlace =
  | { readonly kind: "Quote" }
  | {
      readonly kind: "Message";
      readonly isRevealed: (run: number) => boolean;
      readonly reveal: (run: number) => void;
      /** Opens a page of the web; without it links tell where they lead, and lead nowhere. */
      readonly openLink?: ((address: string) => void) | undefined;
    };

export const QUOTE_PLACE: RunPlace = { kind: "Quote" };

/** The content in the run's text styles: strong round emphasis round underline round strikethrough. */
function styled(run: TextRun, content: ReactNode): ReactNode {
  let wrapped = content;
  if (run.strike) wrapped = <s>{wrapped}</s>;
  if (run.underline) wrapped = <u>{wrapped}</u>;
  if (run.italic) wrapped = <em>{wrapped}</em>;
  if (run.bold) wrapped = <strong>{wrapped}</strong>;
  return wrapped;
}

interface StyledRunProps {
  readonly run: TextRun;
  /** None where links are plain. */
  readonly link?: LinkPart | undefined;
}

function StyledRun({ run, link }: StyledRunProps) {
  const content = styled(run, run.code || run.command ? textNodes(run.text) : <EmojiSpans text={run.text} />);
  if (run.code) return <code className={styles.code}>{content}</code>;
  if (run.command) {
    return (
      <span data-run="Command" className={styles.command}>
        {content}
      </span>
    );
  }
  if (run.mention !== undefined || run.roomMention) {
    return (
      <span data-run="Mention" className={styles.mention}>
        {content}
      </span>
    );
  }
  if (run.link !== undefined && link) return <LinkRun address={run.link} part={link} content={content} />;
  return content;
}

/** A link of several styles is several runs. */
interface LinkPart {
  /** All words of the link. */
  readonly words: string;
  readonly isFirst: boolean;
  readonly open: ((address: string) => void) | undefined;
}

function linkPartAt(runs: readonly TextRun[], index: number, open: LinkPart["open"]): LinkPart {
  const address = runs[index]?.link;
  const isPart = (run: TextRun | undefined): boolean => run !== undefined && run.link === address;
  let [first, end] = [index, index + 1];
  while (isPart(runs[first - 1])) first -= 1;
  while (isPart(runs[end])) end += 1;
  const words = runs.slice(first, end).map(({ text }) => text);
  return { words: words.join(""), isFirst: index === first, open };
}

interface LinkRunProps {
  readonly address: string;
  readonly part: LinkPart;
  readonly content: ReactNode;
}

function LinkRun({ address, part: { words, isFirst, open }, content }: LinkRunProps) {
  // As the engine reads it: marks in it that turn the direction of text can't make it look like another one.
  const told = URL.parse(address)?.href ?? address;
  return (
    <Tooltip text={told} placement="Above" atOnce={namesOtherAddress(words, address)}>
      {open && isWebAddress(address) ? (
        <WebLink
          address={address}
          onOpen={open}
          tabIndex={isFirst ? undefined : -1}
          data-run="Link"
          className={classNames(styles.link, ring.ring)}
        >
          {content}
        </WebLink>
      ) : (
        <span data-run="Link" className={styles.link}>
          {content}
        </span>
      )}
    </Tooltip>
  );
}

interface SpoilerRunProps {
  readonly run: TextRun;
  readonly revealed: boolean;
  readonly link: LinkPart | undefined;
  /** A spoiler of several styles is several runs. */
  readonly isFirst: boolean;
  /** Without it the spoiler stays covered. */
  readonly onReveal?: (() => void) | undefined;
}

/**
 * A spoiler. While it is covered its words are kept from assistive technology and from the clipboard as well. The
 * element stays when it is revealed, so a keyboard focus on it does not fall.
 */
function SpoilerRun({ run, revealed, link, isFirst, onReveal }: SpoilerRunProps) {
  if (revealed) {
    return (
      <span data-spoiler="Revealed" tabIndex={-1} className={styles.revealed}>
        <StyledRun run={run} link={link} />
      </span>
    );
  }
  const answerKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    onReveal?.();
  };
  return (
    <span
      data-spoiler="Covered"
      className={classNames(styles.covered, onReveal && ring.ring)}
      {...(onReveal && { role: "button", tabIndex: isFirst ? 0 : -1, onClick: onReveal, onKeyDown: answerKey })}
    >
      <span className={styles.spoken}>{SPOILER_WORD}</span>
      <span aria-hidden="true" className={styles.hidden}>
        <StyledRun run={run} />
      </span>
    </span>
  );
}

interface RichRunsProps {
  readonly runs: readonly TextRun[];
  readonly place: RunPlace;
}

/** One line or block of styled text. */
export function RichRuns({ runs, place }: RichRunsProps) {
  const isMessage = place.kind === "Message";
  let spoiler = 0;
  return runs.map((run, index) => {
    if (!runs[index - 1]?.spoiler) spoiler = index;
    const first = spoiler;
    const link = isMessage && run.link !== undefined ? linkPartAt(runs, index, place.openLink) : undefined;
    return run.spoiler ? (
      <SpoilerRun
        key={index}
        run={run}
        link={link}
        isFirst={index === first}
        revealed={isMessage && place.isRevealed(first)}
        onReveal={isMessage ? () => place.reveal(first) : undefined}
      />
    ) : (
      <StyledRun key={index} run={run} link={link} />
    );
  });
}
