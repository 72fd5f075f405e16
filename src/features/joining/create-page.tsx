/*
 * A form that makes a space or a standalone room with a name and an optional topic. Submitting
 * announces the landing, picks the matching core call, waits for it and hands the landing what was
 * made. The creation hook supplies the busy flag that blocks a second submission, and the text
 * shown after a failure.
 */
import { type FormEvent, type RefObject, useId, useState } from "react";
import { Button } from "../../common/controls/buttons/button.tsx";
import { NameField } from "../../common/controls/emoji/name-field.tsx";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import { RadioList } from "../../common/controls/marks/radio-list.tsx";
import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import type { LandLater } from "../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../common/core/core.ts";
import { Logger } from "../../shared/log.ts";
import { mayCreate, useCreation } from "./creation.ts";
import styles from "./join-or-create-dialog.module.css";

const logger = new Logger("features/joining/create-page");

/**
 * The keys are compared as plain strings: the starting state and the check in submit both rely on
 * "Space", and any other key makes a room. A third kind would need its own branch there.
 */
const KINDS = [
  { key: "Space", content: "A space" },
  { key: "Room", content: "A room" },
] as const;

interface CreatePageProps {
  readonly core: Core;
  /**
   * Owned by the parent and attached to the name field, so that the parent can reach it, for
   * instance to focus it.
   */
  readonly firstField: RefObject<HTMLInputElement | null>;
  readonly landLater: LandLater;
}

/** Makes a space, or a room outside of any. */
export function CreatePage({ core, firstField, landLater }: CreatePageProps) {
  // A prefix for the ids of both fields, which keeps them apart from each other and from those of
  // other forms.
  const id = useId();
  const [kind, setKind] = useState("Space");
  const [name, setName] = useState("");
  const [topic, setTopic] = useState("");
  const { busy, problem, create } = useCreation();

  // Works with the kind, name and topic as they were at submission; typing during the wait does
  // not reach this run.
  const submit = async (event: FormEvent): Promise<void> => {
    event.preventDefault();
    if (!mayCreate(name, busy)) return;
    const isSpace = kind === "Space";
    // Must come before the wait, since it announces the name that is awaited; what it returns is
    // called once with the outcome.
    const land = landLater(name.trim());
    // The function is taken off core and called bare, so createSpace and createRoom have to work
    // without core as their this.
    const make = isSpace ? core.createSpace : core.createRoom;
    const roomId = await create(
      name.trim(),
      () => make(name.trim(), topic.trim()),
      (error) => logger.warn("a room or space could not be created", { kind, error }),
    );
    // After a failure there is no room, and undefined tells the landing so.
    land(roomId === undefined ? undefined : { roomId, isSpace });
  };
  return (
    <form noValidate onSubmit={(event) => void submit(event)}>
      <h2 className={styles.heading}>Create your own</h2>
      <p className={styles.lead}>A space holds channels for a group; a room is one conversation on Home.</p>
      <RadioList label="Kind" choices={KINDS} chosen={kind} onChoose={setKind} className={styles.kinds} />
      <label htmlFor={`${id}name`} className={styles.label}>
        Name
      </label>
      <NameField id={`${id}name`} value={name} onChange={setName} readOnly={false} core={core} inputRef={firstField} />
      <label htmlFor={`${id}topic`} className={styles.label}>
        Topic
      </label>
      <TextField id={`${id}topic`} kind="Text" autoComplete="off" value={topic} onChange={setTopic} />
      {problem !== undefined && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      <ProgressLine text={busy ? "Creating" : undefined} />
      <Button kind="Primary" size="Large" type="submit" disabled={!mayCreate(name, busy)} className={styles.create}>
        Create
      </Button>
    </form>
  );
}
