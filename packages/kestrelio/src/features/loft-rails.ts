import { Spline } from '../curves/splines.ts';
import type { Shell } from '../bodies/shell.ts';
import { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { _crossing, _gordon, _stretch } from './gordon.ts';
import { _oneEdge } from './one-edge.ts';
import { _openCurve } from './profiles.ts';

/** Curves that a loft follows from section to section. */
export type Rails = Edge | Wire | Iterable<Edge | Wire>;

/** The sheet through open sections and the rails that cross them. Where no rail runs along its border, one is made. */
export function _railLoft(sections: readonly unknown[], rails: Rails): Shell {
  const given = rails instanceof Edge || rails instanceof Wire ? [rails] : [...rails];
  if (given.length === 0) throw new RangeError('loft: rails needs one curve or more');
  const across = sections.map((section) => {
    const curve = _openCurve(section);
    if (curve) return _oneEdge(curve, 'a section');
    throw new RangeError(
      'loft: rails takes open sections (edges or wires: a surface through them and the rails); closed sections along rails are not supported',
    );
  });
  const curves = given.map((rail) => _oneEdge(rail, 'a rail'));
  const size = Math.max(1, ...[...across, ...curves].map((curve) => curve.bbox().diagonal));
  const tolerance = 1e-6 * size;
  const [first] = across;
  const along = curves
    .map((rail, at) => betweenSections(rail, `loft: rail ${at + 1}`, across, tolerance))
    .map((rail, at) => ({
      rail,
      place: _crossing(first!, rail, tolerance, `loft: section 1 and rail ${at + 1}`),
    }))
    .toSorted((a, b) => a.place - b.place);
  const ordered = along.map(({ rail }) => rail);
  if (along[0]!.place > 1e-9) ordered.unshift(Spline(across.map(({ start }) => start)));
  if (along.at(-1)!.place < 0.999999999) ordered.push(Spline(across.map(({ end }) => end)));
  return _gordon(across, ordered, size, 'loft');
}

/** The stretch of a rail from the first section to the last. It must cross those between, too. */
function betweenSections(
  given: Edge,
  name: string,
  sections: readonly Edge[],
  tolerance: number,
): Edge {
  const crossings = sections.map((section, at) =>
    _crossing(given, section, tolerance, `${name} and section ${at + 1}`),
  );
  return _stretch(given, crossings[0]!, crossings.at(-1)!);
}
