/*
 * Makes the same cylinder twice, once through OpenCascade and read by `Prototype`, once by
 * `cylinderData`, and expects equal data after rounding.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { Prototype } from '../bodies/prototype.ts';
import { cylinderData } from './cylinder-data.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

test('a cylinder is known as it would be read', () => {
  using origin = new oc.gp_Pnt(1, -2, 3);
  using up = new oc.gp_Dir(0, 0, 1);
  using right = new oc.gp_Dir(1, 0, 0);
  using axes = new oc.gp_Ax2(origin, up, right);
  using maker = new oc.BRepPrimAPI_MakeCylinder(axes, 0.75, 10);
  const read = new Prototype(oc, maker.Shape());
  expect(rounded(cylinderData([1, -2, 3], 0.75, 10))).toEqual(rounded(read.data));
  // `read` isn't held by `using`, so it is released by hand, after its data has been compared.
  read.release();
});

/** The text that is read has 15 digits, and zeros of either sign. */
function rounded(value: unknown): unknown {
  return JSON.parse(
    JSON.stringify(value, (_, part: unknown) => {
      if (typeof part !== 'number') return part;
      // JSON would write infinities as null, so they become strings and keep their sign. At 12
      // decimals 2π and 6.28318530717959 both give 6.28318530718.
      return Number.isFinite(part) ? Math.round(part * 1e12) / 1e12 + 0 : String(part);
    }),
  );
}
