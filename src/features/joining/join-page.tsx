/*
 * Looks up the room of a typed or given address, shows a preview, and joins only on a second,
 * separate press. One JoinStep holds the whole state: find and join set it busy, their results
 * replace it, and an edit clears what was said before. Both calls may end after the reader has
 * moved on, so each result is checked against the address that the field holds by then. A join
 * reports its end, good or bad, to the function it got from landLater, and a failure that the form
 * can't show goes into a toast.
 */
import { type FormEvent, type RefObject, useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { DialogButtonColumns } from "../../common/controls/buttons/button.tsx";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import { nameInSentence } from "../../common/controls/name-in-sentence.ts";
import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import type { LandLater } from "../../common/controls/room-menus/room-requests.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useIsShown } from "../../common/controls/use-is-shown.ts";
import type { Core } from "../../common/core/core.ts";
import { stillIdle } from "../../common/core/reader-input.ts";
import type { JoinedRoom } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { PERMALINK_HOST } from "../../shared/markup/document.ts";
import styles from "./join-or-create-dialog.module.css";
import { editedStep, findProblemOf, JOIN_START, type JoinStep, joinProblemOf, mayFind, mayJoin } from "./join-step.ts";
import { RoomPreviewCard } from "./room-preview-card.tsx";

const logger = new Logger("features/joining/join-page");

const PROGRESS = { Finding: "Looking for the room", Joining: "Joining" } as const;

interface JoinPageProps {
  readonly core: Core;
  readonly firstField: RefObject<HTMLInputElement | null>;
  /** Looked up at once. */
  readonly startAddress?: string | undefined;
  /**
   * Called with the room's name before a join starts. The function it returns is called once the
   * join is over, with the joined room or with undefined when it failed.
   */
  readonly landLater: LandLater;
}

/** Shows the room of an address, and joins it once the reader has seen which one it is. */
export function JoinPage({ core, firstField, startAddress, landLater }: JoinPageProps) {
  const id = useId();
  const [address, setAddress] = useState(startAddress ?? "");
  /** What the field holds by the time of an answer. */
  const latest = useRef(address);
  const [step, setStep] = useState(JOIN_START);
  const joinButton = useRef<HTMLButtonElement>(null);
  const { busy, found, problem } = step;
  useFocusBack(busy !== undefined);
  const toast = useToast();
  const isShown = useIsShown();

  /** Shows what came of a call, unless it was about another address than the field holds now. */
  const showFor = (asked: string, next: JoinStep): void => setStep(latest.current === asked ? next : JOIN_START);
  const edit = (text: string): void => {
    // A running find or join still sees the address of the render that started it. The ref is what
    // tells it of a later edit.
    latest.current = text;
    setAddress(text);
    // During a call this keeps busy, so no second call can start beside the first. The end of the
    // call frees the form.
    setStep(editedStep);
  };
  const find = async (): Promise<void> => {
    // Also covers the call on mount: without a start address the field is empty, and nothing is
    // looked up.
    if (!mayFind(step, address)) return;
    // Taken before the wait, so that it can tell afterwards whether the reader did something
    // meanwhile. If so, the focus stays where they have it.
    const isStillIdle = stillIdle();
    // The new step holds nothing but busy, so an earlier preview goes and can't be joined during
    // the search.
    setStep({ busy: "Finding" });
    const next = await lookUp(core, address);
    // Flushed at once because the next step focuses the Join button, which would otherwise still
    // be disabled in the page.
    flushSync(() => showFor(address, next));
    // Enter goes on there. While nothing is found the button takes no focus.
    if (isStillIdle()) joinButton.current?.focus();
  };
  const join = async (): Promise<void> => {
    // mayJoin checks found as well, but only the direct test lets TypeScript treat it as present
    // below.
    if (!found || !mayJoin(step)) return;
    const land = landLater(found.preview.displayName);
    setStep({ found, busy: "Joining" });
    let joined: JoinedRoom;
    try {
      // Joins the text that was looked up for the preview, not what the field may hold by now.
      joined = await core.joinRoom(found.address);
    } catch (error) {
      logger.warn("a room could not be joined by its address", { error });
      const line = joinProblemOf(error);
      // Keeps the preview beside the problem, so that Join can be pressed again without a new
      // search.
      showFor(found.address, { found, problem: line });
      // If "#a:x" was joined and the field now holds "#a:xy", showFor has reset the form and the
      // line would be lost. The same goes for a form no longer on show.
      if (!isShown() || latest.current !== found.address) {
        toast({ kind: "Failure", text: `${nameInSentence(found.preview.displayName)}: ${line}` });
      }
      land(undefined);
      return;
    }
    land(joined);
  };

  useEffect(() => {
    // In a low window the room found would push it out of view.
    if (found) joinButton.current?.scrollIntoView({ block: "nearest" });
  }, [found]);
  // An effect event sees the current find, so the effect can have no dependencies and run on mount
  // alone, not after every edit.
  const findGiven = useEffectEvent(() => void find());
  useEffect(() => findGiven(), []);

  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    void find();
  };
  return (
    <form noValidate onSubmit={submit}>
      <h2 className={styles.heading}>Join a room or space</h2>
      <p className={styles.lead}>Enter an address such as #name:server, or paste a {PERMALINK_HOST} link.</p>
      <label htmlFor={id} className={styles.label}>
        Address
      </label>
      <TextField ref={firstField} id={id} kind="Text" autoComplete="off" value={address} onChange={edit} />
      {problem !== undefined && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      {/* Always there: what comes together with its region may not be read out. */}
      <div role="status">{found && <RoomPreviewCard preview={found.preview} />}</div>
      <ProgressLine text={busy && PROGRESS[busy]} />
      <DialogButtonColumns
        first={{ label: "Find", kind: "Secondary", type: "submit", disabled: !mayFind(step, address) }}
        second={{
          label: "Join",
          kind: "Primary",
          type: "button",
          disabled: !mayJoin(step),
          onClick: () => void join(),
        }}
        secondRef={joinButton}
      />
    </form>
  );
}

/** What there is to say of an address. Never fails. */
async function lookUp(core: Pick<Core, "checkRoomAddress" | "previewRoom">, address: string): Promise<JoinStep> {
  // The preview is asked for only once the address has passed the check. Its await has to stay
  // inside the try: a bare promise would carry its failure past the catch.
  try {
    await core.checkRoomAddress(address);
    return { found: { address, preview: await core.previewRoom(address) } };
  } catch (error) {
    logger.info("an address could not be found", { error });
    return { problem: findProblemOf(error) };
  }
}
