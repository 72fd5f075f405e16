/*
 * Draws a cut message with a button that fetches a longer text through the host. What was fetched
 * lives in this component's state and replaces the item's `rich` while its revision matches. The
 * button goes once the text in use is no longer cut.
 */
import { useMemo, useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { isFaded } from "../../../common/controls/messages/message-item.ts";
import { MessageText } from "../../../common/controls/messages/message-text.tsx";
import type { SpoilerReveals } from "../../../common/controls/messages/spoiler-reveals.ts";
import type { MessageItem, LongText as TextPart } from "../../../shared/core-port/messages.ts";
import type { RowHost } from "./row-host.ts";
import styles from "./row-lines.module.css";

interface LongTextProps {
  readonly item: MessageItem;
  readonly host: Pick<RowHost, "actions" | "readOn">;
  readonly reveals: SpoilerReveals;
}

/** The text of a message that is too long to be drawn at once: its beginning, and more of it with every press. */
export function LongText({ item, host, reveals }: LongTextProps) {
  const { itemId, contentRevision } = item;
  const [more, setMore] = useState<TextPart & { readonly portions: number; readonly revision: number }>();
  // An edited message begins anew.
  const read = more?.revision === contentRevision ? more : undefined;
  const shown = useMemo(() => (read ? { ...item, rich: read.rich } : item), [item, read]);
  const isCut = read ? read.isCut : item.isCut;

  // The revision is the one drawn at the press: if the message is edited while the core answers,
  // the late text bears the old revision and is ignored.
  const readMore = async (): Promise<void> => {
    // The item itself counts as portion 1, so the first press asks for 2 and the next for 3.
    const portions = (read?.portions ?? 1) + 1;
    const text = await host.actions.longText(itemId, portions);
    // Without an answer the text and the button stay as they are.
    if (!text) return;
    host.readOn();
    setMore({ ...text, portions, revision: contentRevision });
  };

  return (
    <>
      <MessageText item={shown} reveals={reveals} faded={isFaded(item)} onOpenLink={host.actions.openLink} />
      {isCut && (
        <Button kind="Secondary" type="button" className={styles.more} onClick={() => void readMore()}>
          Show More
        </Button>
      )}
    </>
  );
}
