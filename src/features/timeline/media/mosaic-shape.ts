/** A picture's place in a mosaic, in pixels from its corner. */
export interface MosaicCell {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface MosaicShape {
  readonly width: number;
  readonly height: number;
  readonly cells: readonly MosaicCell[];
}

const MOSAIC_WIDTH = 550;
const GAP = 4;
const ROW_OF_THREE = 180;

const cell = (left: number, top: number, width: number, height: number): MosaicCell => ({ left, top, width, height });

const FEW: Readonly<Record<number, readonly MosaicCell[]>> = {
  2: [cell(0, 0, 273, 273), cell(277, 0, 273, 273)],
  3: [cell(0, 0, 364, 350), cell(368, 0, 182, 173), cell(368, 177, 182, 173)],
  4: [cell(0, 0, 273, 173), cell(277, 0, 273, 173), cell(0, 177, 273, 173), cell(277, 177, 273, 173)],
};

/** Rows of three; the last one shares its width among those that are left. */
function rowsOfThree(count: number): readonly MosaicCell[] {
  return Array.from({ length: count }, (_, index) => {
    const row = Math.floor(index / 3);
    const inRow = Math.min(3, count - 3 * row);
    const width = (MOSAIC_WIDTH - GAP * (inRow - 1)) / inRow;
    return cell((index % 3) * (width + GAP), row * (ROW_OF_THREE + GAP), width, ROW_OF_THREE);
  });
}

/** Where each of so many pictures stands. */
export function mosaicShape(count: number): MosaicShape {
  const cells = FEW[count] ?? rowsOfThree(count);
  const height = Math.max(0, ...cells.map(({ top, height }) => top + height));
  return { width: MOSAIC_WIDTH, height, cells };
}
