import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { FileCard } from "./file-card.tsx";

interface MessageMediaProps {
  readonly item: MessageItem;
  /** The rows that are drawn with this one, itself first. */
  readonly mosaic: readonly MessageItem[] | undefined;
  readonly onSaveFile: (itemId: ItemId, name: string) => void;
}

/** What a message carries beside its text. */
export function MessageMedia({ item, mosaic = [item], onSaveFile }: MessageMediaProps) {
  return mosaic.map(
    ({ itemId, media }) =>
      media && <FileCard key={itemId} media={media} onDownload={() => onSaveFile(itemId, media.filename)} />,
  );
}
