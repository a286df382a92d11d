import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/** The lower and the upper end along each axis. */
export type Box = readonly (readonly [number, number])[];

/**
 * The box that OpenCascade compares before it looks for contacts: a turned ring can reach out of it by a little, but
 * boolean operations and distances overlook that too. Gives no axes for shapes without an extent.
 */
export function boxAround(library: ReplicadLibrary, shapes: readonly AnyShape['wrapped'][]): Box {
  const { Bnd_Box, BRepBndLib } = library.getOC();
  using box = new Bnd_Box();
  for (const shape of shapes) BRepBndLib.Add(shape, box, false);
  if (box.IsVoid()) return [];
  return [
    [box.GetXMin(), box.GetXMax()],
    [box.GetYMin(), box.GetYMax()],
    [box.GetZMin(), box.GetZMax()],
  ];
}

export function areApart(one: Box, other: Box, gap: number): boolean {
  return one.some(([low, high], axis) => {
    const [otherLow, otherHigh] = other[axis] ?? [-Infinity, Infinity];
    return low - otherHigh > gap || otherLow - high > gap;
  });
}
