import { type FormEvent, useEffect, useRef, useState } from "react";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/profiles/card/message-field");

/** What stands in the fields, by their writers and the people: a card closes with any press beside it. */
const unsent = new Map<string, string>();

interface MessageFieldProps {
  readonly host: Pick<ProfileHost, "core" | "opening" | "readerId">;
  readonly userId: UserId;
  readonly name: string;
  /** Runs once the message is out. */
  readonly onSent: () => void;
}

/**
 * Sends a person a message and leads to the conversation with them, whose box takes what is written behind it. A message that
 * fails stays for another try.
 */
export function MessageField({ host, userId, name, onSent }: MessageFieldProps) {
  const { core, opening, readerId } = host;
  const key = `${readerId} ${userId}`;
  const toast = useToast();
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState(unsent.get(key) ?? "");
  const [isSending, setSending] = useState(false);
  useEffect(() => field.current?.focus({ preventScroll: true }), []);

  const change = (typed: string): void => {
    unsent.set(key, typed);
    setText(typed);
  };
  const submit = async (event: FormEvent): Promise<void> => {
    event.preventDefault();
    if (text.trim() === "") return;
    if (isSending) return change(`${text} `);
    setSending(true);
    change("");
    try {
      const roomId = await core.sendToPerson(userId, text);
      // Who has closed the card meanwhile is with something else, another person's card perhaps.
      if (!field.current) return;
      const words = new ValueStore(unsent.get(key) ?? "");
      unsent.delete(key);
      onSent();
      await opening.openMade(Promise.resolve(roomId), { address: `@${name}`, words });
    } catch (error) {
      logger.warn("a message to a person could not be sent", { userId, error });
      toast({ kind: "Failure", text: "The message could not be sent." });
      change([text, unsent.get(key)].filter(Boolean).join(" "));
      setSending(false);
    }
  };
  const words = `Message @${name}`;
  return (
    <form onSubmit={submit}>
      <TextField
        ref={field}
        kind="Text"
        value={text}
        onChange={change}
        label={words}
        placeholder={words}
        autoComplete="off"
      />
    </form>
  );
}
