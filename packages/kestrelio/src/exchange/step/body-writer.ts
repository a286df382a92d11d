import type {
  BrepDump,
  BrepId,
  DumpFace,
  DumpLoop,
  DumpUse,
  KernelEdge,
  KernelFace,
  Rgb,
  SeamlessBall,
  SurfaceRecord,
} from '@zorlen/nurbs-kernel';
import { ext, k } from '../../kernel/module.ts';
import { type Vector, _vec } from '../../values/vector.ts';
import {
  type NormalAt,
  type WritableSurface,
  _bsplineCurve,
  _frameOf,
  _isWritable,
  _writeConic,
  _writeSurface,
} from './geometry-writer.ts';
import { _r, _refs, _s } from './literals.ts';
import type { _Writer } from './writer.ts';

/** A body has faces that STEP can't hold as they are. Its NURBS form can be written. */
export class _NeedsNurbs extends Error {
  override name = '_NeedsNurbs';
}

type EdgeUse = readonly [edge: number, forward: boolean];

/** Writes the exact boundary of one body. */
export class _BodyWriter {
  readonly w: _Writer;
  readonly dump: BrepDump;
  readonly kfaces: readonly KernelFace[];
  readonly kedges: readonly KernelEdge[];
  readonly faceColors: readonly (Rgb | null)[];
  readonly faceNames: readonly (string | null)[];
  /** The instances of each face. One between two cells has two. */
  readonly faceItems = new Map<number, number[]>();
  /** The number of the cell of each solid written. */
  readonly cells: number[] = [];
  readonly #vertexIds = new Map<number, number>();
  readonly #edgeIds = new Map<number, number>();

  constructor(w: _Writer, body: BrepId) {
    this.w = w;
    this.dump = ext.brep_dump(body, true);
    refuseInexact(this.dump.faces);
    this.kfaces = k.brep_faces(body);
    this.kedges = k.brep_edges(body);
    [this.faceColors, this.faceNames] = ext.face_attrs(body);
  }

  /** One solid for each cell. `names` holds names of their own. */
  solids(name: string, names: readonly (string | null)[] | null = null): number[] {
    const sides = Map.groupBy(
      this.dump.faces.flatMap(({ uses }, face) =>
        uses.map((use, at) => ({ face, shell: use.shell, inward: use, outward: uses[1 - at]! })),
      ),
      ({ shell }) => shell,
    );
    // A side's normal points into the space before it, here the material. Shells look out of what they enclose: the
    // outer one out of the solid, that of a cavity into the solid, which then uses it turned round.
    const writeShell = (shell: number, at: number) => {
      const faces = sides
        .get(shell)!
        .map(({ face, inward, outward }) => this.face(face, at === 0 ? outward : inward));
      return this.w.add(`CLOSED_SHELL('',${_refs(faces)})`);
    };
    const cells = this.dump.regions.filter((region) => !region.infinite && !region.void);
    return cells.flatMap(({ shells }, cell) => {
      const [outer, ...cavities] = shells.map(writeShell);
      if (outer === undefined) return [];
      this.cells.push(cell);
      const label = _s(names?.[cell] || name);
      if (cavities.length === 0) return [this.w.add(`MANIFOLD_SOLID_BREP(${label},#${outer})`)];
      const voids = cavities.map((shell) =>
        this.w.add(`ORIENTED_CLOSED_SHELL('',*,#${shell},.F.)`),
      );
      return [this.w.add(`BREP_WITH_VOIDS(${label},#${outer},${_refs(voids)})`)];
    });
  }

  /** The faces as a sheet; nothing for a body without any. */
  sheets(name: string): number[] {
    if (this.dump.faces.length === 0) return [];
    const faces = this.dump.faces.map(({ uses }, face) => this.face(face, uses[0]!));
    const shell = this.w.add(`OPEN_SHELL('',${_refs(faces)})`);
    return [this.w.add(`SHELL_BASED_SURFACE_MODEL(${_s(name)},(#${shell}))`)];
  }

  /** A face as seen from one of its sides. */
  face(index: number, use: DumpUse): number {
    const ball = ext.seamless_ball(this.kfaces[index]!);
    const [surface, isNatural] = this.surface(index, ball);
    const loops = ball ? loopsAround(ball, use.same) : use.loops;
    const bounds = loops.flatMap((loop) => {
      const written = this.#loops(loop);
      const kind = loop.outer && written.length === 1 ? 'FACE_OUTER_BOUND' : 'FACE_BOUND';
      return written.map((id) => this.w.add(`${kind}('',#${id},.T.)`));
    });
    const sense = use.same === isNatural ? '.T.' : '.F.';
    const name = _s(this.faceNames[index]);
    const item = this.w.add(`ADVANCED_FACE(${name},${_refs(bounds)},#${surface},${sense})`);
    this.faceItems.getOrInsertComputed(index, () => []).push(item);
    return item;
  }

  #loops({ edges, vertex }: DumpLoop): number[] {
    if (edges.length === 0 && vertex !== null) {
      return [this.w.add(`VERTEX_LOOP('',#${this.vertex(vertex)})`)];
    }
    return _simpleLoops(edges, this.dump.edges).map((loop) => {
      const oriented = loop.map(([edge, forward]) =>
        this.w.add(`ORIENTED_EDGE('',*,*,#${this.edge(edge)},${forward ? '.T.' : '.F.'})`),
      );
      return this.w.add(`EDGE_LOOP('',${_refs(oriented)})`);
    });
  }

  vertex(index: number): number {
    return this.#vertexIds.getOrInsertComputed(index, () =>
      this.w.add(`VERTEX_POINT('',#${this.w.point(this.dump.vertices[index]!)})`),
    );
  }

  edge(index: number): number {
    return this.#edgeIds.getOrInsertComputed(index, () => {
      const [curve, isAlong] = this.curve(index);
      const { v0, v1 } = this.dump.edges[index]!;
      const ends = `#${this.vertex(v0)},#${this.vertex(v1)}`;
      return this.w.add(`EDGE_CURVE('',${ends},#${curve},${isAlong ? '.T.' : '.F.'})`);
    });
  }

  /** The curve of an edge, and whether the edge runs along it. */
  curve(index: number): readonly [id: number, isAlong: boolean] {
    const { interval, ...edge } = this.dump.edges[index]!;
    const curve = edge.curve!;
    const own = k.edge_curve(this.kedges[index]!);
    switch (curve.kind) {
      case 'line': {
        const [from, to] = interval.map((t) => k.curve_evaluate(own, t));
        return [this.w.line(from!, to!), true];
      }
      case 'circle':
      case 'ellipse': {
        const { origin, z } = _frameOf(curve.placement);
        const [point, derivative] = ext.curve_eval(own, (interval[0] + interval[1]) / 2, 1);
        const forward = z.cross(_vec(point!).sub(origin));
        return [_writeConic(this.w, curve), forward.dot(derivative!) > 0];
      }
      case 'bspline':
        return [_bsplineCurve(this.w, curve), true];
    }
  }

  /** The surface of a face, and whether its normal in STEP is the one that it has in the kernel. */
  surface(index: number, ball: SeamlessBall | null): readonly [id: number, isNatural: boolean] {
    const { uv_domain, ...dumped } = this.dump.faces[index]!;
    const surface = ball ? turnedLike(ball, dumped.surface!) : dumped.surface!;
    const face = this.kfaces[index]!;
    const [u, v] = [0, 1].map((axis) => (uv_domain[0][axis]! + uv_domain[1][axis]!) / 2);
    const normal = _vec(k.face_normal_at_uv(face, u!, v!));
    const point = _vec(k.face_point_at_uv(face, u!, v!));
    if (surface.kind !== 'offset') {
      const [id, normalAt] = _writeSurface(this.w, surface as WritableSurface);
      return [id, isAgreeing(normalAt, point, normal)];
    }
    const [basis, normalAt] = _writeSurface(this.w, basisOf(surface, uv_domain)!);
    const isNatural = isAgreeing(normalAt, point.sub(normal.mul(surface.distance)), normal);
    const distance = isNatural ? surface.distance : -surface.distance;
    return [this.w.add(`OFFSET_SURFACE('',#${basis},${_r(distance)},.F.)`), isNatural];
  }
}

/** The rims of a face on a ball, as seen from one of its sides. */
const loopsAround = ({ rims }: SeamlessBall, isNatural: boolean): DumpLoop[] =>
  rims.map((rim) => ({
    edges: isNatural ? rim : rim.toReversed().map(([edge, forward]) => [edge, !forward]),
    outer: rims.length === 1,
    vertex: null,
  }));

function turnedLike({ axis, x }: SeamlessBall, surface: SurfaceRecord): SurfaceRecord {
  if (surface.kind !== 'sphere') return surface;
  return { ...surface, placement: { ...surface.placement, z_dir: axis, x_dir: x } };
}

const isAgreeing = (normalAt: NormalAt | null, point: Vector, normal: Vector): boolean =>
  normalAt === null || normalAt(point).dot(normal) > 0;

/**
 * A loop that passes a vertex twice, as the loops between those passes: where a hole touches the border of its face,
 * readers would take the one loop for open.
 */
export function _simpleLoops(
  loop: readonly EdgeUse[],
  edges: readonly { readonly v0: number; readonly v1: number }[],
): (readonly EdgeUse[])[] {
  const starts = loop.map(([edge, forward]) => edges[edge]![forward ? 'v0' : 'v1']);
  const isWhole =
    loop.length < 3 ||
    new Set(loop.map(([edge]) => edge)).size < loop.length ||
    loop.some(([edge]) => edges[edge]!.v0 === edges[edge]!.v1) ||
    new Set(starts).size === starts.length;
  if (isWhole) return [loop];
  const loops: EdgeUse[][] = [];
  const path: { readonly start: number; readonly use: EdgeUse }[] = [];
  for (const [at, use] of loop.entries()) {
    const start = starts[at]!;
    const before = path.findIndex((passed) => passed.start === start);
    if (before !== -1) loops.push(path.splice(before).map((passed) => passed.use));
    path.push({ start, use });
  }
  return [...loops, path.map(({ use }) => use)];
}

function refuseInexact(faces: readonly DumpFace[]): void {
  const reasons = faces.flatMap(
    ({ surface, uv_domain }) => reasonAgainst(surface!, uv_domain) ?? [],
  );
  if (reasons.length === 0) return;
  const distinct = [...new Set(reasons)].toSorted((a, b) => (a < b ? -1 : 1));
  const count = `${reasons.length} ${reasons.length === 1 ? 'face' : 'faces'}`;
  throw new _NeedsNurbs(`${count} on ${distinct.join('; ')}`);
}

/** Why STEP can't hold a face as it is. */
function reasonAgainst(surface: SurfaceRecord, domain: DumpFace['uv_domain']): string | null {
  if (surface.kind !== 'offset') {
    return _isWritable(surface) ? null : `a surface of kind '${surface.kind}'`;
  }
  if (basisOf(surface, domain)) return null;
  return _isWritable(surface.basis)
    ? 'an offset surface that reaches past its basis'
    : `an offset of a surface of kind '${surface.basis?.kind ?? 'unknown'}'`;
}

/** The surface to write for an offset one: it must reach as far as the face does. */
function basisOf(
  { basis, extended }: Extract<SurfaceRecord, { readonly kind: 'offset' }>,
  [[u0, v0], [u1, v1]]: DumpFace['uv_domain'],
): WritableSurface | undefined {
  return [basis, extended].filter(_isWritable).find(({ uv_domain: [low, high] }) => {
    const tolerance = 1e-9 * Math.max(1, high[0] - low[0], high[1] - low[1]);
    const holds = (from: number, to: number, axis: 0 | 1) =>
      low[axis] - tolerance <= from && to <= high[axis] + tolerance;
    return holds(u0, u1, 0) && holds(v0, v1, 1);
  });
}
