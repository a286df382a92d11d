import { type Complex, cis, dot, minBy, pymod } from './complex.ts';
import { GeometryError } from './geometry-error.ts';
import type { Loop } from './pieces.ts';
import { Arc2, Line2, type Seg, describe } from './segments.ts';

const TURN = 2 * Math.PI;

/** A point, or an arc as it is seen from outside: what a hull can rest on. */
export class _Site {
  readonly c: Complex;
  readonly r: number;
  /** The first direction from the centre that it reaches out in, and how far counterclockwise it does. */
  readonly lo: number;
  readonly span: number;

  constructor(c: Complex, r = 0, lo = 0, span = TURN) {
    this.c = c;
    this.r = r;
    this.lo = lo;
    this.span = span;
  }

  covers(phi: number): boolean {
    if (this.r === 0 || this.span >= TURN - 1e-12) return true;
    return pymod(phi - this.lo, TURN) <= this.span + 1e-12;
  }

  /** How far it reaches in a direction. */
  support(phi: number): number {
    return dot(this.c, cis(phi)) + this.r;
  }

  /** Where it reaches that far. */
  point(phi: number): Complex {
    return this.c.add(cis(phi).scale(this.r));
  }
}

export function hullSites(segs: readonly Seg[]): _Site[] {
  return segs.flatMap((s) => {
    if (s instanceof Line2) return [new _Site(s.start), new _Site(s.end)];
    if (!(s instanceof Arc2)) {
      throw new GeometryError(
        `${describe(s)} is neither a line nor a circular arc; Hull works on points, lines and arcs (for a convex outline of other curves, hull points along them)`,
      );
    }
    const arc = s.sweep > 0 ? s : s.reversed();
    const ends = s.closed ? [] : [new _Site(arc.start), new _Site(arc.end)];
    return [...ends, new _Site(s.c, s.r, pymod(arc.a0, TURN), Math.min(Math.abs(s.sweep), TURN))];
  });
}

/** The first direction after `phi` in which b begins to reach farther than a, counterclockwise; null where it never does. */
export function _transition(a: _Site, b: _Site, phi: number): number | null {
  const d = b.c.sub(a.c);
  if (d.abs() < 1e-14) return null;
  const ratio = (a.r - b.r) / d.abs();
  if (ratio >= 0.999999999999 || ratio < -1.000000001) return null;
  const start = d.phase() - Math.acos(Math.min(1, Math.max(-1, ratio)));
  const delta = pymod(start - phi, TURN);
  return phi + (delta < 1e-12 ? TURN : delta);
}

/** While the outline turns through these directions, it rests on the site. */
interface Rest {
  readonly site: _Site;
  from: number;
  to: number;
}

/** The outline around the sites. It turns once around, and rests on the site that reaches farthest. */
export function convexHull(sites: readonly _Site[], tol: number): Loop {
  const rests: Rest[] = [];
  let phi = 0;
  while (phi < TURN) {
    const site = farthest(sites, phi + JUST_AFTER, tol);
    const to = Math.min(TURN, nextChange(site, sites, phi + JUST_AFTER, tol));
    const last = rests.at(-1);
    if (last?.site === site) last.to = to;
    else rests.push({ site, from: phi, to });
    phi = to;
  }
  const [first, last] = [rests[0]!, rests.at(-1)!];
  if (first !== last && first.site === last.site) {
    first.from = last.from - TURN;
    rests.pop();
  }
  return rests.flatMap(({ site, from, to }, i): Seg[] => {
    const next = rests[(i + 1) % rests.length]!;
    const [leave, arrive] = [site.point(to), next.site.point(next.from)];
    return [
      ...(site.r > 0 ? [new Arc2(site.c, site.r, from, to - from)] : []),
      ...(arrive.sub(leave).abs() > tol ? [new Line2(leave, arrive)] : []),
    ];
  });
}

// Radians past a change, where the next site is ahead already.
const JUST_AFTER = 1e-9;

/** The next direction in which another site may take over: it overtakes this one, or an arc begins or ends. */
function nextChange(site: _Site, sites: readonly _Site[], phi: number, tol: number): number {
  const after = (angle: number) => {
    const delta = pymod(angle - phi, TURN);
    return phi + (delta < 1e-12 ? TURN : delta);
  };
  const isPartial = ({ r, span }: _Site) => r > 0 && span < TURN - 1e-12;
  let next = isPartial(site) ? after(site.lo + site.span) : Infinity;
  for (const other of sites) {
    if (other === site) continue;
    const overtaking = _transition(site, other, phi);
    if (overtaking !== null && overtaking < next && other.covers(overtaking)) next = overtaking;
    if (!isPartial(other)) continue;
    const start = after(other.lo);
    if (start < next && other.support(start) >= site.support(start) - tol) next = start;
  }
  return next;
}

/** Of sites that reach equally far, an arc goes before its own ends, and then the one that is getting ahead. */
function farthest(sites: readonly _Site[], phi: number, tol: number): _Site {
  const reaching = sites.filter((site) => site.covers(phi));
  const most = reaching.reduce((reach, site) => Math.max(reach, site.support(phi)), -Infinity);
  const equal = reaching.filter((site) => site.support(phi) >= most - tol * 1e-3);
  const widest = equal.reduce((r, site) => Math.max(r, site.r), 0);
  const onward = cis(phi + Math.PI / 2);
  return minBy(
    equal.filter(({ r }) => r >= widest - tol),
    ({ c }) => -dot(c, onward),
  );
}
