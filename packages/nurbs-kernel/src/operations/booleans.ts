import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { createBody, type Body } from '../bodies/body.ts';
import { descentThrough } from '../bodies/history.ts';
import { freeBody } from '../bodies/lending.ts';
import { measurePrototype } from '../bodies/measure.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { withShapeList } from '../bodies/shape-lists.ts';
import { type BrepId, enumerations } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { withSeamsTurned } from './seam-turned.ts';

const { BooleanOp } = enumerations;

export interface BooleanCalls {
  /** The target's result: a new body in place of the target, which is freed with the tool. On failure both stay. */
  boolean(target: BrepId, tool: BrepId, operation: number): BrepId;
  /**
   * A new body whose rings, balls and pipes have their seams elsewhere, by degrees about their axes. Where a Boolean loses
   * its way at a seam, it may succeed so.
   */
  turn_seams(brep: BrepId, angle: number): BrepId;
}

export function booleanCalls(kernel: Kernel): BooleanCalls {
  const { oc, bodies } = kernel;
  return {
    boolean(targetId, toolId, operation) {
      if (targetId === toolId) throw invalidInput('a body is not combined with itself');
      const [target, tool] = [bodies.get(targetId), bodies.get(toolId)];
      const result = bodies.add(combine(oc, target, tool, operation));
      for (const [id, body] of [
        [targetId, target],
        [toolId, tool],
      ] as const) {
        bodies.delete(id);
        freeBody(kernel, body);
      }
      return result;
    },
    turn_seams: (id, angle) =>
      bodies.add(withSeamsTurned(oc, bodies.get(id), (angle * Math.PI) / 180)),
  };
}

/** The target with the tool added, taken away or in common; or both as cells that share faces. */
export function combine(
  oc: OpenCascadeInstance,
  target: Body,
  tool: Body,
  operation: number,
): Body {
  if (operation !== BooleanOp.MERGE) return combineAndSimplify(oc, target, tool, operation);
  const own = tool.duplicate(); // OpenCascade refuses a shape that is there twice, as when a part meets its copy
  try {
    using algorithm = run(oc, target, own, operation);
    const result = createBody(oc, cellsOf(oc, algorithm.Shape()));
    result.marks = descentThrough(algorithm, [target, own], result);
    return result;
  } finally {
    own.release();
  }
}

/**
 * Combines two bodies, and makes one of faces that continue each other, and of edges. Where a ball or a ring is cut,
 * OpenCascade may join the pieces of its seams to nonsense: of 25 rings cut by rings, 13 came out inside out. So these
 * are compared with the result as it was before, and less is joined where they differ.
 */
function combineAndSimplify(
  oc: OpenCascadeInstance,
  target: Body,
  tool: Body,
  operation: number,
): Body {
  const needsProof = [target, tool].some(hasSeamsBothWays);
  for (const joined of ['faces and edges', 'faces', 'nothing'] as const) {
    // Joining writes into the edges that went in, and copies of a body have theirs in common.
    const sources = [target.duplicate(), tool.duplicate()] as const;
    try {
      using algorithm = run(oc, ...sources, operation);
      const volume = needsProof ? volumeBefore(oc, algorithm) : undefined;
      if (joined !== 'nothing') {
        algorithm.SimplifyResult(joined === 'faces and edges', true, ANGULAR_TOLERANCE);
      }
      const result = createBody(oc, algorithm.Shape());
      if (volume === undefined || isAbout(volumeOf(result), volume) || joined === 'nothing') {
        result.marks = descentThrough(algorithm, sources, result);
        return result;
      }
      result.release();
    } finally {
      for (const source of sources) source.release();
    }
  }
  throw noResult('the two bodies do not combine');
}

const hasSeamsBothWays = ({ prototype }: Body): boolean =>
  prototype.data.faces.some(({ surface: { kind } }) => kind === 'sphere' || kind === 'torus');

const PROOF_ACCURACY = 1e-5;

const volumeOf = ({ prototype }: Body) => measurePrototype(prototype, PROOF_ACCURACY).volume;

const isAbout = (volume: number, expected: number) =>
  Math.abs(volume - expected) <= 10 * PROOF_ACCURACY * Math.abs(expected);

function volumeBefore(oc: OpenCascadeInstance, algorithm: Algorithm): number {
  const plain = createBody(oc, algorithm.Shape());
  const volume = volumeOf(plain);
  plain.release();
  return volume;
}

type Algorithm = ReturnType<typeof createAlgorithm>;

function run(oc: OpenCascadeInstance, target: Body, tool: Body, operation: number): Algorithm {
  const algorithm = createAlgorithm(oc, operation);
  const shapes = [target.shape, tool.shape];
  if (algorithm instanceof oc.BRepAlgoAPI_BooleanOperation) {
    withShapeList(oc, shapes.splice(1), (tools) => algorithm.SetTools(tools));
  }
  withShapeList(oc, shapes, (targets) => algorithm.SetArguments(targets));
  algorithm.SetNonDestructive(true); // copies of a body have their solid in common
  using progress = new oc.Message_ProgressRange();
  algorithm.Build(progress);
  if (algorithm.IsDone() && !algorithm.HasErrors()) return algorithm;
  algorithm.delete();
  throw noResult('the two bodies do not combine');
}

/** Each cell once: operands that were merged already come back whole, beside cells that they have in common. */
function cellsOf(oc: OpenCascadeInstance, merged: TopoDS_Shape): TopoDS_Shape {
  using cells = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(merged, oc.TopAbs_ShapeEnum.TopAbs_SOLID, cells);
  if (cells.Extent() === 0) return merged; // sheets alone
  const shape = compoundOf(
    oc,
    Array.from({ length: cells.Extent() }, (_, index) => cells.FindKey(index + 1)),
  );
  merged.delete();
  return shape;
}

/** Radians between the normals of faces that become one. */
const ANGULAR_TOLERANCE = 1e-9;

function createAlgorithm(oc: OpenCascadeInstance, operation: number) {
  switch (operation) {
    case BooleanOp.UNION:
      return new oc.BRepAlgoAPI_Fuse();
    case BooleanOp.INTERSECTION:
      return new oc.BRepAlgoAPI_Common();
    case BooleanOp.DIFFERENCE:
      return new oc.BRepAlgoAPI_Cut();
    case BooleanOp.MERGE:
      return new oc.BRepAlgoAPI_BuilderAlgo();
    default:
      throw invalidInput(`there is no Boolean operation ${operation}`);
  }
}
