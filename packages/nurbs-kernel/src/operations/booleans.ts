import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { createBody, type Body } from '../bodies/body.ts';
import { descentThrough } from '../bodies/history.ts';
import { freeBody } from '../bodies/lending.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { withShapeList } from '../bodies/shape-lists.ts';
import { enumerations, type BooleanCalls } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';

const { BooleanOp } = enumerations;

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
  };
}

/** The target with the tool added, taken away or in common; or both as cells that share faces. */
export function combine(
  oc: OpenCascadeInstance,
  target: Body,
  tool: Body,
  operation: number,
): Body {
  using algorithm = createAlgorithm(oc, operation);
  const shapes = [target.shape, tool.shape];
  if (algorithm instanceof oc.BRepAlgoAPI_BooleanOperation) {
    withShapeList(oc, shapes.splice(1), (tools) => algorithm.SetTools(tools));
  }
  withShapeList(oc, shapes, (targets) => algorithm.SetArguments(targets));
  algorithm.SetNonDestructive(true); // copies of a body have their solid in common
  using progress = new oc.Message_ProgressRange();
  algorithm.Build(progress);
  if (!algorithm.IsDone() || algorithm.HasErrors()) throw noResult('the two bodies do not combine');
  if (operation !== BooleanOp.MERGE) algorithm.SimplifyResult(true, true, ANGULAR_TOLERANCE);
  const shape = algorithm.Shape();
  const result = createBody(oc, operation === BooleanOp.MERGE ? cellsOf(oc, shape) : shape);
  result.marks = descentThrough(algorithm, [target, tool], result);
  return result;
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
