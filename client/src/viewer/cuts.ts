import type { CutPlane, ViewCut } from '@zorlen/workbench';
import { MathUtils, Plane, Vector3 } from 'three';
import type { Cut } from '../geometry/cuts.ts';

const axes = {
  x: new Vector3(1, 0, 0),
  y: new Vector3(0, 1, 0),
  z: new Vector3(0, 0, 1),
} as const;
const acrossPlane: Readonly<Record<CutPlane, keyof typeof axes>> = { yz: 'x', xz: 'y', xy: 'z' };
/** The axis from which angles around another one are counted, towards the third. */
const angleBegin = { x: 'y', y: 'z', z: 'x' } as const;

/** A saved cut, as the 3D view makes it. */
export function toCuts(cut: ViewCut): Cut[] {
  if (cut.kind === 'plane') {
    const side = cut.isFlipped ? 1 : -1;
    const normal = axes[acrossPlane[cut.plane]].clone().multiplyScalar(side);
    return [[new Plane(normal, -side * cut.offset)]];
  }
  const { axis, startDegrees, sweepDegrees } = cut;
  const sweep = Math.min(Math.abs(sweepDegrees), 360);
  const start = sweepDegrees < 0 ? startDegrees - sweep : startDegrees;
  if (sweep === 0) return [];
  /** Returns the direction square to the half-plane at an angle, towards larger angles. */
  const onwards = (degrees: number) =>
    axes[angleBegin[axis]].clone().applyAxisAngle(axes[axis], MathUtils.degToRad(degrees + 90));
  const before = new Plane(onwards(start).negate());
  const after = new Plane(onwards(start + sweep));
  return sweep > 180 ? [[before], [after]] : [[before, after]];
}
