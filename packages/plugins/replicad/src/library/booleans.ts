import {
  combineSolids,
  type BooleanKind,
  type CombinationSettings,
  type CombinedSolids,
  type OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { AnyShape, Blueprint, BooleanOperationOptions, Shape3D } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';
import { createLocalBooleans } from './local-booleans/local-booleans.ts';
import type { TopoDS_Shape } from './local-booleans/solid-faces.ts';
import { areApart, boxAround, type Box } from './shape-boxes.ts';
import { addCurvesAroundHoles, explore } from './subshapes.ts';

/**
 * Lets boolean operations leave their inputs as they are. The library's own let tolerances of the inputs grow, the more
 * the closer the solids come to touching. A solid that is kept from build to build then gives wrong results after some
 * hundred edits. Also, they compute everything twice.
 */
export function combineWithoutTraces(library: ReplicadLibrary): void {
  const { _3DShape, cast, getOC, isShape3D } = library;
  const combineLocally = createLocalBooleans(library);

  function combine(
    kind: BooleanKind,
    [shape, tool]: readonly [TopoDS_Shape, TopoDS_Shape],
    { optimisation, onlyOnce }: BooleanOperationOptions & CombinationSettings = {},
  ): CombinedSolids {
    const oc = getOC() as OpenCascadeInstance;
    const { BOPAlgo_GlueShift, BOPAlgo_GlueFull } = oc.BOPAlgo_GlueEnum;
    const glues = { none: undefined, commonFace: BOPAlgo_GlueShift, sameFace: BOPAlgo_GlueFull };
    const glue = glues[optimisation ?? 'none'];
    using pieces = new DisposableStack();
    const solids = kind === 'fuse' || glue !== undefined ? [tool] : piecesOf(tool, pieces);
    const combineWith = (tools: readonly TopoDS_Shape[], onlyIfCertain = false) =>
      combineSolids(oc, kind, shape, tools, {
        glue,
        // One after the other, several tools would leave only what all of them have in common.
        onlyOnce: onlyOnce || (kind === 'common' && tools.length > 1),
        onlyIfCertain,
        simplify: true,
      });
    const intersectSeveral = () => {
      try {
        return combineWith(solids, true);
      } catch {
        return combineWith(crossedBy(oc, shape, solids));
      }
    };
    const combined =
      kind === 'common' && solids.length > 1 ? intersectSeveral() : combineWith(solids);
    return withShape(combined);
  }

  const withShape = (combined: CombinedSolids): CombinedSolids => ({
    ...combined,
    [Symbol.dispose]() {
      combined.shape.delete(); // those who keep it have cast it
      combined[Symbol.dispose]();
    },
  });

  /**
   * The solids of an assembly, such as a circuit board with its sockets. OpenCascade takes those of one compound for solids
   * that lie apart, and where they touch, it leaves out some of them without a word.
   */
  function piecesOf(tool: TopoDS_Shape, owner: DisposableStack): readonly TopoDS_Shape[] {
    const solids = Array.from(explore(library, tool, 'solids'), (solid) =>
      owner.use(solid.Oriented(solid.Orientation())),
    );
    if (solids.length < 2) return [tool];
    const boxes = solids.map((solid) => boxAround(library, [solid]));
    const isTouched = (box: Box, index: number) =>
      boxes.slice(index + 1).some((other) => !areApart(box, other, 0));
    return boxes.some(isTouched) ? solids : [tool];
  }

  /**
   * The solids that have something in common with the shape. Where a case touches its circuit board, it takes long to tell
   * whether the result for all parts at once is right, and few of them are in the way. Where many are, they are all left in,
   * since asking takes long, too.
   */
  function crossedBy(
    oc: OpenCascadeInstance,
    shape: TopoDS_Shape,
    solids: readonly TopoDS_Shape[],
  ): readonly TopoDS_Shape[] {
    if (Array.from(explore(library, shape, 'solids')).length > 1) return solids; // it would be less sure
    const box = boxAround(library, [shape]);
    const crossed: TopoDS_Shape[] = [];
    for (const solid of solids) {
      if (crossed.length > solids.length / 10) return solids;
      if (!areApart(box, boxAround(library, [solid]), 0) && hasCommon(oc, shape, solid)) {
        crossed.push(solid);
      }
    }
    return crossed;
  }

  function hasCommon(oc: OpenCascadeInstance, shape: TopoDS_Shape, solid: TopoDS_Shape): boolean {
    try {
      using common = combineSolids(oc, 'common', shape, [solid], { onlyOnce: true });
      using result = common.shape;
      return explore(library, result, 'edges').some(() => true);
    } catch {
      return true; // it isn't sure
    }
  }

  /** Where the parts of an assembly overlap, OpenCascade fails to change them together. */
  function combineEach(
    kind: 'cut' | 'common',
    [shape, tool]: readonly [TopoDS_Shape, TopoDS_Shape],
  ): CombinedSolids | undefined {
    using owner = new DisposableStack();
    const parts = piecesOf(shape, owner);
    if (parts.length < 2) return undefined;
    const oc = getOC() as OpenCascadeInstance;
    using builder = new oc.TopoDS_Builder();
    const compound = new oc.TopoDS_Compound();
    builder.MakeCompound(compound);
    const results = parts.map((part) => combine(kind, [part, tool]));
    for (const result of results) {
      for (const solid of explore(library, result.shape, 'solids')) builder.Add(compound, solid);
    }
    return {
      shape: compound,
      isSimplified: results.some(({ isSimplified }) => isSimplified),
      imagesOf: (part) => results.flatMap(({ imagesOf }) => imagesOf(part)),
      [Symbol.dispose]() {
        compound.delete();
        for (const result of results) result[Symbol.dispose]();
      },
    };
  }

  /** Where the parts of an assembly overlap, OpenCascade joins them only one by one. */
  function joinEach(inputs: readonly [TopoDS_Shape, TopoDS_Shape]): CombinedSolids | undefined {
    using owner = new DisposableStack();
    const [first, ...others] = inputs.flatMap((input) => piecesOf(input, owner));
    if (others.length < 2) return undefined;
    const oc = getOC() as OpenCascadeInstance;
    return withShape(combineSolids(oc, 'fuse', first!, others, { simplify: true }));
  }

  function combineAll(
    kind: BooleanKind,
    inputs: readonly [TopoDS_Shape, TopoDS_Shape],
    settings?: CombinationSettings,
  ): CombinedSolids {
    try {
      return combine(kind, inputs, settings);
    } catch (error) {
      const each =
        !settings?.onlyOnce && (kind === 'fuse' ? joinEach(inputs) : combineEach(kind, inputs));
      if (!each) throw error;
      return each;
    }
  }

  function change(
    kind: BooleanKind,
    shape: AnyShape,
    tool: TopoDS_Shape,
    options?: BooleanOperationOptions,
  ): AnyShape {
    if (!options?.optimisation) {
      return combineLocally(shape, tool, (solid, settings) =>
        combineAll(kind, [solid, tool], settings),
      );
    }
    const inputs = [shape.wrapped, tool] as const;
    return castResult(combine(kind, inputs, options), inputs);
  }

  function castResult(result: CombinedSolids, inputs: readonly TopoDS_Shape[]): AnyShape {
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
      return expectShape3D(change('fuse', this, other.wrapped, options), 'fuse');
    },
    cut(this: Shape3D, tool: Shape3D, options?: BooleanOperationOptions) {
      return expectShape3D(change('cut', this, tool.wrapped, options), 'cut');
    },
    intersect(this: Shape3D, tool: AnyShape) {
      const inputs = [this.wrapped, tool.wrapped] as const;
      return expectShape3D(castResult(combineAll('common', inputs), inputs), 'intersect');
    },
  });

  const { punchHole } = library.Blueprint.prototype;
  Object.assign(library.Blueprint.prototype, {
    punchHole(this: Blueprint, ...[shape, ...hole]: Parameters<typeof punchHole>) {
      const { wrapped } = shape as AnyShape;
      wrapped.Locked(true); // OpenCascade changes nothing in a locked shape
      try {
        return punchHole.call(this, shape, ...hole);
      } finally {
        wrapped.Locked(false);
      }
    },
  });
}
