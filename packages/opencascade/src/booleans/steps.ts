import type {
  BRepAlgoAPI_BuilderAlgo,
  NCollection_List_TopoDS_Shape,
  TopoDS_Shape,
} from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { makeCompound } from '../make-compound.ts';
import { analyzerOf } from '../shape-issues.ts';
import { findDoubtfulEdges, isContradictory, type BooleanKind } from './contradictions.ts';
import { measureArea, measureAreaClosely } from './measures.ts';
import { placesAlong } from './places.ts';
import { hasDividedRing, isWholeRing } from './rings.ts';
import { isRingInPieces, joinFlatOnly, tryJoining } from './round-joints.ts';
import { isInPlane, type LengthwisePlane } from './turns.ts';

/** What one or several runs of OpenCascade have made of solids. */
export interface BooleanStep extends Disposable {
  readonly shape: TopoDS_Shape;
  /** Whether the faces of the solids end where they should. If not, they may still only touch, and `isRight` tells. */
  readonly isCertain: boolean;
  /** Whether the result is what the operation should give. With threads, this takes longer than the operation. */
  isRight(): boolean;
  /** Whether the result shows where a solid was divided on the way, until it is simplified. */
  readonly isDivided: boolean;
  /** What a face or an edge of the solids has become. Gives nothing for one that is gone or unchanged. */
  imagesOf(part: TopoDS_Shape): readonly TopoDS_Shape[];
  /** Joins faces and edges of the result that continue each other. Works once, on the last step. */
  simplify(): TopoDS_Shape;
}

export interface BooleanSettings {
  /** How far apart two places may lie that count as one, in millimetres. */
  readonly fuzzyValue?: number;
  /** What the solids are known to have in common. */
  readonly glue?: Parameters<BRepAlgoAPI_BuilderAlgo['SetGlue']>[0] | undefined;
  /** Where one of the solids was divided before. Edges that are new there tell nothing of the result. */
  readonly division?: LengthwisePlane;
}

const algorithms = {
  fuse: 'BRepAlgoAPI_Fuse',
  cut: 'BRepAlgoAPI_Cut',
  common: 'BRepAlgoAPI_Common',
} as const;

export function runBoolean(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tools: readonly TopoDS_Shape[],
  { fuzzyValue, glue, division }: BooleanSettings = {},
): BooleanStep {
  const builder = new oc[algorithms[kind]]();
  if (fuzzyValue !== undefined) builder.SetFuzzyValue(fuzzyValue);
  if (glue !== undefined) builder.SetGlue(glue);
  const step = runBuilder(oc, builder, [part], tools);
  const newEdges = takeShapes(builder.SectionEdges()).filter(
    (edge) => !division || !placesAlong(oc, edge, 3).every((place) => isInPlane(division, place)),
  );
  const result = { kind, part, tools, shape: step.shape, modified: step.imagesOf };
  const doubtful = findDoubtfulEdges(oc, result, newEdges);
  const isMissing = step.shape.IsNull(); // where OpenCascade has given up
  const isCertain = !isMissing && doubtful.length === 0;
  const isRight = () => isCertain || (!isMissing && !isContradictory(oc, result, doubtful));
  return { ...step, isCertain, isRight };
}

type Builder = InstanceType<OpenCascadeInstance['BRepAlgoAPI_Cut' | 'BRepAlgoAPI_Splitter']>;

/** Runs OpenCascade as it is set up, and takes the result for right. */
export function runBuilder(
  oc: OpenCascadeInstance,
  builder: Builder,
  shapes: readonly TopoDS_Shape[],
  tools: readonly TopoDS_Shape[],
): BooleanStep {
  const run = (first: readonly TopoDS_Shape[], second: readonly TopoDS_Shape[]) => {
    using shapeList = toList(oc, first);
    using toolList = toList(oc, second);
    builder.SetArguments(shapeList);
    builder.SetTools(toolList);
    builder.Build();
  };
  builder.SetNonDestructive(true); // else the tolerances of the solids grow, the more the closer they come to touching
  run(shapes, tools);
  let hasWholeRings = false;
  const join = (shape: TopoDS_Shape, kept: readonly TopoDS_Shape[] = []) => {
    let joined = shape.Oriented(shape.Orientation());
    joinContinued(oc, shape, (edges, faces) => {
      using last = joined;
      using joiner = new oc.ShapeUpgrade_UnifySameDomain(last, edges, faces, true);
      joiner.SetAngularTolerance(ANGLE_TOLERANCE);
      for (const edge of kept) joiner.KeepShape(edge);
      joiner.Build();
      joined = joiner.Shape();
      return joiner.Shape();
    });
    return joined;
  };
  const joinOtherwise = (built: TopoDS_Shape) => {
    // The next operation on a ring that was joined in the other order may never end.
    if (builder instanceof oc.BRepAlgoAPI_Fuse && !isRingInPieces(oc, built)) {
      run(tools, shapes); // OpenCascade then begins with another face
      using turned = builder.Shape();
      const tried = tryJoining(oc, turned, join);
      if (tried) return tried === 'harmless' ? join(turned) : tried;
    }
    const flat = joinFlatOnly(oc, built, join);
    if (flat) return flat;
    run(shapes, tools); // as it was before its faces were to be joined
    return builder.Shape();
  };
  return {
    shape: builder.Shape(),
    isCertain: true,
    isRight: () => true,
    isDivided: false,
    imagesOf(part) {
      const images = takeShapes(builder.Modified(part));
      return hasWholeRings ? images.filter((image) => !isBareRing(oc, image)) : images;
    },
    simplify() {
      using built = builder.Shape();
      const tried = tryJoining(oc, built, join);
      if (tried !== 'harmless') return tried ?? joinOtherwise(built);
      try {
        joinContinued(oc, built, (edges, faces) => {
          builder.SimplifyResult(edges, faces, ANGLE_TOLERANCE);
          return builder.Shape();
        });
      } catch {
        run(shapes, tools); // "curves not joined", as where half a ball goes on as a cylinder
        return builder.Shape();
      }
      let simplified = builder.Shape();
      if (simplified.IsSame(built)) return simplified;
      const whole = withWholeRings(oc, simplified, built);
      if (whole) {
        simplified.delete();
        simplified = whole;
        hasWholeRings = true;
      }
      const isRight =
        haveSameRoundArea(oc, simplified, built) &&
        (areExtrusionsSound(oc, simplified) || !areExtrusionsSound(oc, built));
      if (isRight) return simplified;
      simplified.delete();
      hasWholeRings = false;
      builder.Build();
      return builder.Shape();
    },
    [Symbol.dispose]: () => builder.delete(),
  };
}

/**
 * Joins faces and edges that continue each other. Where OpenCascade joins edges on a whole ring, it turns the ring inside
 * out, also in the solid that the ring comes from; there, edges stay as they are.
 */
function joinContinued(
  oc: OpenCascadeInstance,
  built: TopoDS_Shape,
  join: (edges: boolean, faces: boolean) => TopoDS_Shape,
): void {
  const hasRing = exploreShapes(oc, built, 'TopAbs_FACE').some((part) => {
    using face = oc.TopoDS.Face(part);
    return isWholeRing(oc, face);
  });
  using joined = join(!hasRing, true);
  if (hasRing && !hasDividedRing(oc, joined)) join(true, false).delete();
}

const ANGLE_TOLERANCE = 1e-3; // radians

/**
 * A simplified result whose rings that stand apart are as they were before. OpenCascade joins the halves of a whole ring
 * into a face without edges, which is lost in the next operation. Gives nothing where there is no such ring.
 */
function withWholeRings(
  oc: OpenCascadeInstance,
  simplified: TopoDS_Shape,
  built: TopoDS_Shape,
): TopoDS_Shape | undefined {
  const [solids, before] = [simplified, built].map((shape) =>
    Array.from(exploreShapes(oc, shape, 'TopAbs_SOLID'), (solid) =>
      solid.Oriented(solid.Orientation()),
    ),
  ) as [TopoDS_Shape[], TopoDS_Shape[]];
  const isRing = (solid: TopoDS_Shape) =>
    exploreShapes(oc, solid, 'TopAbs_FACE').every((face) => isBareRing(oc, face));
  if (solids.length !== before.length || !solids.some(isRing)) return undefined;
  const countFaces = (shape: TopoDS_Shape) =>
    exploreShapes(oc, shape, 'TopAbs_FACE').reduce((count) => count + 1, 0);
  const hasSheets = countFaces(simplified) > solids.reduce((sum, one) => sum + countFaces(one), 0);
  if (hasSheets) return undefined; // they would be lost
  const whole = solids.map((solid, index) => (isRing(solid) ? before[index]! : solid));
  return putTogether(oc, whole).shape;
}

const isBareRing = (oc: OpenCascadeInstance, face: TopoDS_Shape) =>
  !exploreShapes(oc, face, 'TopAbs_EDGE').some(() => true);

/**
 * Whether all faces on balls and rings together have kept their area. Where a seam divides one, OpenCascade may join its
 * halves into a face that is the rest of the ball as well. Of a whole ring within a solid it makes a face without edges.
 */
function haveSameRoundArea(
  oc: OpenCascadeInstance,
  simplified: TopoDS_Shape,
  built: TopoDS_Shape,
): boolean {
  return [measureArea, measureAreaClosely].some((measure) => {
    const size = roundAreaOf(oc, built, measure);
    return size === 0 || Math.abs(roundAreaOf(oc, simplified, measure) / size - 1) < 1e-6;
  });
}

/** Faces along a drawn curve may cross themselves once OpenCascade has joined their edges, as with a traced outline. */
function areExtrusionsSound(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  return exploreShapes(oc, shape, 'TopAbs_FACE').every((part) => {
    using face = oc.TopoDS.Face(part);
    using surface = new oc.BRepAdaptor_Surface(face, false);
    if (surface.GetType() !== 'GeomAbs_SurfaceOfExtrusion') return true;
    const analyzer = analyzerOf(oc, face);
    analyzer.Init(face, true);
    return analyzer.IsValid();
  });
}

function roundAreaOf(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  measure: typeof measureArea,
): number {
  let area = 0;
  for (const part of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    using face = oc.TopoDS.Face(part);
    using surface = new oc.BRepAdaptor_Surface(face, false);
    const type = surface.GetType();
    const isRound =
      type === 'GeomAbs_Sphere' || (type === 'GeomAbs_Torus' && !isBareRing(oc, face));
    if (isRound) area += measure(oc, face).size;
  }
  return area;
}

/** Solids side by side, which stay what they are. */
export function putTogether(oc: OpenCascadeInstance, shapes: readonly TopoDS_Shape[]): BooleanStep {
  const solids = shapes.values().flatMap((shape) => exploreShapes(oc, shape, 'TopAbs_SOLID'));
  const compound = makeCompound(oc, solids);
  return {
    shape: compound,
    isCertain: true,
    isRight: () => true,
    isDivided: false,
    imagesOf: () => [],
    simplify: () => compound.Oriented(compound.Orientation()),
    [Symbol.dispose]: () => undefined,
  };
}

/** What several steps have made, each of the result of the one before. */
export function inSuccession(steps: readonly BooleanStep[]): BooleanStep {
  return {
    ...steps.at(-1)!,
    isCertain: steps.every(({ isCertain }) => isCertain),
    isRight: () => steps.every((step) => step.isRight()),
    isDivided: steps.some(({ isDivided }) => isDivided),
    imagesOf: (part) =>
      steps.reduce<readonly TopoDS_Shape[]>(
        (parts, { imagesOf }) =>
          parts.flatMap((one) => {
            const images = imagesOf(one);
            return images.length > 0 ? images : [one];
          }),
        [part],
      ),
    [Symbol.dispose]() {
      for (const step of steps) step[Symbol.dispose]();
    },
  };
}

export function toList(oc: OpenCascadeInstance, shapes: readonly TopoDS_Shape[]) {
  const list = new oc.NCollection_List_TopoDS_Shape();
  for (const shape of shapes) list.Append(shape);
  return list;
}

/** Empties the list: else it would keep its shapes alive. */
export function takeShapes(list: NCollection_List_TopoDS_Shape): TopoDS_Shape[] {
  using source = list;
  const shapes: TopoDS_Shape[] = [];
  for (; source.Size() > 0; source.RemoveFirst()) shapes.push(source.First());
  return shapes;
}
