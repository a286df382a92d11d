import { dot } from '@zorlen/kinematics/vectors';
import type { BRepAdaptor_Surface, TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { readBrep, writeBrep } from '../brep-bytes.ts';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { analyzerOf } from '../shape-issues.ts';
import { measureArea, measureAreaClosely } from './measures.ts';
import { readPoint, type Point } from './places.ts';

/** Joins faces and edges of a shape that continue each other, but for faces that meet at one of these edges. */
export type Join = (shape: TopoDS_Shape, kept?: readonly TopoDS_Shape[]) => TopoDS_Shape;

/**
 * Tries on a copy what joining the pieces of round faces does. Where these go all the way around, OpenCascade may begin to
 * join them and give up, and doesn't tell. Then it leaves edges that run around the other side, or that may be as far off
 * as they are long, also in the solids that the shape was made of.
 *
 * Gives "harmless" where the shape itself can be joined, else the joined copy, or nothing if that is wrong as well.
 */
export function tryJoining(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  join: Join,
): 'harmless' | TopoDS_Shape | undefined {
  const { surfaces } = findRoundJoints(oc, shape);
  if (surfaces.size === 0) return 'harmless';
  if (!areSound(oc, shape, surfaces)) return 'harmless'; // nothing tells then what joining does
  using copy = copyOf(oc, shape);
  const joined = joinRightly(oc, shape, surfaces, () => join(copy));
  if (!joined) return undefined;
  const isHarmless = areSame(oc, copy, shape, surfaces);
  if (!isHarmless && !hasBareFace(oc, joined)) return joined;
  joined.delete();
  return isHarmless ? 'harmless' : undefined;
}

/** Joins all but the pieces of round faces on a copy, or gives nothing if that is wrong as well. */
export function joinFlatOnly(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  join: Join,
): TopoDS_Shape | undefined {
  using copy = copyOf(oc, shape);
  const { edges, surfaces } = findRoundJoints(oc, copy);
  return joinRightly(oc, shape, surfaces, () => join(copy, edges));
}

/** Whether a ring was joined into a face without edges, which the next operation loses. */
function hasBareFace(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  return exploreShapes(oc, shape, 'TopAbs_FACE').some(
    (face) => !exploreShapes(oc, face, 'TopAbs_EDGE').some(() => true),
  );
}

/** Whether a ring that goes all the way around is in pieces. */
export function isRingInPieces(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  const { surfaces } = findRoundJoints(oc, shape);
  return [...surfaces].some((name) => name.startsWith('GeomAbs_Torus'));
}

/** Its faces have as much in common as those of the shape. */
function copyOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  const bytes = writeBrep(oc, shape);
  const copy = bytes && readBrep(oc, bytes);
  if (copy) return copy;
  throw new Error('OpenCascade could not copy this shape.');
}

function joinRightly(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  surfaces: ReadonlySet<string>,
  join: () => TopoDS_Shape,
): TopoDS_Shape | undefined {
  let joined: TopoDS_Shape;
  try {
    joined = join();
  } catch {
    return undefined; // "curves not joined", for one
  }
  if (areSame(oc, joined, shape, surfaces)) return joined;
  joined.delete();
  return undefined;
}

/**
 * The edges at which two pieces of a round surface meet, and the names of these surfaces. Those whose pieces don't go all
 * the way around are left out, such as rounded corners: OpenCascade joins them without harm.
 */
function findRoundJoints(oc: OpenCascadeInstance, shape: TopoDS_Shape) {
  using known = new oc.TopTools_IndexedMapOfShape();
  const names = new Map<number, string>(); // of the last surface at each edge
  const joints = new Map<number, string>();
  for (const { face, surfaceName } of roundFacesOf(oc, shape)) {
    const numbers = new Set(
      Array.from(exploreShapes(oc, face, 'TopAbs_EDGE'), (edge) => known.Add(edge)),
    );
    for (const number of numbers) {
      if (names.get(number) === surfaceName) joints.set(number, surfaceName);
      names.set(number, surfaceName);
    }
  }
  const surfaces = findWholeTurns(oc, shape, new Set(joints.values()));
  const edges = [...joints]
    .filter(([, name]) => surfaces.has(name))
    .map(([number]) => known.FindKey(number))
    .map((edge) => edge.Oriented(edge.Orientation())); // the map takes its own along
  return { edges, surfaces };
}

/** Those of the surfaces whose faces, put side by side, would go all the way around. */
function findWholeTurns(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  surfaces: ReadonlySet<string>,
): ReadonlySet<string> {
  const turns = new Map<string, readonly [along: number, across: number]>();
  if (surfaces.size === 0) return surfaces;
  for (const { face, surfaceName } of roundFacesOf(oc, shape, surfaces)) {
    using bounded = new oc.BRepAdaptor_Surface(face, true);
    const [along, across] = turns.get(surfaceName) ?? [0, 0];
    const isRing = bounded.IsVPeriodic();
    turns.set(surfaceName, [
      along + (bounded.LastUParameter() - bounded.FirstUParameter()) / (2 * Math.PI),
      across +
        (isRing ? (bounded.LastVParameter() - bounded.FirstVParameter()) / bounded.VPeriod() : 0),
    ]);
  }
  return new Set([...turns].flatMap(([name, sums]) => (Math.max(...sums) > 0.999 ? [name] : [])));
}

/** Whether all faces on these surfaces are sound, and together as large as those of another shape. */
function areSame(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  other: TopoDS_Shape,
  surfaces: ReadonlySet<string>,
): boolean {
  if (!areSound(oc, shape, surfaces)) return false;
  return [measureArea, measureAreaClosely].some((measure) => {
    const areaOf = (one: TopoDS_Shape) =>
      roundFacesOf(oc, one, surfaces).reduce((sum, { face }) => sum + measure(oc, face).size, 0);
    return Math.abs(areaOf(shape) / areaOf(other) - 1) < AREA_TOLERANCE;
  });
}

function areSound(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  surfaces: ReadonlySet<string>,
): boolean {
  return roundFacesOf(oc, shape, surfaces).every(({ face }) => {
    const isVague = exploreShapes(oc, face, 'TopAbs_EDGE').some((part) => {
      using edge = oc.TopoDS.Edge(part);
      return oc.BRep_Tool.Tolerance(edge) > MAX_EDGE_TOLERANCE;
    });
    if (isVague) return false;
    const analyzer = analyzerOf(oc, face);
    analyzer.Init(face, true);
    return analyzer.IsValid();
  });
}

/** In millimetres. Around an edge that may be as far off as it is long, OpenCascade overlooks the next hole. */
const MAX_EDGE_TOLERANCE = 0.01;

const AREA_TOLERANCE = 1e-5; // OpenCascade measures faces with round holes no closer

/** Else 3.175 mm, an eighth of an inch, would round up in one piece and down in the next. */
const OFF_ROUND_SIZES = 0.377;

/** Each with the name of its surface, which pieces of one surface have in common. */
function* roundFacesOf(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  surfaces?: ReadonlySet<string>,
): Generator<{ readonly face: TopoDS_Face; readonly surfaceName: string }> {
  for (const part of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    using face = oc.TopoDS.Face(part);
    using surface = new oc.BRepAdaptor_Surface(face, false);
    const sizes = sizesOf(surface);
    if (!sizes) continue;
    const hundredths = sizes.map((size) => Math.round(size * 100 + OFF_ROUND_SIZES));
    const surfaceName = [surface.GetType(), ...hundredths].join();
    if (!surfaces || surfaces.has(surfaceName)) yield { face, surfaceName };
  }
}

/** Tells apart what isn't one surface, or gives nothing for a surface that isn't round. */
function sizesOf(surface: BRepAdaptor_Surface): readonly number[] | undefined {
  const placeAt = (u: number, v: number) => {
    using place = surface.Value(u, v);
    return readPoint(place);
  };
  switch (surface.GetType()) {
    case 'GeomAbs_Cylinder': {
      using cylinder = surface.Cylinder();
      using axis = cylinder.Axis();
      using place = axis.Location();
      using direction = axis.Direction();
      const at = readPoint(place);
      const along = readPoint(direction);
      const height = dot(at, along);
      const nearest = at.map((value, index) => value - height * along[index]!); // to the origin
      return [cylinder.Radius(), ...nearest];
    }
    case 'GeomAbs_Sphere': {
      using ball = surface.Sphere();
      using center = ball.Location();
      return [ball.Radius(), ...readPoint(center)];
    }
    case 'GeomAbs_Cone': {
      const widthAt = (v: number) => lineBetween(placeAt(0, v), placeAt(Math.PI, v));
      const width = widthAt(0);
      const taper = lineBetween(width, widthAt(1));
      return placeAt(0, -dot(width, taper) / dot(taper, taper)); // the tip, which one cone alone has at an edge
    }
    case 'GeomAbs_Torus': {
      const [outside, opposite, inside] = [placeAt(0, 0), placeAt(Math.PI, 0), placeAt(0, Math.PI)];
      const center = outside.map((value, axis) => (value + opposite[axis]!) / 2) as [
        number,
        number,
        number,
      ];
      const sizes = [outside, inside].map((place) => Math.hypot(...lineBetween(center, place)));
      return [...center, ...sizes];
    }
    case 'GeomAbs_SurfaceOfRevolution': // only pieces of one and the same are joined
      return [...placeAt(0, surface.FirstVParameter()), ...placeAt(0, surface.LastVParameter())];
    default:
      return undefined;
  }
}

const lineBetween = (from: Point, to: Point): Point => [
  to[0] - from[0],
  to[1] - from[1],
  to[2] - from[2],
];
