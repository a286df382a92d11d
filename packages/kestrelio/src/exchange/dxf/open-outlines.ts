/*
 * Warns how many chains stayed open and, where two of their ends nearly meet, how small the
 * smallest such gap is. Gaps within the tolerance are passed over, since raising it isn't what
 * they need.
 */
import { _warn } from '../../kernel/warnings.ts';
import { _formatG } from '../../values/text.ts';
import { endOf, startOf } from './curve-record.ts';
import type { Prepared } from './prepare.ts';
import { distance } from './twins.ts';

const MAX_LOOSE_ENDS = 500; // each is compared with all others
const NEAR = 100; // tolerances: what lies farther apart was hardly meant to meet

/** Warns of chains that bound nothing. */
export function tellOfOpenChains([curves, chains, , , tolerance]: Prepared, what: string): void {
  const open = chains.filter(({ closed }) => !closed);
  if (open.length === 0) return;
  // Each chain has two ends, so half the limit is taken in chains.
  const looseEnds = open.slice(0, MAX_LOOSE_ENDS / 2).flatMap(({ curves: own }) => {
    // A reversed curve runs against its chain, so the chain begins at that curve's end.
    const [first, firstReversed] = own[0]!;
    const [last, lastReversed] = own.at(-1)!;
    return [
      (firstReversed ? endOf : startOf)(curves[first]!),
      (lastReversed ? startOf : endOf)(curves[last]!),
    ];
  });
  const gaps = looseEnds
    .flatMap((end, at) => looseEnds.slice(at + 1).map((other) => distance(end, other)))
    .filter((gap) => gap > tolerance && gap <= NEAR * tolerance);
  // Without gaps this stays Infinity, and the hint that would show it is dropped.
  const nearest = gaps.reduce((least, gap) => Math.min(least, gap), Infinity);
  const outlines = open.length === 1 ? 'outline that is' : 'outlines that are';
  const hint =
    gaps.length > 0
      ? `; some ends are only ${_formatG(nearest, 3)} mm apart, so pass a tolerance above that to join them`
      : '';
  _warn(`${what}: left out ${open.length} ${outlines} not closed${hint}`);
}
