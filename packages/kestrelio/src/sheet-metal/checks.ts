import { ModelingError } from '../kernel/errors.ts';
import { tessellate } from '../meshes/tessellation.ts';
import type { Part } from '../bodies/part.ts';
import type { Axis } from '../values/axis.ts';
import { _formatG } from '../values/text.ts';
import { _tol } from './sheet-planes.ts';

const RELIEF_NOTE =
  ' The sheet next to a partial bend must be cut free (relief cuts) so that only the bent strip connects the two sides.';

export const _reliefNote = (partial: boolean): string => (partial ? RELIEF_NOTE : '');

/**
 * Refuses a folded part that isn't what folding `before` makes. `strip` is the area of the flat strip that became the
 * bend, and `hint` the advice that every message ends with.
 */
export function _checkBendResult(
  result: Part,
  before: Part,
  what: string,
  strip: number,
  radius: number,
  thickness: number,
  kFactor: number,
  axis: Axis,
  partial: boolean,
  hint: string,
): void {
  const note = _reliefNote(partial);
  const problem = result._solidProblem();
  if (problem !== null) {
    throw new ModelingError(
      `${what}: the result is not a valid solid (${problem}); ${hint}.${note}`,
    );
  }
  const tol = _tol(result);
  const radii = result.faces().flatMap((face) => {
    if (face.geomType !== 'cylinder') return [];
    const { origin, direction } = face.axis;
    const isCoaxial =
      direction.cross(axis.direction).length <= 1e-6 && axis.distanceTo(origin) <= tol;
    return isCoaxial ? [face.radius] : [];
  });
  const hasRadius = (wanted: number) => radii.some((one) => Math.abs(one - wanted) <= tol);
  if (!hasRadius(radius) || !hasRadius(radius + thickness)) {
    throw new ModelingError(
      `${what}: the kernel did not build exact bend faces (cylinders of radius ${_formatG(radius)} and ${_formatG(radius + thickness)}); ${hint}`,
    );
  }
  const { volume } = before._props();
  const gain = (strip * thickness ** 2 * (0.5 - kFactor)) / (radius + kFactor * thickness);
  if (!_volumeAgrees(result, volume + gain, volume)) {
    const [found, expected] = [result._props().volume, volume + gain].map((one) =>
      _formatG(one, 9),
    );
    throw new ModelingError(
      `${what}: the result has the volume ${found}, expected ${expected} for the material in the bend zone; ${hint}.${note}`,
    );
  }
}

/** Whether a part has the expected volume, as exactly as that can be told; `scale` is a volume of its size. */
export function _volumeAgrees(result: Part, expected: number, scale: number): boolean {
  const slack = 1e-6 * scale;
  if (Math.abs(result._props().volume - expected) <= slack) return true;
  const faces = result.faces();
  if (!faces.some((face) => face.geomType === 'bspline')) return false;
  // Fitted faces don't quite meet their neighbours, so the integral is uncertain. Triangles close up.
  const tolerance = 1e-4 * Math.max(1, result.bbox().diagonal);
  using mesh = tessellate(result, tolerance);
  const curved = faces.reduce((sum, face) => (face.isPlanar ? sum : sum + face.area), 0);
  return Math.abs(mesh.volume - expected) <= curved * tolerance + slack;
}
