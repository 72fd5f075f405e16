import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { SECTION_SUBSECTIONS, type SettingsSection } from "../navigation/sections.ts";
import { anchorTops, focusFirst, headingTops } from "./anchors.ts";
import { currentAt, landingPlace, PASSED_TOLERANCE, placedHeadings, roomFor } from "./places.ts";

/** The marks of what the pane is to scroll to. Another landing counts as new also with the same marks. */
export interface Landing {
  readonly anchors: readonly string[];
}

/** Where a landing belongs, and how far the pane went for it: no further than its content reached then. */
interface Landed {
  readonly place: number;
  readonly kept: number;
}

export interface SubsectionScroll {
  readonly scroller: RefObject<HTMLDivElement | null>;
  /** The empty space under the section, which lets its last heading come to the top. */
  readonly roomBox: RefObject<HTMLDivElement | null>;
  readonly room: number;
  /** The subsection that the reader is in; none in a section without any. */
  readonly current: string | undefined;
  readonly choose: (id: string) => void;
  readonly onScroll: () => void;
}

/**
 * Scrolls the settings' pane: to its top with every new section, to what a search found there, to a subsection that the
 * reader chooses. A chosen heading goes further by the `lift`.
 */
export function useSubsectionScroll(
  section: SettingsSection,
  landing: Landing | undefined,
  lift: number,
): SubsectionScroll {
  const subsections = SECTION_SUBSECTIONS[section];
  const scroller = useRef<HTMLDivElement>(null);
  const roomBox = useRef<HTMLDivElement>(null);
  const landed = useRef<Landed>(undefined);
  const [room, setRoom] = useState(0);
  const [followed, setFollowed] = useState({ section, current: subsections[0]?.id });
  const current = followed.section === section ? followed.current : subsections[0]?.id;

  const setCurrent = (id: string | undefined): void => {
    if (followed.section !== section || id !== current) setFollowed({ section, current: id });
  };
  const placed = (pane: Element) => placedHeadings(subsections, headingTops(pane));
  const land = (pane: Element, { anchors }: Landing): void => {
    const place = landingPlace(subsections, anchorTops(pane), anchors) ?? 0;
    pane.scrollTop = place;
    landed.current = { place, kept: pane.scrollTop };
  };
  /** Whether the reader has not scrolled since. Content that grew shorter may have drawn the pane up. */
  const isOnLanding = (pane: Element): boolean => {
    if (!landed.current) return false;
    const way = pane.scrollTop - landed.current.kept;
    const isAtEnd = pane.scrollTop + pane.clientHeight >= pane.scrollHeight - 1;
    return Math.abs(way) <= PASSED_TOLERANCE || (way < 0 && isAtEnd);
  };
  const follow = (pane: HTMLElement): void => {
    // The engine holds what is in view while the content above it grows. A landing sees to that itself.
    pane.style.overflowAnchor = isOnLanding(pane) ? "none" : "";
    if (subsections.length > 0) setCurrent(currentAt(placed(pane), pane.scrollTop));
  };

  const show = useEffectEvent(() => {
    const pane = scroller.current;
    if (!pane) return;
    landed.current = undefined;
    pane.scrollTop = 0;
    if (landing) {
      land(pane, landing);
      void focusFirst(pane, landing.anchors);
    }
    follow(pane);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies(section): each section is shown from its top.
  // biome-ignore lint/correctness/useExhaustiveDependencies(landing): a search can lead to another place of the same section.
  useLayoutEffect(() => show(), [section, landing]);

  const measure = useEffectEvent((pane: HTMLElement, box: Element) => {
    const lastHeading = placed(pane).at(-1);
    if (!lastHeading) {
      setRoom(0);
      return;
    }
    // What came late has moved the rows.
    if (landing && isOnLanding(pane)) land(pane, landing);
    const needed = Math.max(lastHeading.place + lift, landed.current?.place ?? 0);
    const contentHeight = box.getBoundingClientRect().top - pane.getBoundingClientRect().top + pane.scrollTop;
    setRoom(roomFor({ needed, paneHeight: pane.clientHeight, contentHeight }));
    follow(pane);
  });
  const hasSubsections = subsections.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies(section): it has headings of its own to measure.
  // biome-ignore lint/correctness/useExhaustiveDependencies(landing): another place may need another room under the section.
  // biome-ignore lint/correctness/useExhaustiveDependencies(lift): the same.
  useEffect(() => {
    const [pane, box] = [scroller.current, roomBox.current];
    if (!hasSubsections || !pane || !box?.parentElement) return;
    const observer = new ResizeObserver(() => measure(pane, box));
    observer.observe(pane);
    observer.observe(box.parentElement);
    return () => observer.disconnect();
  }, [hasSubsections, section, landing, lift]);

  return {
    scroller,
    roomBox,
    room: hasSubsections ? room : 0,
    current,
    choose: (id) => {
      const pane = scroller.current;
      const heading = pane && placed(pane).find((one) => one.id === id);
      if (!heading) return;
      landed.current = undefined;
      pane.scrollTop = heading.place + lift;
      setCurrent(id);
      void focusFirst(pane, [id]);
    },
    onScroll: () => {
      if (scroller.current) follow(scroller.current);
    },
  };
}
