import { useNearView } from "../../../common/controls/pictures/use-picture.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { CardFrame } from "./card-frame.tsx";
import type { LinksHost } from "./links-host.ts";
import { PicturedCard } from "./pictured-card.tsx";
import { useRemoveEmbeds } from "./remove-embeds-question.ts";
import { useLinkPreview } from "./use-link-preview.ts";

interface LinkCardProps {
  readonly item: MessageItem;
  readonly host: LinksHost;
  readonly showsPicture: boolean;
}

/** The page that a message's first link leads to, where the homeserver knows something of it. */
export function LinkCard({ item, host, showsPicture }: LinkCardProps) {
  const { itemId, eventId, canEdit } = item;
  const [isNear, place] = useNearView();
  // The homeserver is asked about no message that it doesn't have.
  const { preview, askAgain } = useLinkPreview(host, item, isNear && eventId !== undefined);
  const remove = useRemoveEmbeds(host, itemId, askAgain);
  const onRemove = canEdit ? (isShiftHeld: boolean) => void remove(isShiftHeld) : undefined;
  return (
    <div ref={place}>
      {preview &&
        (showsPicture && preview.hasPicture ? (
          <PicturedCard key={preview.url} itemId={itemId} preview={preview} host={host} onRemove={onRemove} />
        ) : (
          <CardFrame preview={preview} isShown onOpen={host.open} onRemove={onRemove} />
        ))}
    </div>
  );
}
