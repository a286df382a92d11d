/** A box in the parameters of a face: the lower and the upper end along each. */
export type FlatBox = readonly [readonly [number, number], readonly [number, number]];

const GRID_SIZE = 1024;
const MIN_EXTENT = 1e-5;

/**
 * Puts the holes of a face in the order in which OpenCascade has them after building the face anew: that of a Z-shaped
 * curve through a grid over all their boxes. `gone` are the boxes of holes that it still counted, but that aren't there
 * any more. Gives nothing where two holes are in one cell, since their order then depends on more than their places.
 */
export function sortHoles<Hole extends { readonly box: FlatBox }>(
  holes: readonly Hole[],
  gone: readonly FlatBox[],
): readonly Hole[] | undefined {
  const boxes = [...holes.map(({ box }) => box), ...gone];
  const axes = ([0, 1] as const).map((axis) => {
    const low = Math.min(...boxes.map((box) => box[axis][0]));
    const high = Math.max(...boxes.map((box) => box[axis][1]));
    return { axis, low, scale: GRID_SIZE / Math.max(high - low, MIN_EXTENT) };
  });
  // Computed in the same steps as there, since holes in rows lie just on the borders of cells.
  const cellOf = ({ box }: Hole) =>
    axes.reduce((code, { axis, low, scale }) => {
      const [start, end] = box[axis];
      const place = Math.floor(((start + end) * 0.5 - low) * scale);
      return code | (spreadBits(Math.max(0, Math.min(place, GRID_SIZE - 1))) << axis);
    }, 0);

  const byCell = new Map(holes.map((hole) => [cellOf(hole), hole]));
  if (byCell.size < holes.length) return undefined;
  return [...byCell].toSorted(([one], [other]) => one - other).map(([, hole]) => hole);
}

/** Puts two zeros between the bits of a number below 1024. */
function spreadBits(value: number): number {
  let bits = value;
  bits = (bits | (bits << 16)) & 0x030000ff;
  bits = (bits | (bits << 8)) & 0x0300f00f;
  bits = (bits | (bits << 4)) & 0x030c30c3;
  return (bits | (bits << 2)) & 0x09249249;
}
