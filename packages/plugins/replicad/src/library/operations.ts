import type { CompoundSketch, Deletable, Sketch, Sketches } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';
import { createStates } from './object-states.ts';
import type { OperationRequest } from './operation-hooks.ts';

// What is known of the library's operations. A wrong line here shows an old shape as a new one. Calls without a line
// just run, and what they call themselves is still answered by the lines below.

/** How a call of model code is answered. */
export interface OperationRule extends Pick<
  OperationRequest,
  'effect' | 'finderArgs' | 'selectorArgs' | 'keepsSolid'
> {
  /** What the library deletes of the inputs. */
  consumes?(receiver: never, args: readonly never[]): readonly Deletable[];
  /** The result is a record with these members. */
  readonly fields?: readonly string[];
}

/**
 * "whole": it runs without being answered, and so does all that it calls. "finds": it gives edges or faces of a shape.
 * "exposes": model code gets hold of what an object is made of, and can change it.
 */
export type MemberRule = OperationRule | 'whole' | 'finds' | 'exposes';

export interface ClassRules {
  /** Begins the names of the operations. */
  readonly name: string;
  readonly classes: readonly { readonly prototype: object }[];
  readonly members: Readonly<Record<string, MemberRule>>;
  /** The rule for members without one of their own. */
  readonly otherwise?: MemberRule;
  readonly freshState?: (receiver: never) => unknown;
}

const pure: OperationRule = {};
const alias: OperationRule = { effect: 'alias', keepsSolid: true };
const usesUp: OperationRule = { consumes: (receiver) => [receiver] };
const asksSecond: OperationRule = { finderArgs: [1] };

const allOf = <Rule extends MemberRule>(rule: Rule, names: string): Record<string, Rule> =>
  Object.fromEntries(names.split(/\s+/).map((name) => [name, rule]));

export const functionRules: Readonly<Record<string, MemberRule>> = {
  ...allOf(
    pure,
    `addHolesInFace assembleWire basicFaceExtrusion complexExtrude deserializeDrawing deserializeShape drawCircle
    drawEllipse drawFaceOutline drawParametricFunction drawPointsInterpolation drawPolysides drawRectangle
    drawRoundedRectangle drawSingleCircle drawSingleEllipse drawText genericSweep loft makeBSplineApproximation
    makeBaseBox makeBezierCurve makeBox makeCircle makeCylinder makeEllipse makeEllipseArc makeEllipsoid makeFace
    makeHelix makeLine makeNewFaceWithinFace makeNonPlanarFace makeOffset makePolygon makeSolid makeSphere
    makeTangentArc makeThreePointArc makeVertex measureArea measureDistanceBetween measureLength measureVolume
    revolution sketchCircle sketchEllipse sketchHelix sketchParametricFunction sketchPolysides sketchRectangle
    sketchRoundedRectangle sketchText supportExtrude twistExtrude weldShellsAndFaces`,
  ),
  ...allOf(
    { consumes: (_, [first]) => [first!].flat() },
    'compoundShapes makeCompound sketchFaceOffset',
  ),
  ...allOf({ fields: ['visible', 'hidden'] }, 'drawProjection makeProjectedEdges'),
};

type SketchGroup = CompoundSketch | Sketches;

export function createClassRules(library: ReplicadLibrary): readonly ClassRules[] {
  const { _1DShape, _3DShape, EdgeFinder, FaceFinder, Sketch } = library;
  const states = createStates(library);
  const Finder3d = Object.getPrototypeOf(EdgeFinder);
  const Finder = Object.getPrototypeOf(Finder3d);

  const isSingle = (sketch: Sketch | SketchGroup) => sketch instanceof Sketch;
  const singlesIn = (sketch: Sketch | SketchGroup): readonly Sketch[] =>
    isSingle(sketch) ? [sketch] : sketch.sketches.flatMap(singlesIn);

  return [
    { name: 'Native', classes: [library.WrappingObj], members: { wrapped: 'exposes' } },
    {
      name: 'Finder',
      classes: [EdgeFinder, FaceFinder, Finder3d, Finder],
      members: { find: 'finds' },
      otherwise: 'whole',
    },
    {
      name: 'Shape',
      classes: [
        library.Shape,
        library.Vertex,
        _1DShape,
        library.Edge,
        library.Wire,
        library.Face,
        _3DShape,
      ],
      members: {
        clone: alias,
        ...allOf('finds', 'edges faces'),
        ...allOf(pure, 'solids wires simplify flipOrientation fuse cut intersect cutPlane'),
        split: { fields: ['positive', 'negative', 'on'] },
        ...allOf(
          { ...usesUp, keepsSolid: true },
          'translate translateX translateY translateZ rotate',
        ),
        ...allOf(usesUp, 'mirror scale'),
        ...allOf(usesUp, 'offset2D outerWire innerWires'),
        ...allOf({ finderArgs: [1], selectorArgs: [0, 1] }, 'fillet chamfer shell draft'),
      },
      otherwise: 'whole',
    },
    {
      name: 'Sketch',
      classes: [Sketch],
      members: {
        clone: alias,
        face: pure,
        ...allOf('whole', 'defaultOrigin defaultDirection baseFace'), // setting them changes the sketch
        ...allOf(usesUp, 'revolve extrude sweepSketch'),
        loftWith: { consumes: (receiver, [others]) => [receiver, others!].flat() },
      },
      freshState: states.ofSketch,
    },
    {
      name: 'CompoundSketch',
      classes: [library.CompoundSketch],
      members: allOf(pure, 'face extrude revolve loftWith'),
      freshState: states.ofSketch,
    },
    {
      name: 'Sketches',
      classes: [library.Sketches],
      members: {
        faces: pure,
        wires: { consumes: (group: SketchGroup) => singlesIn(group).map(({ wire }) => wire) },
        ...allOf(
          { consumes: ({ sketches }: Sketches) => sketches.filter(isSingle) },
          'extrude revolve',
        ),
      },
      freshState: states.ofSketch,
    },
    {
      name: 'Drawing',
      classes: [library.Drawing],
      members: {
        innerShape: 'exposes',
        clone: alias,
        ...allOf(pure, 'translate rotate scale stretch mirror'),
        ...allOf(pure, 'fuse cut intersect offset approximate sketchOnPlane sketchOnFace'),
        ...allOf(asksSecond, 'fillet chamfer punchHole'),
      },
      otherwise: 'whole',
      freshState: states.ofDrawing,
    },
    {
      name: 'Blueprint',
      classes: [library.Blueprint, library.Blueprints, library.CompoundBlueprint],
      members: { ...allOf(pure, 'sketchOnPlane sketchOnFace subFace'), punchHole: asksSecond },
      freshState: states.ofOutlines,
    },
    // What a pen has drawn is known by what it holds in the end, however it came to that.
    {
      name: 'DrawingPen',
      classes: [library.DrawingPen],
      members: { done: pure },
      freshState: states.ofCurvePen,
    },
    {
      name: 'FaceSketcher',
      classes: [library.FaceSketcher],
      members: { done: pure },
      freshState: states.ofFacePen,
    },
    {
      name: 'Sketcher',
      classes: [library.Sketcher],
      members: { done: pure },
      freshState: states.ofEdgePen,
    },
  ];
}
