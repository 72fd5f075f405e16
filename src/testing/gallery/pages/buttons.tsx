/*
 * Shows the page's buttons in their kinds, sizes and states, grouped in stands. Several of them
 * share one handler that raises a counter, and the output beside the text field shows the count,
 * so a press can be checked by its effect.
 */
import { useRef, useState } from "react";
import { Button, type ButtonKind, DialogButtonColumns } from "../../../common/controls/buttons/button.tsx";
import { IconButton, SecondaryIconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { LoadMoreButton, RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { Stand } from "../stand.tsx";

/**
 * Drawn in this order by three stands, which makes 15 buttons. The type accepts an incomplete
 * list, so a new kind has to be added here by hand to appear.
 */
const KINDS: readonly ButtonKind[] = ["Primary", "Danger", "Success", "Secondary", "Row"];

export function Page() {
  const field = useRef<HTMLInputElement>(null);
  // Starts at 0 and counts for the whole page, not for one button: a press on "Primary" and one on
  // "Plain row" make 2.
  const [presses, setPresses] = useState(0);
  // Counts from the latest value, so presses that come before the next drawing each add one.
  const press = (): void => setPresses((count) => count + 1);
  // The large and the disabled text buttons have no handler. The disabled row does have one, so
  // the counter would show it if a press got through.
  return (
    <>
      <Stand title="Text buttons">
        {KINDS.map((kind) => (
          <Button key={kind} kind={kind} type="button" onClick={press}>
            {kind}
          </Button>
        ))}
      </Stand>
      <Stand title="Large">
        {KINDS.map((kind) => (
          <Button key={kind} kind={kind} size="Large" type="button">
            {kind}
          </Button>
        ))}
      </Stand>
      <Stand title="Disabled">
        {KINDS.map((kind) => (
          <Button key={kind} kind={kind} type="button" disabled>
            {kind}
          </Button>
        ))}
      </Stand>
      <Stand title="Glyph buttons">
        <IconButton label="Settings" icon="Gear" onClick={press} />
        <IconButton label="Menu" icon="DotsThree" expanded={false} />
        <IconButton label="Pointer only" icon="Bell" pointerOnly />
        <IconButton label="Disabled" icon="Trash" disabled />
        <SecondaryIconButton label="Close (Escape)" icon="XRegular" />
        <SecondaryIconButton label="Mark all as read" icon="Checks" />
      </Stand>
      <Stand title="Beside a field that keeps the focus">
        <input ref={field} aria-label="Field" defaultValue="words" />
        <IconButton label="Mention" icon="At" keepsFocusAway onClick={press} />
        <output aria-label="Presses">{presses}</output>
      </Stand>
      <Stand title="Rows" stacked width={280}>
        <RowButton selected={false} onClick={press}>
          Plain row
        </RowButton>
        <RowButton selected>Selected row</RowButton>
        <RowButton selected={false} checked label="Ticked row">
          Ticked row
        </RowButton>
        <RowButton selected={false} disabled onClick={press}>
          Disabled row
        </RowButton>
        <LoadMoreButton onClick={press} />
      </Stand>
      <Stand title="A dialogue's foot" stacked width={432}>
        <DialogButtonColumns
          first={{ label: "Cancel", kind: "Secondary", type: "button" }}
          second={{ label: "Leave group", kind: "Danger", type: "button" }}
        />
      </Stand>
    </>
  );
}
