import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { composed, identity, isRigid, similarityFactor, type Matrix } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import { planImage } from './affine.ts';
import { Body } from './body.ts';
import { buildBody } from './build.ts';
import { compoundOf, nativeMap } from './native-shapes.ts';
import { Prototype } from './prototype.ts';

/** A copy of the body under an affine map. Turned and shifted copies have their solid in common. */
export function transformed(oc: OpenCascadeInstance, body: Body, matrix: Matrix): Body {
  if (!matrix.every(Number.isFinite)) {
    throw invalidInput('the matrix has entries that are no numbers');
  }
  if (isRigid(matrix)) return body.moved(matrix);
  if (similarityFactor(matrix) !== undefined) return similar(oc, body, matrix);
  return buildBody(oc, planImage(body.data, matrix), { ...body.marks, tags: body.tags });
}

/** A copy of the body whose curves and surfaces are NURBS. */
export function toNurbs(oc: OpenCascadeInstance, body: Body): Body {
  const plan = planImage(body.data, identity, { everything: true });
  return buildBody(oc, plan, { ...body.marks, tags: body.tags });
}

/** Mirrored and uniformly scaled bodies keep the kinds of their surfaces, and the order of their items. */
function similar(oc: OpenCascadeInstance, body: Body, matrix: Matrix): Body {
  const { prototype, placement } = body;
  using map = nativeMap(oc, composed(matrix, placement));
  using stack = new DisposableStack();
  // A face that is mirrored by itself would come out with its back to the front.
  const isFace = prototype.shape.ShapeType() === oc.TopAbs_ShapeEnum.TopAbs_FACE;
  const shape = isFace
    ? stack.adopt(compoundOf(oc, [prototype.shape]), (whole) => whole.delete())
    : prototype.shape;
  using maker = new oc.BRepBuilderAPI_Transform(shape, map, true, false);
  return new Body(new Prototype(oc, maker.Shape()), identity, body.marks);
}
