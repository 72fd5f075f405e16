import type { ReactNode } from "react";
import type { Core } from "../../common/core/core.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { System } from "../../common/core/system.ts";

interface NoticeBarProps {
  readonly core: Core;
  readonly encryption: PageStores;
  readonly system: System;
  /** Stands before the bar's own notices. */
  readonly lead: ReactNode;
}

/** Stands in for the notices above the content. */
export function NoticeBar({ lead }: NoticeBarProps) {
  return lead;
}
