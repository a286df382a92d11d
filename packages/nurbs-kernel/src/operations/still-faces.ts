import type { BodyData, FaceData } from '../bodies/data.ts';
import type { Curve } from '../curves/data.ts';
import { add, cross, norm, subtract, type Vector } from '../vectors.ts';
import type { SpaceMap, SpacePiece } from './piece-maps.ts';

interface AxisLine {
  readonly origin: Vector;
  readonly direction: Vector;
}

/**
 * Faces that a twist turns into themselves, such as the wall of a bore along its axis. They can stay as they are, seam and
 * all, where only flat faces and each other border on them: along whole circles, whose ends nothing else begins at.
 */
export function stillFaces(
  { faces, edges }: BodyData,
  pieces: readonly SpacePiece[],
  mapOfFace: readonly SpaceMap[],
): ReadonlySet<number> {
  const twist = pieces.find((piece) => piece.kind === 'twist');
  if (!twist) return new Set();
  const axis = { origin: twist.origin, direction: twist.axis };
  const turns = new Map([...new Set(mapOfFace)].map((map) => [map, turnsAround(map, axis)]));
  const isWhole = ({ loops }: FaceData) => {
    const uses = loops.flat();
    return uses.every(
      ({ edge }, at) =>
        !edges[edge]!.curve || // a tip, which lies on the axis
        isCircleAround(edges[edge]!.curve, axis) ||
        uses.some((other, place) => place !== at && other.edge === edge), // a seam
    );
  };
  const still = new Set(
    faces.keys().filter((face) => {
      const { surface } = faces[face]!;
      return turns.get(mapOfFace[face]!) && isRoundAround(surface, axis) && isWhole(faces[face]!);
    }),
  );
  for (let before = -1; before !== still.size;) {
    before = still.size;
    const own = new Set([...still].flatMap((face) => edgesOf(faces[face]!)));
    const blocked = new Set<number>(); // vertices that move along with other edges
    const torn = new Set<number>(); // edges that lie on other faces by u and v
    for (const [face, data] of faces.entries()) {
      if (still.has(face)) continue;
      for (const edge of edgesOf(data)) {
        const { start, end } = edges[edge]!;
        if (!own.has(edge)) blocked.add(start).add(end);
        else if (data.surface.kind !== 'plane') torn.add(edge);
      }
    }
    for (const face of still) {
      const isFree = edgesOf(faces[face]!).every(
        (edge) =>
          !torn.has(edge) && !blocked.has(edges[edge]!.start) && !blocked.has(edges[edge]!.end),
      );
      if (!isFree) still.delete(face);
    }
  }
  return still;
}

const edgesOf = ({ loops }: FaceData) => loops.flat().map(({ edge }) => edge);

const CLOSE = 1e-7;

const isOn = ({ origin, direction }: AxisLine, point: Vector) =>
  norm(cross(subtract(point, origin), direction)) <= CLOSE;

const isAlong = (axis: AxisLine, direction: Vector) =>
  norm(cross(axis.direction, direction)) <= CLOSE;

function isRoundAround(surface: FaceData['surface'], axis: AxisLine): boolean {
  switch (surface.kind) {
    case 'cylinder':
    case 'cone':
    case 'torus':
    case 'sphere':
      return isOn(axis, surface.frame.origin) && isAlong(axis, surface.frame.z);
    case 'revolution':
      return isOn(axis, surface.origin) && isAlong(axis, surface.axis);
    default:
      return false;
  }
}

const isCircleAround = (curve: Curve | null, axis: AxisLine): boolean =>
  curve?.kind === 'circle' &&
  curve.to - curve.from >= 2 * Math.PI - 1e-9 &&
  isOn(axis, curve.centre) &&
  isAlong(axis, cross(curve.x, curve.y));

/** Whether a map leaves the axis in its place. */
function turnsAround(map: SpaceMap, { origin, direction }: AxisLine): boolean {
  return [origin, add(origin, direction)].every(
    (point) => norm(subtract(map.pointAt(point), point)) <= CLOSE,
  );
}
