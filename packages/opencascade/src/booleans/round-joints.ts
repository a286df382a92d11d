import type { BRepAdaptor_Surface, TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { readBrep, writeBrep } from '../brep-bytes.ts';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { analyzerOf } from '../shape-issues.ts';
import { measureArea, measureAreaClosely } from './measures.ts';
import { readPoint } from './places.ts';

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
  if (!joined || !areSame(oc, copy, shape, surfaces)) return joined;
  joined.delete();
  return 'harmless';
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

/** The edges at which two pieces of a round surface meet, and the names of these surfaces. */
function findRoundJoints(oc: OpenCascadeInstance, shape: TopoDS_Shape) {
  using known = new oc.TopTools_IndexedMapOfShape();
  const names = new Map<number, string>(); // of the last surface at each edge
  const joints = new Set<number>();
  const surfaces = new Set<string>();
  for (const { face, surfaceName } of roundFacesOf(oc, shape)) {
    const numbers = new Set(
      Array.from(exploreShapes(oc, face, 'TopAbs_EDGE'), (edge) => known.Add(edge)),
    );
    for (const number of numbers) {
      if (names.get(number) === surfaceName) {
        joints.add(number);
        surfaces.add(surfaceName);
      }
      names.set(number, surfaceName);
    }
  }
  return { edges: Array.from(joints, (number) => known.FindKey(number)), surfaces };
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
    const surfaceName = [surface.GetType(), ...sizes.map((size) => Math.round(size * 100))].join();
    if (!surfaces || surfaces.has(surfaceName)) yield { face, surfaceName };
  }
}

/** Tells apart what isn't one surface, or gives nothing for a surface that isn't round. */
function sizesOf(surface: BRepAdaptor_Surface): readonly number[] | undefined {
  switch (surface.GetType()) {
    case 'GeomAbs_Cylinder': {
      using cylinder = surface.Cylinder();
      using axis = cylinder.Axis();
      using place = axis.Location();
      using direction = axis.Direction();
      const at = readPoint(place);
      const along = readPoint(direction);
      const height = at.reduce((sum, value, index) => sum + value * along[index]!, 0);
      const nearest = at.map((value, index) => value - height * along[index]!); // to the origin
      return [cylinder.Radius(), ...nearest];
    }
    case 'GeomAbs_Sphere': {
      using ball = surface.Sphere();
      using center = ball.Location();
      return [ball.Radius(), ...readPoint(center)];
    }
    case 'GeomAbs_Torus': // the build tells no sizes of these
    case 'GeomAbs_Cone':
    case 'GeomAbs_SurfaceOfRevolution':
      return [];
    default:
      return undefined;
  }
}
