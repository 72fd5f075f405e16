/*
 * Draws several messages' pictures as one group of tiles. mosaicShape gives a cell for each row,
 * and a Tile fills it with the picture and its message's own reactions, upload bar and menu.
 * Mosaic alone holds which tile is under the pointer; the tiles report to it, and it gives a
 * toolbar side to one of them at most. A card that is open for one of the pictures has precedence
 * over the pointer.
 */
import { type CSSProperties, useRef, useState } from "react";
import { SecondaryIconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { contextMenuOf } from "../../../common/controls/menus/context-menu.ts";
import { uploadShare } from "../../../common/controls/messages/message-item.ts";
import { covering } from "../../../common/core/pictures/picture-sizes.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { besideAnchor } from "../acting/click-anchor.ts";
import { offersAnything } from "../acting/message-offers.ts";
import { MessageToolbar } from "../acting/message-toolbar.tsx";
import { ReactionChips } from "../row/reaction-chips.tsx";
import type { RowHost } from "../row/row-host.ts";
import { UploadBar } from "../row/row-lines.tsx";
import { isGif } from "./gif-behaviour.ts";
import styles from "./mosaic.module.css";
import { type MosaicCell, type MosaicShape, mosaicShape } from "./mosaic-shape.ts";
import { RowPicture } from "./row-picture.tsx";

type MosaicHost = Pick<RowHost, "acting" | "parts" | "pictures">;

interface MosaicProps {
  /**
   * In the order of the cells. The first is the row that draws the mosaic, and its tile gets the
   * toolbar when the row is lit but none of the tiles is pointed at.
   */
  readonly rows: readonly MessageItem[];
  readonly host: MosaicHost;
  /** The row shows what can be done with its message. */
  readonly isLit: boolean;
}

/** Pictures that were sent one after another, as one. Each keeps its own reactions, toolbar and menu. */
export function Mosaic({ rows, host, isLit }: MosaicProps) {
  const shape = mosaicShape(rows.length);
  const [pointed, setPointed] = useState<ItemId>();
  const open = useStore(host.acting.card)?.itemId;
  // Both the open card and the pointed id may belong to a message that isn't among these rows,
  // such as one that has left the mosaic since.
  const isShown = (itemId: ItemId | undefined): boolean => rows.some((row) => row.itemId === itemId);
  // An open card keeps the toolbar at its picture even when the row is no longer lit. Otherwise an
  // unlit row has none, and a lit one has it at the pointed picture or at the first.
  const lit = isShown(open) ? open : isLit ? (isShown(pointed) ? pointed : rows[0]?.itemId) : undefined;
  return (
    <div
      role="group"
      aria-label="Pictures"
      className={styles.mosaic}
      style={{ width: shape.width, aspectRatio: `${shape.width} / ${shape.height}` }}
    >
      {shape.cells.map((cell, index) => {
        // There are as many cells as rows, so the check below is for the type of an indexed read.
        const item = rows[index];
        return (
          item && (
            <Tile
              key={item.itemId}
              {...{ item, cell, host }}
              place={placeIn(shape, cell)}
              isJoined={index > 0}
              toolbarSide={item.itemId === lit ? sideOf(shape, cell) : undefined}
              onPointed={(isPointed) => setPointed(isPointed ? item.itemId : undefined)}
            />
          )
        );
      })}
    </div>
  );
}

/** As shares of the mosaic, which a narrow column draws smaller. */
function placeIn(shape: MosaicShape, { left, top, width, height }: MosaicCell): CSSProperties {
  // Of three pictures, the second has its cell at 368 of 550 pixels with a width of 182, which
  // gives a left of 66.9% and a width of 33.1%.
  return {
    left: `${(100 * left) / shape.width}%`,
    top: `${(100 * top) / shape.height}%`,
    width: `${(100 * width) / shape.width}%`,
    height: `${(100 * height) / shape.height}%`,
  };
}

/** A toolbar may be wider than its picture, and stays within the mosaic. */
const sideOf = (shape: MosaicShape, { left, width }: MosaicCell): "Start" | "Middle" | "End" =>
  left + width >= shape.width - 1 ? "End" : left === 0 ? "Start" : "Middle";

interface TileProps {
  readonly item: MessageItem;
  readonly cell: MosaicCell;
  readonly place: CSSProperties;
  readonly host: MosaicHost;
  /** The picture's message has no row of its own. */
  readonly isJoined: boolean;
  /** Where the toolbar stands; none while it shows elsewhere or nowhere. */
  readonly toolbarSide: "Start" | "Middle" | "End" | undefined;
  /**
   * Leaving one tile is told before entering the next, so the new one's id is what stays. The
   * toolbar is a child of its tile, and a pointer that moves onto it is still within the tile.
   */
  readonly onPointed: (isPointed: boolean) => void;
}

/**
 * RowPicture gets the size of the whole picture that covers the cell, not that of the cell,
 * because "Crop" cuts the rest away; asking for the cell's size would make the picture blurred.
 */
function Tile({ item, cell, place, host, isJoined, toolbarSide, onPointed }: TileProps) {
  const { acting, parts, pictures } = host;
  const { itemId, media, reactions } = item;
  // Undefined means that there is no upload to show. The check below is against undefined and not
  // for truth, so that a share of 0 still draws its bar.
  const uploaded = uploadShare(item);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu of a message is also under its toolbar.
    <div
      className={styles.tile}
      style={place}
      data-toolbar={toolbarSide}
      onPointerEnter={() => onPointed(true)}
      onPointerLeave={() => onPointed(false)}
      onContextMenu={contextMenuOf((point) => acting.openCard("Menu", item, { kind: "Point", ...point }))}
    >
      <RowPicture
        itemId={itemId}
        size={covering(media ?? {}, cell)}
        pictures={pictures}
        label={media?.filename ?? ""}
        fill="Crop"
        gifPlay={media && isGif(media) ? parts.gifPlay : undefined}
        className={styles.picture}
      />
      {toolbarSide && offersAnything(acting.offersOf(item)) && (
        <MessageToolbar item={item} acting={acting} className={styles.toolbar} />
      )}
      {isJoined && <MenuButton item={item} acting={acting} />}
      <div className={styles.foot}>
        {uploaded !== undefined && <UploadBar percent={uploaded} />}
        {parts.reactionChips && reactions.length > 0 && (
          <ReactionChips reactions={reactions} onToggle={(reaction) => acting.toggle(item, reaction)} />
        )}
      </div>
    </div>
  );
}

/** The keyboard's way to a message that another one's row draws, and with it that one's toolbar. */
function MenuButton({ item, acting }: { readonly item: MessageItem } & Pick<RowHost, "acting">) {
  // Handed to openCard with the place beside the button, so that the card knows the element that
  // it was opened from.
  const button = useRef<HTMLButtonElement>(null);
  return (
    <SecondaryIconButton
      ref={button}
      label={`More: ${item.media?.filename ?? ""}`}
      icon="DotsThree"
      aria-haspopup="menu"
      onClick={({ currentTarget }) => acting.openCard("Menu", item, besideAnchor(currentTarget), button)}
      className={styles.menu}
    />
  );
}
