/*
 * Shows tooltips, floating cards and the tracking of a resting pointer. A click on an opening
 * button measures that button and stores the result as an anchor; while an anchor is set, its card
 * is drawn, and the card's `onClose` clears it again.
 */
import { useState } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { FloatingCard } from "../../../common/controls/cards/floating-card.tsx";
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { usePointed } from "../../../common/controls/cards/use-pointed.ts";
import { Stand } from "../stand.tsx";
import styles from "./cards.module.css";

export function Page() {
  // Undefined means that the card is closed. Otherwise it holds the button's rectangle as it was
  // at the click, which doesn't follow later scrolling or resizing.
  const [anchor, setAnchor] = useState<CardAnchor>();
  // Kept apart from `anchor`, so both cards can be open at once. This card is drawn as a child of
  // the pointed area, while the other one comes after the stands. In React's tree its events
  // therefore rise to the area, which makes it the case to try when the pointer handling changes.
  const [inner, setInner] = useState<CardAnchor>();
  // Each press of the volume button turns this round: the first shuts its tooltip, the second
  // allows it again.
  const [shut, setShut] = useState(false);
  // `pointed` is taken out because the rest is spread onto the div as its props. The div gets the
  // value as `data-pointed` instead, where styles and tests can read it.
  const { pointed, ...pointing } = usePointed();
  return (
    <>
      <div className={styles.corner}>
        <Tooltip text="No room above this one" placement="Above">
          <IconButton label="In the corner" icon="Bell" />
        </Tooltip>
      </div>
      <Stand title="Tooltips">
        <Tooltip text="Reply" placement="Above">
          <IconButton label="Reply" icon="ArrowBendUpLeft" />
        </Tooltip>
        <Tooltip text="Direct Messages" placement="Right">
          <IconButton label="Home" icon="ChatCircle" />
        </Tooltip>
        <Tooltip text="Ada, Grace and 14 others reacted with :tada:" lead="🎉" placement="Above">
          <IconButton label="Reactions" icon="Smiley" />
        </Tooltip>
        <Tooltip text={"What is talked about in this room. ".repeat(200)} placement="Above">
          <IconButton label="Topic" icon="Smiley" />
        </Tooltip>
        <Tooltip text="Volume" placement="Above" shut={shut}>
          <IconButton label="Volume" icon="SpeakerHigh" onClick={() => setShut(!shut)} />
        </Tooltip>
      </Stand>
      <Stand title="A card with a field in it">
        <button
          type="button"
          onClick={({ currentTarget }) =>
            setAnchor({ kind: "UnderLeftEdge", target: currentTarget.getBoundingClientRect() })
          }
        >
          Open card
        </button>
        <button type="button">Something else</button>
      </Stand>
      <Stand title="Pointed">
        <div {...pointing} data-pointed={pointed} className={styles.pointed}>
          {pointed ? "The pointer rests here" : "Point here"}
          <button
            type="button"
            onClick={({ currentTarget }) =>
              setInner({ kind: "UnderLeftEdge", target: currentTarget.getBoundingClientRect() })
            }
          >
            Open a card from here
          </button>
          {inner && (
            <FloatingCard anchor={inner} role="dialog" label="Card from there" onClose={() => setInner(undefined)}>
              <div className={styles.content}>Not a part of what was pointed at</div>
            </FloatingCard>
          )}
        </div>
      </Stand>
      {anchor && (
        <FloatingCard anchor={anchor} role="dialog" label="Card" onClose={() => setAnchor(undefined)}>
          <div className={styles.content}>
            {/* biome-ignore lint/a11y/noAutofocus: what the card does with it is shown here. */}
            <input aria-label="In the card" autoFocus />
            <button type="button" onClick={() => setAnchor(undefined)}>
              Done
            </button>
          </div>
        </FloatingCard>
      )}
    </>
  );
}
