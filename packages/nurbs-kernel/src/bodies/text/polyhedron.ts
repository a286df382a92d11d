import { cross, norm, subtract, unit, type Vector } from '../../vectors.ts';

/**
 * The text of a solid with flat faces: the points, and for each face the numbers of its corners, counterclockwise as
 * seen from outside. Making it call by call would take a hundred times as long.
 */
export function writePolyhedron(
  points: readonly Vector[],
  faces: readonly (readonly number[])[],
): string {
  const edges = new Map<string, { readonly start: number; readonly end: number; index: number }>();
  const loops = faces.map((corners) =>
    corners.map((start, at) => {
      const end = corners[(at + 1) % corners.length]!;
      const key = start < end ? `${start} ${end}` : `${end} ${start}`;
      const edge = edges.getOrInsertComputed(key, () => ({ start, end, index: edges.size }));
      return { edge: edge.index, forward: edge.start === start };
    }),
  );
  const lines = [...edges.values()].map(({ start, end }) => {
    const along = subtract(points[end]!, points[start]!);
    return { start, end, direction: unit(along), length: norm(along) };
  });

  // The first shape has the highest number: vertices, edges, a wire and a face each, the shell, the solid.
  const count = points.length + lines.length + 2 * faces.length + 2;
  const vertexNumber = (index: number) => count - index;
  const edgeNumber = (index: number) => count - points.length - index;
  const wireNumber = (index: number) => count - points.length - lines.length - 2 * index;
  const shapes = [
    ...points.map((point) => `Ve\n${TOLERANCE}\n${text(point)}\n0 0\n\n0101101\n*`),
    ...lines.map(
      ({ start, end, length }, index) =>
        `Ed\n ${TOLERANCE} 1 1 0\n1 ${index + 1} 0 0 ${length}\n0\n\n0101000\n` +
        `+${vertexNumber(start)} 0 -${vertexNumber(end)} 0 *`,
    ),
    ...loops.flatMap((loop, index) => [
      `Wi\n\n0101100\n${loop.map(({ edge, forward }) => `${forward ? '+' : '-'}${edgeNumber(edge)} 0`).join(' ')} *`,
      `Fa\n0 ${TOLERANCE} ${index + 1} 0\n\n0101000\n+${wireNumber(index)} 0 *`,
    ]),
    `Sh\n\n0101100\n${faces.map((_, index) => `+${wireNumber(index) - 1} 0`).join(' ')} *`,
    'So\n\n1100000\n+2 0 *',
  ];
  return [
    '\nCASCADE Topology V3, (c) Open Cascade',
    'Locations 0',
    'Curve2ds 0',
    `Curves ${lines.length}`,
    ...lines.map(({ start, direction }) => `1 ${text(points[start]!)} ${text(direction)}`),
    'Polygon3D 0',
    'PolygonOnTriangulations 0',
    `Surfaces ${faces.length}`,
    ...faces.map((corners) => planeText(corners.map((corner) => points[corner]!))),
    'Triangulations 0',
    '',
    `TShapes ${count}`,
    ...shapes,
    '',
    '+1 0 ',
  ].join('\n');
}

const TOLERANCE = 1e-7;

const text = (vector: Vector) => vector.join(' ');

/** The plane of a polygon, its normal on the side from which the corners run counterclockwise. */
function planeText(corners: readonly Vector[]): string {
  const origin = corners[0]!;
  const x = unit(subtract(corners[1]!, origin));
  const normal = unit(
    corners.slice(1, -1).reduce<Vector>(
      (sum, corner, at) => {
        const part = cross(subtract(corner, origin), subtract(corners[at + 2]!, origin));
        return [sum[0] + part[0], sum[1] + part[1], sum[2] + part[2]];
      },
      [0, 0, 0],
    ),
  );
  return `1 ${text(origin)} ${text(normal)} ${text(x)} ${text(cross(normal, x))}`;
}
