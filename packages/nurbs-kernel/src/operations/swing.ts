import { createBody } from '../bodies/body.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { patchOf } from '../bodies/patch.ts';
import type { BrepId, CurveId } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import { nurbsFormOf } from '../curves/nurbs-form.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import type { Vector } from '../vectors.ts';

/** What a profile sweeps around the z axis while its distance from there follows an outline. */
export interface SwingCalls {
  /**
   * A new sheet of the faces that curves in the xz plane sweep around the z axis, along an outline in the xy plane. A
   * point of theirs follows the outline when its x is the reach, and a smaller or larger one like it otherwise.
   */
  swing_curves(profile: readonly CurveId[], outline: readonly CurveId[], reach: number): BrepId;
}

export function swingCalls({ oc, bodies, curves }: Kernel): SwingCalls {
  return {
    swing_curves(profile, outline, reach) {
      if (!(reach > 0)) throw invalidInput('the outline must have a reach');
      using stack = new DisposableStack();
      const faces = profile.flatMap((height) =>
        outline.map((around) => {
          const surface = swungSurface(curves.get(around), curves.get(height), reach);
          const face = patchOf(oc, surface, surface.u, surface.v);
          return stack.adopt(face, (made) => made.release());
        }),
      );
      return bodies.add(
        createBody(
          oc,
          compoundOf(
            oc,
            faces.map(({ shape }) => shape),
          ),
        ),
      );
    },
  };
}

/**
 * The exact surface: its poles are products of those of both curves. u runs along the outline, and v along the profile.
 */
function swungSurface(outline: Curve, profile: Curve, reach: number): BsplineSurface {
  const [around, upward] = [nurbsFormOf(outline), nurbsFormOf(profile)];
  const poles = around.poles.flatMap(([x, y]) =>
    upward.poles.map(([away, , height]): Vector => [
      (away * x) / reach,
      (away * y) / reach,
      height,
    ]),
  );
  const isRational = around.weights || upward.weights;
  const weightsOf = ({ poles: of, weights }: typeof around) => weights ?? of.map(() => 1);
  return {
    kind: 'bspline',
    degreeU: around.degree,
    degreeV: upward.degree,
    knotsU: around.knots,
    knotsV: upward.knots,
    poles,
    weights: isRational
      ? weightsOf(around).flatMap((a) => weightsOf(upward).map((b) => a * b))
      : null,
    periodicU: false,
    periodicV: false,
    u: [around.from, around.to],
    v: [upward.from, upward.to],
  };
}
