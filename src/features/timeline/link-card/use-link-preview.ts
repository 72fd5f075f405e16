import { useCallback, useEffect, useRef, useState } from "react";
import { useNewest } from "../../../common/controls/use-newest.ts";
import { useReturned } from "../../../common/controls/use-returns.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { LinkPreview } from "../../../shared/core-port/reading.ts";
import { Logger } from "../../../shared/log.ts";
import type { LinksHost } from "./links-host.ts";

const logger = new Logger("features/timeline/link-card/use-link-preview");

interface PreviewReading {
  /** None until it is known, and for a page that has none. */
  readonly preview: LinkPreview | undefined;
  readonly askAgain: () => void;
}

/** Reads what a message's link leads to, once it is wanted and whenever the message is another one. */
export function useLinkPreview(
  { core, timelineKey }: Pick<LinksHost, "core" | "timelineKey">,
  { itemId, link, contentRevision }: Pick<MessageItem, "itemId" | "link" | "contentRevision">,
  isWanted: boolean,
): PreviewReading {
  const [read, setRead] = useState<{ readonly link: string; readonly preview: LinkPreview | undefined }>();
  const asks = useNewest();
  const hasFailed = useRef(false);

  const ask = useCallback(async () => {
    const isNewest = asks.next();
    hasFailed.current = false;
    if (link === undefined || !isWanted) return;
    try {
      const preview = await core.linkPreview(timelineKey, itemId);
      if (isNewest()) setRead({ link, preview });
    } catch (error) {
      if (isNewest()) hasFailed.current = true;
      logger.warn("a link preview could not be had", { ...timelineKey, itemId, error });
    }
  }, [core, timelineKey, itemId, link, isWanted, asks]);

  // biome-ignore lint/correctness/useExhaustiveDependencies(contentRevision): an edited message may have another preview.
  useEffect(() => {
    void ask();
    return asks.end;
  }, [ask, contentRevision, asks]);

  useReturned(core.account, () => {
    if (hasFailed.current) void ask();
  });

  return { preview: read?.link === link ? read?.preview : undefined, askAgain: () => void ask() };
}
