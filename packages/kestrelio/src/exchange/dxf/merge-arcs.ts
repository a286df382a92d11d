import type { ArcData, DxfEntity } from './entities.ts';

/** The entities of a loop, with arcs that continue each other on one circle made one. */
export function _mergeArcs(entities: readonly DxfEntity[]): DxfEntity[] {
  const kept: DxfEntity[] = [];
  for (const entity of entities) {
    const joined = _join(kept.at(-1), entity);
    if (joined) kept[kept.length - 1] = joined;
    else kept.push(entity);
  }
  const joined = kept.length > 1 ? _join(kept[0], kept.at(-1)!) : null;
  if (joined) {
    kept[0] = joined;
    kept.pop();
  }
  return kept.map((entity) => {
    if (entity.kind !== 'ARC' || !meets(entity.data.a0, entity.data.a1)) return entity;
    const { c, r } = entity.data;
    return { kind: 'CIRCLE', data: { c, r } };
  });
}

/** Both as one arc, or null where they aren't. */
function _join(kept: DxfEntity | undefined, next: DxfEntity): DxfEntity | null {
  if (kept?.kind !== 'ARC' || next.kind !== 'ARC' || !isOneCircle(kept.data, next.data))
    return null;
  const [a, b] = [kept.data, next.data];
  if (meets(a.a1, b.a0)) return { kind: 'ARC', data: { ...a, a1: b.a1 } };
  return meets(b.a1, a.a0) ? { kind: 'ARC', data: { ...a, a0: b.a0 } } : null;
}

function isOneCircle(a: ArcData, b: ArcData): boolean {
  const least = 1e-9 * Math.max(a.r, b.r);
  const apart = Math.hypot(a.c[0] - b.c[0], a.c[1] - b.c[1]);
  return Math.abs(a.r - b.r) <= least && apart <= least;
}

const meets = (a: number, b: number) => _angleGap(a, b) <= 1e-9;

/** Degrees between two directions, the short way round. */
export function _angleGap(a: number, b: number): number {
  const gap = Math.abs(a - b) % 360;
  return Math.min(gap, 360 - gap);
}
