import type { AnyShape, BooleanOperationOptions, Shape3D } from 'replicad';
import type { ReplicadLibrary } from './load-library.ts';
import { addCurvesAroundHoles } from './subshapes.ts';

/**
 * Lets boolean operations leave their inputs as they are. The library's own let tolerances of the inputs grow, the more
 * the closer the solids come to touching. A solid that is kept from build to build then gives wrong results after some
 * hundred edits. Also, they compute everything twice.
 */
export function combineWithoutTraces(library: ReplicadLibrary): void {
  const { _3DShape, cast, getOC, isShape3D } = library;

  function combine(
    algorithm: 'BRepAlgoAPI_Fuse' | 'BRepAlgoAPI_Cut' | 'BRepAlgoAPI_Common',
    [shape, tool]: readonly [AnyShape, AnyShape],
    { optimisation }: BooleanOperationOptions = {},
  ): AnyShape {
    const oc = getOC();
    using shapes = new oc.NCollection_List_TopoDS_Shape();
    using tools = new oc.NCollection_List_TopoDS_Shape();
    shapes.Append(shape.wrapped);
    tools.Append(tool.wrapped);
    using builder = new oc[algorithm]();
    builder.SetArguments(shapes);
    builder.SetTools(tools);
    builder.SetNonDestructive(true);
    const { BOPAlgo_GlueShift, BOPAlgo_GlueFull } = oc.BOPAlgo_GlueEnum;
    if (optimisation === 'commonFace') builder.SetGlue(BOPAlgo_GlueShift);
    if (optimisation === 'sameFace') builder.SetGlue(BOPAlgo_GlueFull);
    builder.Build();
    builder.SimplifyResult(true, true, 1e-3);
    using shapeOfAll = builder.Shape();
    const combined = cast(shapeOfAll);
    addCurvesAroundHoles(library, combined, [shape, tool]);
    return combined;
  }

  function expectShape3D(shape: AnyShape, verb: string): Shape3D {
    if (isShape3D(shape)) return shape;
    throw new Error(`Could not ${verb} as a 3d shape`);
  }

  Object.assign(_3DShape.prototype, {
    fuse(this: Shape3D, other: Shape3D, options?: BooleanOperationOptions) {
      return expectShape3D(combine('BRepAlgoAPI_Fuse', [this, other], options), 'fuse');
    },
    cut(this: Shape3D, tool: Shape3D, options?: BooleanOperationOptions) {
      return expectShape3D(combine('BRepAlgoAPI_Cut', [this, tool], options), 'cut');
    },
    intersect(this: Shape3D, tool: AnyShape) {
      return expectShape3D(combine('BRepAlgoAPI_Common', [this, tool]), 'intersect');
    },
  });

  runLocked(library.Shape.prototype, 'split', (shape) => shape);
  runLocked(_3DShape.prototype, 'cutPlane', (shape) => shape);
  runLocked(library.Blueprint.prototype, 'punchHole', (_, shape) => shape);
}

/** OpenCascade changes nothing in a locked shape. */
function runLocked(
  prototype: object,
  member: string,
  inputOf: (receiver: AnyShape, first: AnyShape) => AnyShape,
): void {
  const methods = prototype as Record<string, (this: AnyShape, ...args: AnyShape[]) => unknown>;
  const method = methods[member]!;
  methods[member] = function (...args) {
    const { wrapped } = inputOf(this, args[0]!);
    wrapped.Locked(true);
    try {
      return method.apply(this, args);
    } finally {
      wrapped.Locked(false);
    }
  };
}
