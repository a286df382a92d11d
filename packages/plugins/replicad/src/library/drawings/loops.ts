import type { Blueprint, Curve2D } from 'replicad';

/** A curve that was put in, or a part of it. */
export interface Source {
  readonly outline: Blueprint;
  readonly curve: Curve2D;
  readonly isWhole: boolean;
  /** Which of two drawings it belongs to. */
  readonly drawing: number;
  /** Its place among all curves. */
  readonly place: number;
}

/** A side of an area, which lies on its left. */
export interface Side {
  /** The corners that it leads from and to. */
  readonly from: number;
  readonly to: number;
  readonly source: Source | undefined;
  /** Whether it leads against its source's direction. */
  readonly isReversed: boolean;
  readonly curve: Curve2D;
}

export interface Loop {
  readonly sides: readonly Side[];
  /** Whether it comes to its first corner again on its way. */
  readonly touchesItself: boolean;
}

/**
 * Puts the sides of an area in the order in which a pen draws them. Where two wires touch, the pen goes on along the other
 * one, and begins there: OpenCascade can't work with a solid whose walls touch otherwise. Only where a wire turns back on
 * itself does the pen stay on it, since it can end before it gets there.
 */
export function chainSides(
  wires: readonly (readonly Side[])[],
  turnsBack: (side: Side, next: Side) => boolean,
): Loop[] {
  const wireOf = new Map(wires.flatMap((wire) => wire.map((side) => [side, wire])));
  const leaving = Map.groupBy(wireOf.keys(), ({ from }) => from);
  const entering = Map.groupBy(wireOf.keys(), ({ to }) => to);
  const left = new Set(wireOf.keys());
  const staysOnWires = (corner: number) =>
    leaving.get(corner)!.length > 1 &&
    entering
      .get(corner)!
      .some((side) =>
        leaving
          .get(corner)!
          .some((next) => wireOf.get(next) === wireOf.get(side) && turnsBack(side, next)),
      );
  const loops: Loop[] = [];
  for (const first of left) {
    const sides: Side[] = [];
    for (let side = first; left.delete(side);) {
      sides.push(side);
      const next = leaving.get(side.to)!;
      const isOnWire = (other: Side) => wireOf.get(other) === wireOf.get(side);
      const own = next.findIndex(isOnWire);
      side = next[staysOnWires(side.to) ? own : (own + 1) % next.length]!;
    }
    const contact = sides.findIndex(({ from }) => leaving.get(from)!.length > 1);
    loops.push({ sides: beginAt(sides, Math.max(contact, 0)), touchesItself: contact >= 0 });
  }
  return loops;
}

/**
 * Lets an outline begin and run as the library itself has it, since models pick edges by their numbers: along the first
 * drawing, from the first place where that meets the second one. Holes follow the second one.
 */
export function beginAsDrawn(sides: readonly Side[], isHole: boolean): readonly Side[] {
  const isLeading = ({ source }: Side) => !source?.drawing !== isHole;
  const directed = sides.find(isLeading)?.isReversed ? turnRound(sides) : sides;
  const crossings = directed.flatMap((side, index) => {
    const pair = [side, directed.at(index - 1)!];
    if (!isLeading(side)) pair.reverse();
    const [own, other] = pair.map(({ source }) => source?.place ?? 0) as [number, number];
    return isLeading(pair[0]!) === isLeading(pair[1]!) ? [] : [{ index, own, other }];
  });
  const first = crossings.toSorted((a, b) => a.own - b.own || a.other - b.other)[0];
  if (!first) return directed;
  const { isReversed } = directed[first.index]!;
  const start = isReversed ? crossings[(crossings.indexOf(first) + 1) % crossings.length]! : first;
  return beginAt(directed, start.index);
}

const beginAt = (sides: readonly Side[], index: number) => [
  ...sides.slice(index),
  ...sides.slice(0, index),
];

const turnRound = (sides: readonly Side[]) =>
  sides.toReversed().map((side) => ({ ...side, isReversed: !side.isReversed }));
