import type { BrepId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { BrepHandle } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _keywordOnly, _opts, declareOptions } from '../kernel/options.ts';
import { Edge } from './edge.ts';
import { type EdgesOptions, Face } from './face.ts';
import { type Matrix, productOf, uniformScaleOf } from '../values/matrices.ts';
import { type ShapeList, _list } from './shape-list.ts';
import { Shape } from './shape.ts';
import { Vertex } from './vertex.ts';
import { BoundBox } from '../values/box.ts';
import type { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';

declareOptions<EdgesOptions>('_Body.edges', 0, ['seams']);

export interface BodyAttributes {
  name?: string | null;
  /** A colour's name, a text such as "#4682b4", or its red, green and blue. */
  color?: unknown;
}

/** What a body reports of itself. */
export interface BodyInfo {
  readonly faces: number;
  readonly edges: number;
  readonly vertices: number;
  readonly area: number;
  readonly bbox: BoundBox;
}

/** What parts, shells and sketches have in common: one kernel body, with a name and a colour. */
export abstract class _Body extends Shape {
  /** The handle of its kernel body, shared by bodies that differ in their name and colour alone. */
  readonly _h: BrepHandle;
  readonly name: string | null;
  /** The colour as the model gave it. */
  readonly color: unknown;

  constructor(body: BrepId | BrepHandle, { name = null, color = null }: BodyAttributes = {}) {
    super();
    this._h = body instanceof BrepHandle ? body : new BrepHandle(body);
    this.name = name;
    this.color = color;
  }

  /** A body of the same kind, name and colour over another kernel body, which it takes over. */
  abstract _like(body: BrepId | BrepHandle, attributes?: BodyAttributes): this;

  get _brep(): BrepId {
    return this._h.brep;
  }

  override faces(): ShapeList<Face> {
    return _list(k.brep_faces(this._brep).map((face) => new Face(this, face)));
  }

  edges(options?: EdgesOptions | boolean | null): ShapeList<Edge> {
    const given = _keywordOnly<EdgesOptions>('_Body.edges', options, '0.6.0', 'seams');
    _opts('_Body.edges', given);
    const seams = new Set(given?.seams ? [] : ext.seam_edges(this._brep));
    const edges = k.brep_edges(this._brep).filter((_, index) => !seams.has(index));
    return _list(edges.map((edge) => Edge._of(this, edge)));
  }

  vertices(): ShapeList<Vertex> {
    return _list(k.brep_vertices(this._brep).map((vertex) => Vertex._of(this, vertex)));
  }

  /** The area of all faces. */
  get area(): number {
    return this.faces().reduce((sum, face) => sum + face.area, 0);
  }

  bbox(): BoundBox {
    return this.#box(true);
  }

  /** Its counts and measures. */
  info(): BodyInfo {
    return {
      faces: k.brep_face_count(this._brep),
      edges: k.brep_edge_count(this._brep),
      vertices: k.brep_vertex_count(this._brep),
      area: this.area,
      bbox: this.bbox(),
    };
  }

  /** The same body with a NURBS surface on each face. */
  toNurbs(): this {
    const made = kernelCall('toNurbs', () => ext.brep_to_nurbs(this._brep));
    const handle = new BrepHandle(made);
    _sameSources(this._h, handle);
    return this._like(handle);
  }

  /** Frees its kernel body now. Bodies that share it can't be used any more either. */
  dispose(): void {
    this._h.dispose();
  }

  override _isBody(): this is _Body {
    return true;
  }

  /** The plane that a sketch lies in. */
  _sketchPlane(): Plane | null {
    return null;
  }

  /** A box that holds the body but may reach beyond it: quick to get. */
  _looseBox(): BoundBox {
    return this.#box(false);
  }

  /** Its size, for tolerances that grow with it. */
  _extent(): number {
    return this._looseBox().diagonal;
  }

  /** A new kernel body, which the caller owns. */
  _copyBrep(): BrepId {
    return k.copy_brep(this._brep);
  }

  /** Another body over the same kernel body. */
  _shared(attributes: BodyAttributes = {}): this {
    return this._like(this._h, attributes);
  }

  override _transformed(matrix: Matrix): this {
    const columns = Array.from(
      { length: 16 },
      (_, at) => matrix[(at % 4) * 4 + Math.floor(at / 4)]!,
    );
    const moved = _held(this._copyBrep(), (handle) => {
      kernelCall('transform', () => ext.transform_brep(handle.brep, columns));
      if (uniformScaleOf(matrix) === null) {
        const tolerance = 1e-9 * Math.max(1, this._looseBox().diagonal * sizeOf(matrix));
        _replace(handle, () =>
          kernelCall('transform', () => ext.recognize_analytics(handle.brep, tolerance)),
        );
      }
      ext.tag_topology(handle.brep, true);
    });
    _sameSources(this._h, moved, matrix);
    return this._like(moved);
  }

  _identity(): string {
    return `body ${this._h.id}`;
  }

  _measure(): number {
    return this.area;
  }

  override toString(): string {
    const name = this.name ? `'${this.name}', ` : '';
    const kind = this.constructor.name;
    return `${kind}(${name}${k.brep_face_count(this._brep)} faces, ${this._measureText()})`;
  }

  _measureText(): string {
    return `area=${_formatG(this.area)}`;
  }

  #box(tight: boolean): BoundBox {
    const box = k.brep_bounding_box(this._brep, tight);
    return new BoundBox(box.slice(0, 3) as Triple, box.slice(3) as Triple);
  }
}

type Triple = [number, number, number];

/** Gives a new kernel body to a handle and works on it. It is freed where that fails. */
export function _held(body: BrepId, work: (handle: BrepHandle) => void): BrepHandle {
  const handle = new BrepHandle(body);
  try {
    work(handle);
    return handle;
  } catch (error) {
    handle.dispose();
    throw error;
  }
}

/** Puts the new body that a step may give in place of the handle's own. */
function _replace(handle: BrepHandle, step: () => BrepId | null): void {
  const old = handle.brep;
  const made = step();
  if (made === null) return;
  handle.brep = made;
  ext.delete_brep(old);
}

/** Carries on what is known of the parts that a body was merged from, and the imported mark. */
export function _sameSources(from: BrepHandle, to: BrepHandle, matrix?: Matrix): void {
  to.imported ||= from.imported;
  to.sources = from.sources && to.keep(from.sources);
  const { merged } = from;
  if (!merged) return;
  const placement = matrix ? productOf(matrix, merged.placement) : merged.placement;
  to.merged = to.keep({ ...merged, placement });
}

/** The size of a matrix's linear part: the root of the sum of all squares. */
const sizeOf = (m: Matrix) => Math.hypot(...[0, 4, 8].flatMap((row) => m.slice(row, row + 3)));
