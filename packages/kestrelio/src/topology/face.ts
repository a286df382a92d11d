import type { KernelFace, SurfaceKind, SurfaceRecord, SurfaceId } from '@zorlen/nurbs-kernel';
import type { _Body } from './body.ts';
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _keywordOnly, _opts, declareOptions } from '../kernel/options.ts';
import { spread } from '../values/_linalg.ts';
import { Axis } from '../values/axis.ts';
import { BoundBox } from '../values/box.ts';
import { Plane } from '../values/plane.ts';
import { ACCURACY, Curvature, NurbsSurface } from '../values/records.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { Edge } from './edge.ts';
import type { Matrix } from '../values/matrices.ts';
import { ShapeList, _list } from './shape-list.ts';
import { Shape } from './shape.ts';
import { type Vertex, _point } from './vertex.ts';
import { Wire } from './wire.ts';

export interface EdgesOptions {
  /** Also the edges where a closed surface, such as a cylinder's, meets itself. */
  seams?: boolean;
}
declareOptions<EdgesOptions>('Face.edges', 0, ['seams']);

/** One face of a part, a shell or a sketch. Its normals point out of the material. */
export class Face extends Shape {
  readonly _owner: _Body;
  readonly _f: KernelFace;
  #measured: { readonly area: number; readonly center: Vector } | undefined;

  constructor(owner: _Body, face: KernelFace) {
    super();
    this._owner = owner;
    this._f = face;
  }

  /** The body that it belongs to. */
  get owner(): _Body {
    return this._owner;
  }

  /** "plane", "cylinder", "cone", "sphere", "torus", "bspline" or another kind of surface. */
  get geomType(): SurfaceKind {
    return this._surfaceInfo().kind;
  }

  /** Whether it lies in a plane, whatever the kind of its surface. */
  get isPlanar(): boolean {
    const { kind } = this._surfaceInfo();
    if (kind === 'plane') return true;
    if (!['bspline', 'extrusion', 'revolution', 'offset'].includes(kind)) return false;
    const { poles } = ext.surface_data(this._surface(), true);
    if (!poles) return false;
    const [widest, , thickness] = spread(poles).values;
    return thickness !== undefined && thickness <= 1e-9 * Math.max(1, widest!);
  }

  /** The plane of a flat face, through its centre. */
  get plane(): Plane {
    return this._planeOfFace();
  }

  get area(): number {
    return this.#measure().area;
  }

  /** The radius of a cylindrical or spherical face. */
  get radius(): number {
    const surface = this._surfaceInfo();
    if (surface.kind === 'cylinder' || surface.kind === 'sphere') return surface.radius;
    throw new RangeError(`radius: a ${surface.kind} face has none`);
  }

  /** The axis of a cylindrical, conical or toroidal face. */
  get axis(): Axis {
    const surface = this._surfaceInfo();
    if (surface.kind === 'cylinder' || surface.kind === 'cone' || surface.kind === 'torus') {
      return new Axis(surface.placement.origin, surface.placement.z_dir);
    }
    throw new RangeError(`axis: a ${surface.kind} face has none`);
  }

  /** Its own name, or null. */
  get name(): string | null {
    return ext.face_attrs(this._owner._brep)[1][this._f.index] || null;
  }

  /** Its own colour as fractions of red, green and blue, or null. */
  get color(): readonly number[] | null {
    return ext.face_attrs(this._owner._brep)[0][this._f.index] ?? null;
  }

  /** The middle of its area, which may lie off a curved face or in a hole. */
  override center(): Vector {
    return this.#measure().center;
  }

  /** A point well inside the face. */
  interiorPoint(): Vector {
    return _vec(k.face_interior_point(this._f));
  }

  /** The outward unit normal at the point of its surface that is nearest to `point`. */
  normalAt(point: PointLike | Vertex | null = null): Vector {
    if (point === null) {
      const surface = this._surfaceInfo();
      if (surface.kind === 'plane') {
        const { x_dir, y_dir } = surface.placement; // of a mirrored plane, z looks the other way
        const normal = _vec(x_dir).cross(_vec(y_dir));
        return this._naturalIsOutward() ? normal : normal.neg();
      }
    }
    return _vec(k.face_outward_normal_at_uv(this._f, ...this._uv(point ?? this.center())));
  }

  curvatureAt(point: PointLike | Vertex | null = null): Curvature {
    const [u, v] = this._uv(point ?? this.interiorPoint());
    const found = kernelCall('curvatureAt', () => ext.face_curvature(this._f, u, v));
    return new Curvature(
      found.k1,
      found.k2,
      _vec(found.d1),
      _vec(found.d2),
      _vec(found.normal),
      _vec(found.point),
    );
  }

  /** Its whole surface, of which the face may be a part, as an exact NURBS surface. */
  nurbs(): NurbsSurface {
    const data = ext.surface_data(this._surface(), true);
    const { poles, weights = null, u_degree = 0, v_degree = 0, u_knots = [], v_knots = [] } = data;
    if (!poles) throw new RangeError(`nurbs: the ${this.geomType} surface has no NURBS form`);
    const alongU = u_knots.length - u_degree - 1;
    const alongV = v_knots.length - v_degree - 1;
    if (poles.length !== alongU * alongV) {
      throw new RangeError("nurbs: the surface's control net does not match its knots");
    }
    const inRows = <Entry>(entries: readonly Entry[]) =>
      Array.from({ length: alongU }, (_, row) => entries.slice(row * alongV, (row + 1) * alongV));
    return new NurbsSurface(
      [u_degree, v_degree],
      [u_knots, v_knots],
      inRows(poles.map(_vec)),
      weights && inRows(weights),
    );
  }

  /** The curves of constant u or v, a fraction of the face's range, as far as they lie on it. */
  iso({ u = null, v = null }: { u?: number | null; v?: number | null }): ShapeList<Edge> {
    return this._isoCurves(u, v, 'iso');
  }

  distanceTo(point: PointLike | Vertex): number {
    return k.face_closest_point(this._f, _point(point).toArray())[2];
  }

  bbox(): BoundBox {
    const box = k.face_bounding_box(this._f, true);
    return new BoundBox(box.slice(0, 3) as Triple, box.slice(3) as Triple);
  }

  override faces(): ShapeList<Face> {
    return _list([this]);
  }

  /** Its edges, each once. */
  edges(options?: EdgesOptions | boolean | null): ShapeList<Edge> {
    const given = _keywordOnly<EdgesOptions>('Face.edges', options, '0.6.0', 'seams');
    _opts('Face.edges', given);
    const used = k.face_boundary_loops(this._f).flatMap((loop) => loop.map(([edge]) => edge));
    const seams = new Set(used.filter((edge, at) => used.indexOf(edge) !== at));
    const wanted = [...new Set(used)].filter((edge) => given?.seams || !seams.has(edge));
    return _list(wanted.map((edge) => Edge._of(this._owner, edge)));
  }

  /** Its boundary loops, the outer one first, with the face on their left. */
  wires(): ShapeList<Wire> {
    return _list(
      k.face_boundary_loops(this._f).map((loop) =>
        Wire._raw(
          loop.map(([item, runsForward]) => {
            const edge = Edge._of(this._owner, item);
            return runsForward ? edge : edge.reversed();
          }),
        ),
      ),
    );
  }

  outerWire(): Wire {
    return this.wires()[0]!;
  }

  vertices(): ShapeList<Vertex> {
    const vertices = this.edges({ seams: true }).flatMap((edge) => [...edge.vertices()]);
    return _list(new Map(vertices.map((vertex) => [vertex._identity(), vertex])).values());
  }

  /** The faces that share an edge with it. */
  neighbors(): ShapeList<Face> {
    const faces = this.edges().flatMap((edge) => [...edge.faces()]);
    const others = new Map(faces.map((face) => [face._f, face]));
    others.delete(this._f);
    return _list(others.values());
  }

  /** A sheet of its own, moved. */
  override _transformed(matrix: Matrix): this {
    return scope(() => this.toShell()._transformed(matrix).faces().one()) as this;
  }

  _surface(): SurfaceId {
    void this._owner._brep; // refuses a disposed body
    return k.face_surface(this._f);
  }

  _surfaceInfo(): SurfaceRecord {
    return ext.surface_data(this._surface());
  }

  /** The surface's parameters at its point nearest to `point`. */
  _uv(point: PointLike | Vertex): readonly [u: number, v: number] {
    const [, parameters] = k.surface_closest_point(this._surface(), _point(point).toArray());
    return parameters[0]!;
  }

  _domain(): readonly [u0: number, u1: number, v0: number, v1: number] {
    const [[u0, v0], [u1, v1]] = k.face_uv_domain(this._f);
    return [u0, u1, v0, v1];
  }

  /** Whether the surface's own normal points out of the body. */
  _naturalIsOutward(): boolean {
    return k.face_is_natural(this._f);
  }

  _planeOfFace(): Plane {
    if (!this.isPlanar) {
      throw new RangeError(`a ${this.geomType} face has no plane; use normalAt() or a planar face`);
    }
    const normal = this.normalAt();
    const drawnOn = this._owner._sketchPlane();
    if (drawnOn?.zDir.isParallel(normal)) {
      return new Plane(this.center(), drawnOn.xDir, drawnOn.zDir);
    }
    return new Plane(this.center(), null, normal);
  }

  _isoCurves(u: number | null, v: number | null, what: string): ShapeList<Edge> {
    if ((u === null) === (v === null)) {
      throw new RangeError(`${what}: give u or v (exactly one of u and v)`);
    }
    const [name, fraction] = u === null ? ['v', Number(v)] : ['u', Number(u)];
    if (!(fraction >= 0 && fraction <= 1)) {
      throw new RangeError(
        `${what}: ${name} is a fraction of the face's range, from 0 to 1 (got ${_formatG(fraction)})`,
      );
    }
    const [u0, u1, v0, v1] = this._domain();
    const parameter = u === null ? v0 + (v1 - v0) * fraction : u0 + (u1 - u0) * fraction;
    const curves = kernelCall(what, () => ext.face_iso_curves(this._f, u !== null, parameter));
    return _list(curves.map((curve) => Edge._fromCurve(curve)));
  }

  _identity(): string {
    return `face ${this._f.body}.${this._f.index}`;
  }

  _measure(): number {
    return this.area;
  }

  override toString(): string {
    return `Face(${this.geomType}, area=${_formatG(this.area)}, center=${_fmtPoint(this.center())})`;
  }

  #measure() {
    if (!this.#measured) {
      const { area, center } = kernelCall('area', () => k.face_measure(this._f, ACCURACY));
      this.#measured = { area, center: _vec(center) };
    }
    return this.#measured;
  }
}

type Triple = [number, number, number];
