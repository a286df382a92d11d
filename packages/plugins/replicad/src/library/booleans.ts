import type { AnyShape, BooleanOperationOptions, Shape3D } from 'replicad';
import type { ReplicadLibrary } from './load-library.ts';
import type { CombinedShape } from './local-booleans/combine-locally.ts';
import { createLocalBooleans } from './local-booleans/local-booleans.ts';
import type { TopoDS_Shape } from './local-booleans/solid-faces.ts';
import { addCurvesAroundHoles } from './subshapes.ts';

/**
 * Lets boolean operations leave their inputs as they are. The library's own let tolerances of the inputs grow, the more
 * the closer the solids come to touching. A solid that is kept from build to build then gives wrong results after some
 * hundred edits. Also, they compute everything twice.
 */
export function combineWithoutTraces(library: ReplicadLibrary): void {
  const { _3DShape, cast, getOC, isShape3D } = library;
  const combineLocally = createLocalBooleans(library);

  function combine(
    algorithm: 'BRepAlgoAPI_Fuse' | 'BRepAlgoAPI_Cut' | 'BRepAlgoAPI_Common',
    [shape, tool]: readonly [TopoDS_Shape, TopoDS_Shape],
    { optimisation }: BooleanOperationOptions = {},
  ): CombinedShape {
    const oc = getOC();
    using shapes = new oc.NCollection_List_TopoDS_Shape();
    using tools = new oc.NCollection_List_TopoDS_Shape();
    shapes.Append(shape);
    tools.Append(tool);
    const builder = new oc[algorithm]();
    builder.SetArguments(shapes);
    builder.SetTools(tools);
    builder.SetNonDestructive(true);
    const { BOPAlgo_GlueShift, BOPAlgo_GlueFull } = oc.BOPAlgo_GlueEnum;
    if (optimisation === 'commonFace') builder.SetGlue(BOPAlgo_GlueShift);
    if (optimisation === 'sameFace') builder.SetGlue(BOPAlgo_GlueFull);
    builder.Build();
    using built = builder.Shape();
    builder.SimplifyResult(true, true, 1e-3);
    const combined = builder.Shape();
    return {
      shape: combined,
      isSimplified: !combined.IsSame(built),
      imagesOf(part) {
        using images = builder.Modified(part);
        return Array.from({ length: images.Size() }, () => {
          const image = images.First();
          images.RemoveFirst();
          return image;
        });
      },
      [Symbol.dispose]() {
        combined.delete();
        builder.delete();
      },
    };
  }

  function change(
    algorithm: 'BRepAlgoAPI_Fuse' | 'BRepAlgoAPI_Cut',
    shape: AnyShape,
    tool: TopoDS_Shape,
    options?: BooleanOperationOptions,
  ): AnyShape {
    const run = (solid: TopoDS_Shape) => combine(algorithm, [solid, tool], options);
    if (!options?.optimisation) return combineLocally(shape, tool, run);
    return castResult(run(shape.wrapped), [shape.wrapped, tool]);
  }

  function castResult(result: CombinedShape, inputs: readonly TopoDS_Shape[]): AnyShape {
    using combined = result;
    addCurvesAroundHoles(library, combined.shape, inputs);
    return cast(combined.shape);
  }

  function expectShape3D(shape: AnyShape, verb: string): Shape3D {
    if (isShape3D(shape)) return shape;
    throw new Error(`Could not ${verb} as a 3d shape`);
  }

  Object.assign(_3DShape.prototype, {
    fuse(this: Shape3D, other: Shape3D, options?: BooleanOperationOptions) {
      return expectShape3D(change('BRepAlgoAPI_Fuse', this, other.wrapped, options), 'fuse');
    },
    cut(this: Shape3D, tool: Shape3D, options?: BooleanOperationOptions) {
      return expectShape3D(change('BRepAlgoAPI_Cut', this, tool.wrapped, options), 'cut');
    },
    intersect(this: Shape3D, tool: AnyShape) {
      const inputs = [this.wrapped, tool.wrapped] as const;
      return expectShape3D(castResult(combine('BRepAlgoAPI_Common', inputs), inputs), 'intersect');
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
