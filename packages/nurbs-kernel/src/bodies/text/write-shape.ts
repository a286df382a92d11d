import type { Curve } from '../../curves/data.ts';
import { clampToRange } from '../../curves/refine.ts';
import type { BsplineSurface, Frame, Surface } from '../../surfaces/data.ts';
import { pointOnSurface } from '../../surfaces/evaluate.ts';
import { cross, type Vector } from '../../vectors.ts';
import type { BallPiece } from '../balls/face.ts';
import type { EdgeData, VertexData } from '../data.ts';

/** A body to be made from its geometry. Without faces it consists of its edges. What stands in `BodyData` and isn't needed here may be left out. */
export interface BodyPlan {
  readonly vertices: readonly VertexData[];
  /** Edges without length have no curve in space, but one on each face. */
  readonly edges: readonly Omit<EdgeData, 'nativeIndex'>[];
  readonly faces: readonly FacePlan[];
  /** No shells for faces that only lie beside each other: OpenCascade merges flat ones when they are loose. */
  readonly shells: readonly ShellPlan[];
}

export interface FacePlan {
  readonly surface: Surface;
  readonly tolerance: number;
  readonly loops: readonly (readonly CoEdgePlan[])[];
  /** Whether edges are missing in a loop. */
  readonly isOpen?: boolean;
  /** Whether the loops may be holes in the whole of a closed surface. */
  readonly mayBePierced?: boolean;
  /** Set where the face has to be cut out of the whole ball that it lies on. */
  readonly piece?: BallPiece;
  /** Places in u and v within the face that its mesh is to pass through. */
  readonly meshed?: readonly (readonly [u: number, v: number])[];
}

export interface CoEdgePlan {
  readonly edge: number;
  readonly forward: boolean;
  /** The edge in u and v. Planes need none; on other surfaces OpenCascade can look for it. */
  readonly uv?: Curve;
}

export interface ShellPlan {
  readonly faces: readonly { readonly face: number; readonly natural: boolean }[];
  /** Shells of one number bound one solid; −1 is a sheet. */
  readonly solid: number;
}

/**
 * The text of a shape, which `BRepToolsWrapper.Read` turns into one. Making it call by call takes a hundred times as
 * long, and some classes are missing.
 */
export function writeShape(plan: BodyPlan): string {
  const curves: string[] = [];
  const curves2d: string[] = [];
  const enter = (section: string[], text: string) => section.push(text);

  // References count from the end: the first shape has the highest number.
  const shapes: string[] = [];
  const add = (text: string): number => shapes.push(text);
  const total = countShapes(plan);
  const use = (shape: number, forward: boolean) => `${forward ? '+' : '-'}${total - shape + 1} 0`;

  const vertices = plan.vertices.map(({ point, tolerance }) =>
    add(`Ve\n${tolerance}\n${point.join(' ')}\n0 0\n\n0101101\n*`),
  );
  const places = placesOnFaces(plan);
  const edges = plan.edges.map(({ curve, start, end, tolerance }, edge) => {
    const lines = curve
      ? [`1 ${enter(curves, curveText(curve, 3))} 0 ${curve.from} ${curve.to}`]
      : [];
    for (const { face, forward, backward } of places[edge]!) {
      const { from, to } = (forward ?? backward)!;
      const [first, second] = [forward, backward].map(
        (uv) => uv && enter(curves2d, curveText(uv, 2)),
      );
      const curve = first && second ? `3 ${first} ${second}CN` : `2 ${first ?? second}`;
      lines.push(`${curve} ${face + 1} 0 ${from} ${to}`);
    }
    const ends = [
      ...(start < 0 ? [] : [use(vertices[start]!, true)]),
      ...(end < 0 ? [] : [use(vertices[end]!, false)]),
    ];
    return add(
      `Ed\n ${tolerance} 1 1 ${curve ? 0 : 1}\n${lines.join('\n')}\n0\n\n0101000\n${ends.join(' ')} *`,
    );
  });
  const faces = plan.faces.map(({ surface, tolerance, loops, meshed = [] }, face) => {
    const inner = meshed.map(([u, v]) => {
      const place = `${pointOnSurface(surface, u, v).join(' ')}\n${u} 3 ${v} ${face + 1} 0`;
      return add(`Ve\n${tolerance}\n${place}\n0 0\n\n0101101\n*`);
    });
    const wires = loops.map((loop) => {
      const parts = loop.map(({ edge, forward }) => use(edges[edge]!, forward));
      return add(`Wi\n\n0101100\n${parts.join(' ')} *`);
    });
    const parts = [
      ...wires.map((wire) => use(wire, true)),
      ...inner.map((vertex) => use(vertex, true).replace('+', 'i')),
    ];
    return add(`Fa\n0 ${tolerance} ${face + 1} 0\n\n0101000\n${parts.join(' ')} *`);
  });
  const shells = plan.shells.map((shell) => {
    const parts = shell.faces.map(({ face, natural }) => use(faces[face]!, natural));
    return { solid: shell.solid, shape: add(`Sh\n\n0101100\n${parts.join(' ')} *`) };
  });
  const loose = shells.length > 0 ? [] : faces.length > 0 ? faces : edges;
  const joined = [...Map.groupBy(shells, ({ solid }) => solid)].flatMap(([solid, members]) => {
    const parts = members.map(({ shape }) => use(shape, true));
    return solid < 0
      ? members.map(({ shape }) => shape)
      : [add(`So\n\n1100000\n${parts.join(' ')} *`)];
  });
  const bodies = [...loose, ...joined];
  const root =
    bodies.length === 1
      ? bodies[0]!
      : add(`Co\n\n1100000\n${bodies.map((shape) => use(shape, true)).join(' ')} *`);

  return [
    '\nCASCADE Topology V3, (c) Open Cascade',
    'Locations 0',
    `Curve2ds ${curves2d.length}`,
    ...curves2d,
    `Curves ${curves.length}`,
    ...curves,
    'Polygon3D 0',
    'PolygonOnTriangulations 0',
    `Surfaces ${plan.faces.length}`,
    ...plan.faces.map(({ surface }) => surfaceText(surface)),
    'Triangulations 0',
    `\nTShapes ${total}`,
    ...shapes,
    `\n${use(root, true)} `,
  ].join('\n');
}

function countShapes({ vertices, edges, faces, shells }: BodyPlan): number {
  const wires = faces.reduce((sum, { loops }) => sum + loops.length, 0);
  const inner = faces.reduce((sum, { meshed }) => sum + (meshed?.length ?? 0), 0);
  const solids = new Set(shells.flatMap(({ solid }) => (solid < 0 ? [] : [solid]))).size;
  const bodies =
    shells.length === 0
      ? faces.length || edges.length
      : solids + shells.filter(({ solid }) => solid < 0).length;
  const compounds = bodies === 1 ? 0 : 1;
  const bounds = vertices.length + edges.length + wires;
  return bounds + inner + faces.length + shells.length + solids + compounds;
}

interface PlaceOnFace {
  readonly face: number;
  /** The edge in u and v as loops run along it, and as they run against it: both only at a seam. */
  forward?: Curve;
  backward?: Curve;
}

function placesOnFaces({ edges, faces }: BodyPlan): PlaceOnFace[][] {
  const places: PlaceOnFace[][] = edges.map(() => []);
  for (const [face, { loops }] of faces.entries()) {
    for (const { edge, forward, uv } of loops.flat()) {
      if (!uv) continue;
      let place = places[edge]!.find((known) => known.face === face);
      if (!place) places[edge]!.push((place = { face }));
      place[forward ? 'forward' : 'backward'] = uv;
    }
  }
  return places;
}

/** The text of a curve without its ends, which belong to edges. */
function curveText(curve: Curve, dimensions: 2 | 3): string {
  const text = (vector: Vector) => vector.slice(0, dimensions).join(' ');
  const axes = (centre: Vector, x: Vector, y: Vector) =>
    [centre, ...(dimensions === 3 ? [cross(x, y)] : []), x, y].map(text).join(' ');
  switch (curve.kind) {
    case 'line':
      return `1 ${text(curve.origin)} ${text(curve.direction)}`;
    case 'circle':
      return `2 ${axes(curve.centre, curve.x, curve.y)} ${curve.radius}`;
    case 'ellipse':
    case 'hyperbola': {
      const { kind, centre, x, y, major, minor } = curve;
      return `${kind === 'ellipse' ? 3 : 5} ${axes(centre, x, y)} ${major} ${minor}`;
    }
    case 'bspline': {
      const { degree, poles, weights, knots } = curve.periodic ? clampToRange(curve) : curve;
      const entries = knotEntries(knots);
      return [
        `7 ${weights ? 1 : 0} 0 ${degree} ${poles.length} ${entries.length}`,
        ...poles.map((pole, index) => text(pole) + (weights ? ` ${weights[index]}` : '')),
        ...entries,
      ].join(' ');
    }
  }
}

/** Each knot once, with its multiplicity. */
function knotEntries(knots: readonly number[]): string[] {
  return [...Map.groupBy(knots, (knot) => knot)].map(([knot, times]) => `${knot} ${times.length}`);
}

function surfaceText(surface: Surface): string {
  const frame = ({ origin, x, y, z }: Frame) =>
    [origin, z, x, y].map((part) => part.join(' ')).join(' ');
  switch (surface.kind) {
    case 'plane':
      return `1 ${frame(surface.frame)}`;
    case 'cylinder':
      return `2 ${frame(surface.frame)} ${surface.radius}`;
    case 'cone':
      return `3 ${frame(surface.frame)} ${surface.radius} ${surface.halfAngle}`;
    case 'sphere':
      return `4 ${frame(surface.frame)} ${surface.radius}`;
    case 'torus':
      return `5 ${frame(surface.frame)} ${surface.major} ${surface.minor}`;
    case 'extrusion':
      return `6 ${surface.direction.join(' ')} ${basisText(surface.curve)}`;
    case 'revolution':
      return `7 ${surface.origin.join(' ')} ${surface.axis.join(' ')} ${basisText(surface.curve)}`;
    case 'bspline':
      return bsplineText(surface);
    case 'offset':
      return `11 ${surface.distance} ${surfaceText(surface.basis)}`;
  }
}

/** A curve that makes a surface keeps its ends, where it has some. */
function basisText(curve: Curve): string {
  const isWhole = !Number.isFinite(curve.from) || !Number.isFinite(curve.to);
  return isWhole ? curveText(curve, 3) : `8 ${curve.from} ${curve.to} ${curveText(curve, 3)}`;
}

function bsplineText(surface: BsplineSurface): string {
  const { degreeU, degreeV, knotsU, knotsV, poles, weights } = surface;
  const [u, v] = [knotEntries(knotsU), knotEntries(knotsV)];
  const isRational = weights ? 1 : 0;
  return [
    `9 ${isRational} ${isRational} 0 0 ${degreeU} ${degreeV}`,
    knotsU.length - degreeU - 1,
    knotsV.length - degreeV - 1,
    u.length,
    v.length,
    ...poles.map((pole, index) => pole.join(' ') + (weights ? ` ${weights[index]}` : '')),
    ...u,
    ...v,
  ].join(' ');
}
