/**
 * Fits the parts of a room's header into its row. Each part has a width that it likes and one below which it can't go.
 * Where the row is too narrow the parts give way one after another, by `order`; when that is not enough, those that may
 * go are taken out, and the rest is fitted anew.
 */
interface GiveWaySlot {
  readonly natural: number;
  readonly floor: number;
  /** The lower number gives way first. */
  readonly order: number;
  readonly canDrop: boolean;
}

export type HeaderButtonKind = "Files" | "Button";

const BUTTON_WIDTH = 40;
const BUTTON_WIDTH_NARROW = 28;
const FIELD_WIDTH = 244;
const FIELD_WIDTH_MIN = 144;
/** Before the search field. */
const FIELD_MARGIN = 12;

const ORDER = { Topic: 1, Files: 1, Field: 2, Title: 3, Button: 4 } as const;

/** One pass over the slots that are not taken out. `missing` is what the row still lacks. */
function fitOnce(
  slots: readonly GiveWaySlot[],
  takenOut: ReadonlySet<number>,
  available: number,
): { readonly widths: readonly number[]; readonly missing: number } {
  const widths = slots.map(({ natural }, position) => (takenOut.has(position) ? 0 : natural));
  const giving = inGivingOrder(slots).filter(({ position }) => !takenOut.has(position));
  let missing = widths.reduce((sum, width) => sum + width, 0) - available;
  if (missing <= 0) {
    const first = giving[0];
    if (first && Number.isFinite(available)) widths[first.position] = first.slot.natural - missing;
    return { widths, missing: 0 };
  }
  for (const { slot, position } of giving) {
    const given = Math.min(missing, Math.max(0, slot.natural - slot.floor));
    widths[position] = slot.natural - given;
    missing -= given;
    if (missing === 0) break;
  }
  return { widths, missing };
}

const inGivingOrder = (slots: readonly GiveWaySlot[]) =>
  slots.map((slot, position) => ({ slot, position })).sort((a, b) => a.slot.order - b.slot.order);

/** The width of every slot; 0 for one that is taken out. */
function widthsOf(slots: readonly GiveWaySlot[], available: number): readonly number[] {
  const takenOut = new Set<number>();
  for (;;) {
    const { widths, missing } = fitOnce(slots, takenOut, available);
    const next = inGivingOrder(slots).find(
      ({ slot, position }) => slot.canDrop && !takenOut.has(position) && (widths[position] ?? 0) > 0,
    );
    if (missing === 0 || !next) return widths;
    takenOut.add(next.position);
  }
}

interface HeaderParts {
  /** The width of the title's own text. */
  readonly title: number;
  readonly buttons: readonly HeaderButtonKind[];
  readonly field: boolean;
}

interface HeaderWidths {
  readonly title: number;
  readonly topic: number;
  /** In the order of the bar; none for a button that is taken out. */
  readonly buttons: readonly (number | undefined)[];
  readonly field: number | undefined;
}

const buttonSlot = (kind: HeaderButtonKind): GiveWaySlot => ({
  natural: BUTTON_WIDTH,
  floor: BUTTON_WIDTH_NARROW,
  order: ORDER[kind],
  canDrop: kind === "Files",
});

export function headerWidths(row: number, { title, buttons, field }: HeaderParts): HeaderWidths {
  const slots: readonly GiveWaySlot[] = [
    { natural: title, floor: 0, order: ORDER.Title, canDrop: false },
    { natural: 0, floor: 0, order: ORDER.Topic, canDrop: false },
    ...buttons.map(buttonSlot),
    ...(field
      ? [
          {
            natural: FIELD_WIDTH + FIELD_MARGIN,
            floor: FIELD_WIDTH_MIN + FIELD_MARGIN,
            order: ORDER.Field,
            canDrop: true,
          },
        ]
      : []),
  ];
  const [titleWidth = 0, topic = 0, ...others] = widthsOf(slots, row);
  const fieldSlot = field ? (others.at(-1) ?? 0) : 0;
  return {
    title: titleWidth,
    topic,
    buttons: buttons.map((_, place) => others[place] || undefined),
    field: fieldSlot > 0 ? fieldSlot - FIELD_MARGIN : undefined,
  };
}
