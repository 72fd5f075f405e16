import { type ReactNode, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { classNames } from "../class-names.ts";
import { giveFocusBack } from "../focus/focus-memory.ts";
import { useSinglePresses } from "../focus/single-presses.ts";
import { ConfirmationDialog, type ConfirmationQuestion } from "./confirmation-dialog.tsx";
import styles from "./dialog-layer.module.css";
import { SlotsContext } from "./dialog-slots.ts";
import { type DialogStack, withDialog, withoutDialog } from "./dialog-stack.ts";
import { HandleContext } from "./use-dialog-layer.ts";

interface AskedQuestion {
  readonly number: number;
  readonly question: ConfirmationQuestion;
  readonly reader: string | undefined;
  readonly answer: (answer: boolean) => void;
}

interface DialogLayerProps {
  /** The window's content; it can't be reached while a dialogue is open. */
  readonly children?: ReactNode;
  readonly className?: string | undefined;
  /** For whom the questions are asked. Another one answers none of them. */
  readonly reader?: string | undefined;
}

/** Holds the page's dialogues: their order, the focus that each of them gives back, and the questions being asked. */
export function DialogLayer({ children, className, reader }: DialogLayerProps) {
  const [host, setHost] = useState<Element | null>(null);
  useSinglePresses();
  const { content, stack, open, close } = useDialogStack();
  const { questions, handle } = useQuestions(reader);
  const slots = useMemo(() => ({ stack, host, open, close }), [stack, host, open, close]);
  return (
    <HandleContext value={handle}>
      <SlotsContext value={slots}>
        <div ref={content} className={classNames(styles.content, className)}>
          {children}
        </div>
        <div ref={setHost} className={styles.host} />
        {questions.map(({ number, question, answer }) => (
          <ConfirmationDialog key={number} question={question} onAnswer={answer} />
        ))}
      </SlotsContext>
    </HandleContext>
  );
}

function useDialogStack() {
  const [stack, setStack] = useState<DialogStack>([]);
  const content = useRef<HTMLDivElement>(null);
  const focusedBefore = useRef(new Map<string, Element | null>());
  const toGiveBack = useRef(new Map<string, Element | null>());
  /** Was disabled when it should have had the focus back, as a button is while it runs what opens the next dialogue. */
  const leftOut = useRef<Element | null>(null);

  const open = useCallback((id: string, focused: Element | null) => {
    const before = focused === document.body ? leftOut.current : focused;
    leftOut.current = null;
    // Closed and opened again before the focus went back: the dialogue keeps what it had.
    focusedBefore.current.set(id, toGiveBack.current.get(id) ?? before);
    toGiveBack.current.delete(id);
    setStack((held) => withDialog(held, id));
  }, []);
  const close = useCallback((id: string) => {
    const focused = focusedBefore.current.get(id);
    focusedBefore.current.delete(id);
    if (focused) toGiveBack.current.set(id, focused);
    // At once: a page that comes in the place of a dialogue and all that was under it takes the focus as it is drawn.
    if (content.current && focusedBefore.current.size === 0) content.current.inert = false;
    setStack((held) => withoutDialog(held, id));
  }, []);

  // Only now, with the new stack drawn, can what a dialogue covered take the focus again.
  useLayoutEffect(() => {
    if (content.current) content.current.inert = stack.length > 0;
    const elements = [...toGiveBack.current.values()];
    toGiveBack.current.clear();
    for (const element of elements) {
      giveFocusBack(element);
      if (document.activeElement === document.body) leftOut.current = element;
    }
  }, [stack]);

  return { content, stack, open, close };
}

function useQuestions(reader: string | undefined) {
  const [questions, setQuestions] = useState<readonly AskedQuestion[]>([]);
  const count = useRef(0);
  const openAnswers = useRef(new Set<(answer: boolean) => void>());

  const confirm = useCallback(
    (question: ConfirmationQuestion) =>
      new Promise<boolean>((resolve) => {
        count.current += 1;
        const number = count.current;
        const answer = (given: boolean): void => {
          openAnswers.current.delete(answer);
          resolve(given);
          setQuestions((asked) => asked.filter((other) => other.number !== number));
        };
        openAnswers.current.add(answer);
        setQuestions((asked) => [...asked, { number, question, reader, answer }]);
      }),
    [reader],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies(reader): the questions go with the reader.
  useEffect(() => {
    const answers = openAnswers.current;
    return () => {
      for (const answer of [...answers]) answer(false);
    };
  }, [reader]);

  // Those of another reader are not drawn once more: the page that takes their place has the focus at once.
  const shown = questions.filter((asked) => asked.reader === reader);
  return { questions: shown, handle: useMemo(() => ({ confirm }), [confirm]) };
}
