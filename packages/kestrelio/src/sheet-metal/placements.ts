import type { SpacePiece } from '@zorlen/nurbs-kernel';
import { Axis } from '../values/axis.ts';
import { Location } from '../values/location.ts';
import type { Vector } from '../values/vector.ts';
import type { Region } from './regions.ts';

/** How a bend is laid flat, or made of a flat strip. Angles around it are radians from `mid`. */
export interface Winding {
  readonly kind: 'roll' | 'unroll';
  readonly origin: Vector;
  readonly axis: Vector;
  /** Where the flat sheet and the round one touch, from the axis. */
  readonly mid: Vector;
  /** The radius of the layer that keeps its length. */
  readonly radius: number;
}

/** Where the region of a bend ends. */
export interface BendEnd {
  readonly winding: number;
  readonly angle: number;
}

/** Where a region goes. One that belongs to a bend is rolled or unrolled first. */
export interface Placed {
  readonly winding: number | null;
  readonly location: Location;
}

/**
 * Places all regions that hang together with the one that stays, each as its neighbours ask for: the others are
 * undefined. Null where a region would have to be in two places at once, as in a closed tube.
 */
export function placeRegions(
  regions: readonly Region[],
  fixed: number,
  windings: readonly Winding[],
  windingOf: (region: number) => number | null,
  cuts: readonly BendEnd[],
): (Placed | undefined)[] | null {
  const placed: (Placed | undefined)[] = regions.map(() => undefined);
  placed[fixed] = { winding: windingOf(fixed), location: new Location([0, 0, 0]) };
  const endOf = (winding: number | null, along: readonly number[]) =>
    along.map((cut) => cuts[cut]!).find((end) => end.winding === winding);

  /** Where something goes that lies beside a region. */
  const locationBeside = ({ winding, location }: Placed, along: readonly number[]) => {
    if (winding === null) return location;
    const end = endOf(winding, along);
    return end && location.mul(effectAt(windings[winding]!, end.angle));
  };
  const queue = new Set([fixed]);
  for (const region of queue) {
    for (const { region: next, cuts: along } of regions[region]!.ways) {
      const location = locationBeside(placed[region]!, along);
      if (!location) continue;
      const known = placed[next];
      if (known) {
        const other = locationBeside(known, along);
        if (other && !areClose(location, other)) return null;
        continue;
      }
      const winding = windingOf(next);
      const end = endOf(winding, along);
      if (winding !== null && !end) continue;
      placed[next] = {
        winding,
        location: end ? location.mul(effectAt(windings[winding!]!, end.angle).inverse()) : location,
      };
      queue.add(next);
    }
  }
  return placed;
}

/** What rolling or unrolling does to whatever touches the bend at an angle: it turns and shifts it. */
function effectAt({ kind, origin, axis, mid, radius }: Winding, angle: number): Location {
  const turn = Location.about(new Axis(origin, axis), (angle * 180) / Math.PI);
  const rolled = turn.mul(new Location(axis.cross(mid).mul(-angle * radius)));
  return kind === 'roll' ? rolled : rolled.inverse();
}

/** Whether a region stays where it was. */
export const _isInPlace = (region: Placed | undefined): boolean =>
  !region || (region.winding === null && areClose(region.location, new Location([0, 0, 0])));

const areClose = (one: Location, other: Location) =>
  one._m.every((entry, at) => Math.abs(entry - other._m[at]!) <= 1e-5);

/** What the kernel is told of a region. One that hangs together with nothing stays. */
export function _pieceOf(region: Placed | undefined, windings: readonly Winding[]): SpacePiece {
  const matrix = (region?.location ?? new Location([0, 0, 0]))._m;
  const winding = windings[region?.winding ?? -1];
  if (!winding) return { kind: 'rigid', matrix };
  const [origin, axis, mid] = [winding.origin, winding.axis, winding.mid].map((one) =>
    one.toArray(),
  );
  return {
    kind: winding.kind,
    origin: origin!,
    axis: axis!,
    mid: mid!,
    radius: winding.radius,
    matrix,
  };
}
