import { type Complex, cross, dot, minBy } from './complex.ts';
import type { Seg } from './segments.ts';

/** A piece of an outline, with the numbers of the places that it joins. */
interface Stretch {
  readonly s: Seg;
  readonly from: number;
  readonly to: number;
}

/** The closed loops that stretches make end to end. Where several go on from a place, the one farthest to the left does. */
export function joined(segs: readonly Seg[], tol: number): Seg[][] {
  const places = numbersOf(
    segs.flatMap(({ start, end }) => [start, end]),
    tol,
  );
  const stretches = segs
    .map((s, i): Stretch => ({ s, from: places[2 * i]!, to: places[2 * i + 1]! }))
    .filter(({ s, from, to }) => from !== to || s.length > 4 * tol);
  const open = withoutDeadEnds(stretches);
  const leaving = Map.groupBy(open, ({ from }) => from);
  const loops: Seg[][] = [];
  for (const first of open) {
    const path = [first];
    open.delete(first);
    while (path.length > 0) {
      const last = path.at(-1)!;
      const start = path.findIndex(({ from }) => from === last.to);
      if (start >= 0) {
        loops.push(path.splice(start).map(({ s }) => s));
        continue;
      }
      const onward = leaving.get(last.to)!.filter((one) => open.has(one));
      if (onward.length === 0) break;
      const next = onward.length === 1 ? onward[0]! : leftmost(last.s, onward);
      open.delete(next);
      path.push(next);
    }
  }
  return loops;
}

/**
 * What leads nowhere is no outline. It remains where lines part at so small an angle that a place beside them
 * can't be told from one on them.
 */
function withoutDeadEnds(stretches: readonly Stretch[]): Set<Stretch> {
  const kept = new Set(stretches);
  const arriving = Map.groupBy(stretches, ({ to }) => to);
  const leaving = Map.groupBy(stretches, ({ from }) => from);
  const isOpen = (others: readonly Stretch[] | undefined) =>
    others?.some((other) => kept.has(other)) ?? false;
  const unsure = [...stretches];
  for (let one = unsure.pop(); one; one = unsure.pop()) {
    if (!kept.has(one) || (isOpen(arriving.get(one.from)) && isOpen(leaving.get(one.to)))) continue;
    kept.delete(one);
    unsure.push(...(leaving.get(one.to) ?? []), ...(arriving.get(one.from) ?? []));
  }
  return kept;
}

/** Lines and arcs may leave a place in the same direction, so that a little way along them decides. */
function leftmost(s: Seg, onward: readonly Stretch[]): Stretch {
  const step = Math.min(s.length, ...onward.map((one) => one.s.length)) / 4;
  const before = s.end.sub(s.at(s.length - step));
  const angleTo = ({ s: other }: Stretch) => {
    const after = other.at(step).sub(other.start);
    return Math.atan2(cross(before, after), dot(before, after));
  };
  return minBy(onward, (one) => -angleTo(one));
}

/** A number for each point. Points within the tolerance of each other have the same one. */
function numbersOf(points: readonly Complex[], tol: number): number[] {
  const numbers = points.map(() => -1);
  const order = [...points.keys()].toSorted((a, b) => points[a]!.re - points[b]!.re);
  for (const [at, i] of order.entries()) {
    if (numbers[i]! >= 0) continue;
    const point = points[i]!;
    for (let next = at; next < order.length; next += 1) {
      const j = order[next]!;
      if (points[j]!.re - point.re > tol) break;
      if (numbers[j]! < 0 && points[j]!.sub(point).abs() <= tol) numbers[j] = i;
    }
  }
  return numbers;
}
