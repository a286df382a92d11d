/*
 * Takes measurements out of a DXF drawing: what a dimension shows, or where two lines cross. Both
 * queries open the drawing anew, filter its entities by kind and layer, and calculate from their x
 * and y alone. A RangeError on the way, also from bytes that are no drawing, ends as undefined.
 */
import { atan2Degrees, cosDegrees, sinDegrees } from '../geometry/degrees.ts';
import type { Point2 } from '../geometry/kernel.ts';
import { isNamed, isOnLayer, openDxf, unlessWrong, type Entity } from './dxf-drawing.ts';

export interface DxfQuery {
  readonly layer: string | undefined;
  readonly name: string | undefined;
}

/** The length or the angle that a dimension of the drawing shows; the name is the dimension's text. */
export function measureDxf(bytes: Uint8Array, query: DxfQuery): number | undefined {
  return unlessWrong(() => {
    const { name } = query;
    const dimension = entitiesOf('DIMENSION', bytes, query).find(
      (one) => name === undefined || isNamed(one.get(1), name),
    );
    return dimension && valueOf(dimension);
  });
}

/** Where the two lines of a layer cross. */
export function crossingInDxf(bytes: Uint8Array, query: DxfQuery): Point2 | undefined {
  return unlessWrong(() => {
    const [first, second] = entitiesOf('LINE', bytes, query);
    if (!first || !second) return undefined;
    const [[ax, ay], [bx, by]] = [first.point(10), first.point(11)];
    const [[cx, cy], [dx, dy]] = [second.point(10), second.point(11)];
    const turn = (bx - ax) * (dy - cy) - (by - ay) * (dx - cx);
    if (turn === 0) return undefined;
    // The share runs along the first line and isn't limited to 0 to 1, so lines also cross beyond
    // their ends. With (0, 0) to (10, 0) and (4, 1) to (4, 3), turn is 20, the share 8 / 20 and
    // the crossing (4, 0).
    const share = ((cx - ax) * (dy - cy) - (cy - ay) * (dx - cx)) / turn;
    return [ax + (bx - ax) * share, ay + (by - ay) * share];
  });
}

function entitiesOf(kind: string, bytes: Uint8Array, { layer, name }: DxfQuery): Entity[] {
  const { entities } = openDxf(bytes, layer, name);
  return entities.filter((one) => one.kind === kind && isOnLayer(one, layer));
}

const KIND_BITS = 7; // further bits tell where the text stands

function valueOf(dimension: Entity): number | undefined {
  const [[x, y], [u, v]] = [dimension.point(13), dimension.point(14)];
  const [[anchorX, anchorY], [farX, farY]] = [dimension.point(10), dimension.point(15)];
  switch (dimension.integer(70) & KIND_BITS) {
    case 0: {
      const angle = dimension.num(50); // of the direction that counts
      // Only the distance along the angle counts: points 3 apart in x and 4 in y give 3 at 0
      // degrees and 4 at 90, where case 1 gives 5.
      return Math.abs((u - x) * cosDegrees(angle) + (v - y) * sinDegrees(angle));
    }
    case 1:
      return Math.hypot(u - x, v - y);
    case 2:
      return Math.abs(atan2Degrees(v - y, u - x) - atan2Degrees(anchorY - farY, anchorX - farX));
    case 3:
    case 4:
      return Math.hypot(anchorX - farX, anchorY - farY);
    default:
      return undefined;
  }
}
