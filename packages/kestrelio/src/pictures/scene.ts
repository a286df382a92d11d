/*
 * Turns the shapes and meshes of a picture into flat number arrays: triangles with normals, edge
 * pieces, loose curves and marks. The constructor measures the common box first, derives the
 * tolerances from it and then converts the items one by one. Bodies and faces are tessellated and
 * keep their source for curvatures, while a plain mesh brings its own triangles. Highlights are
 * added afterwards into separate lists, so they do not change the points gathered at construction.
 * The curvature range and the axes are worked out on request from what the constructor stored.
 */
import { detectEdges } from '@zorlen/gltf';
import { _Body } from '../topology/body.ts';
import { _edgePolylines } from '../exchange/gltf.ts';
import { _isList } from '../exchange/items.ts';
import { ext, k } from '../kernel/module.ts';
import { Mesh } from '../meshes/mesh.ts';
import { _tessellate, _triangleColors } from '../meshes/tessellation.ts';
import { Part } from '../bodies/part.ts';
import { _angleKind } from '../topology/convexity.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Shape } from '../topology/shape.ts';
import { Vertex } from '../topology/vertex.ts';
import { Wire } from '../topology/wire.ts';
import { toRgb } from '../values/colours.ts';
import { _reprValue, _typeName } from '../values/text.ts';
import { type CircleAxis, _axesOf } from './axes.ts';
import type { Color } from './bitmap-text.ts';
import type { Triple } from './mesh-cuts.ts';
import { type CurvatureKind, type NumberRange, _isPlace, _vec3 } from './options.ts';
import { BODY, CURVE } from './palette.ts';
import { _polylineOf, _segments } from './polylines.ts';
import { SceneBody, _meshArrays } from './scene-body.ts';

export interface Fineness {
  /** How far triangles may lie off their faces; by default too little to be seen. */
  readonly tolerance: number | null;
  /** Degrees between neighbouring normals. */
  readonly angle: number;
  /** Whether the picture tells how smooth faces are, and so shows every kink between triangles. */
  readonly isSurfaceCheck?: boolean;
}

// How far triangles may lie off their faces, as shares of the model's size.
const FINE = 3e-4; // a fraction of a pixel
const FINEST = 1e-4; // stripes of finer meshes look the same
const EDGE_ANGLE = 4; // degrees between the pieces of an edge

/** What a picture shows. The kernel objects in it belong to the surrounding `scope`. */
export class _Scene {
  readonly bodies: SceneBody[] = [];
  /** Lines that nothing hides. */
  readonly overlays: { readonly segments: Float64Array; readonly color: Color }[] = [];
  /** The shapes as they were given. */
  readonly items: readonly (Shape | Mesh)[];
  /**
   * These three lists of marks stay empty until addHighlights runs.
   */
  readonly hlTris: (readonly [corners: Float64Array, normals: Float32Array])[] = [];
  readonly hlSegs: Float64Array[] = [];
  readonly hlPoints: Triple[] = [];
  readonly tolerance: number;
  /** What the picture has to show, x, y and z of each point. */
  readonly points: Float64Array;
  readonly lo: Triple;
  readonly hi: Triple;
  readonly diagonal: number;
  /** How far lines may lie off the faces that they belong to. */
  readonly slack: number;
  readonly #angle: number;
  /**
   * Stays undefined until axes() is first called, which then keeps its result here.
   */
  #axes: CircleAxis[] | undefined;

  constructor(shapes: readonly unknown[], { tolerance, angle, isSurfaceCheck }: Fineness) {
    if (shapes.length === 0) throw new RangeError('render: there is nothing to draw');
    const stranger = shapes.find((shape) => !(shape instanceof Shape || shape instanceof Mesh));
    if (stranger !== undefined) {
      throw new TypeError(
        `render draws shapes, meshes and lists of them, not a ${_typeName(stranger)}`,
      );
    }
    this.items = shapes as readonly (Shape | Mesh)[];
    // The reduction needs no start value, since an empty list was turned away above.
    const box = this.items.map((item) => item.bbox()).reduce((all, one) => all.union(one));
    this.lo = box.min.toArray();
    this.hi = box.max.toArray();
    this.diagonal = box.diagonal;
    // A given tolerance is taken as it is, even 0. The derived one has a floor of 1e-6, which
    // keeps it above 0 for a model without extent, such as a single point. With a diagonal of 100
    // it is 0.03, or 0.01 for a surface check.
    this.tolerance = tolerance ?? Math.max((isSurfaceCheck ? FINEST : FINE) * this.diagonal, 1e-6);
    // FINE counts here even in a surface check: with a diagonal of 100 the tolerance drops to
    // 0.01, but the slack stays 2 × 0.03 = 0.06. A coarser tolerance of 0.5 raises it to 1.
    this.slack = 2 * Math.max(this.tolerance, FINE * this.diagonal);
    this.#angle = angle;
    // This has to follow the tolerance and the angle, which #bodyOf reads, and to precede the
    // points, which gather what #add has stored.
    for (const item of this.items) this.#add(item);
    this.points = joined([
      ...this.bodies.map(({ tris }) => tris),
      ...this.overlays.map(({ segments }) => segments),
    ]);
  }

  /**
   * Curves and points become overlays; meshes, bodies and faces become entries of bodies.
   */
  #add(item: Shape | Mesh): void {
    if (item instanceof Edge || item instanceof Wire) {
      this.overlays.push({ segments: this.#segmentsOf(item), color: CURVE });
    } else if (item instanceof Vertex) {
      // A point is a segment whose two ends coincide, so it has six numbers like any other piece.
      this.overlays.push({ segments: Float64Array.of(...item.point, ...item.point), color: CURVE });
    } else if (item instanceof Mesh) {
      this.bodies.push(bodyOfMesh(item));
    } else if (item instanceof _Body || item instanceof Face) {
      // A face is wrapped in a shell because #bodyOf works on a _Body.
      this.bodies.push(this.#bodyOf(item instanceof Face ? item.toShell() : item));
    }
  }

  /**
   * Triangles, normals and face colours all come from one mesh, so that they agree on the number
   * and order of triangles. A Part counts as closed without asking its mesh.
   */
  #bodyOf(source: _Body): SceneBody {
    const mesh = _tessellate(source, this.tolerance, this.#angle, true);
    const [tris, norms] = _meshArrays(mesh);
    return new SceneBody({
      tris,
      norms,
      rgb: colorOf(source.color),
      closed: source instanceof Part || mesh.isClosed(),
      ...edgesOf(source),
      mesh,
      source,
      faceRgb: _triangleColors(source, mesh),
    });
  }

  #segmentsOf(item: Edge | Wire): Float64Array {
    return _segments(Array.from(item.edges(), (edge) => _polylineOf(edge, this.tolerance)));
  }

  /** The ends of the colours for a curvature. They always hold 0, which is white. */
  curvatureRange(kind: CurvatureKind, range: NumberRange | null): NumberRange {
    // A range that was asked for is only widened to reach 0: [2, 5] becomes [0, 5].
    if (range) return [Math.min(range[0], 0), Math.max(range[1], 0)];
    let [least, greatest] = [Infinity, -Infinity];
    for (const body of this.bodies) {
      for (const value of body.curvature(kind)) {
        // Corners without an exact surface hold NaN and must not take part.
        if (!Number.isFinite(value)) continue;
        if (value < least) least = value;
        if (value > greatest) greatest = value;
      }
    }
    // Without any finite value the two still stand at Infinity and -Infinity, so the range
    // collapses to 0.
    if (least > greatest) return [0, 0];
    // An end within a thousandth of the greatest magnitude counts as 0, so that rounding does not
    // get a colour scale of its own. Values from -0.002 to 4 give a noise of 0.004 and thus the
    // range [0, 4].
    const noise = 0.001 * Math.max(Math.abs(least), Math.abs(greatest));
    return [
      least >= -noise ? 0 : Math.min(least, 0),
      greatest <= noise ? 0 : Math.max(greatest, 0),
    ];
  }

  /** The axes of holes, pins and other round features. */
  axes(): readonly CircleAxis[] {
    // A function, so that the edges are collected only when no axes are stored yet.
    const edges = () =>
      this.items.flatMap((item) =>
        item instanceof Mesh || item instanceof Vertex ? [] : [...item.edges()],
      );
    return (this.#axes ??= _axesOf(edges(), this.diagonal));
  }

  /** Marks shapes, and the faces nearest to some points. */
  addHighlights(highlight: unknown, highlightAt: unknown): void {
    // Faces from both sources are collected before they are tessellated; other marked shapes are
    // stored by #markShapes itself.
    const faces = [...this.#markShapes(highlight), ...this.#facesAt(highlightAt)];
    for (const face of faces) this.#markBody(face);
  }

  #markShapes(highlight: unknown): Face[] {
    if (highlight === null || highlight === undefined) return [];
    const items = Array.isArray(highlight) ? highlight : [highlight];
    // Checks the outer list before anything is marked. Inner lists pass here, and what they hold
    // is checked below, one by one.
    const stranger = items.findIndex(
      (item) => !(item instanceof Shape || item instanceof Mesh || Array.isArray(item)),
    );
    if (stranger >= 0) {
      throw new TypeError(
        `highlight takes shapes or lists of them, got ${_typeName(items[stranger])}`,
      );
    }
    // Returns the faces alone, for addHighlights to mark; for other shapes it fills the lists of
    // marks and returns nothing.
    return flattened(items).flatMap((item) => {
      if (item instanceof Face) return [item];
      if (item instanceof Vertex) {
        this.hlPoints.push(item.point.toArray());
      } else if (item instanceof Edge || item instanceof Wire) {
        this.hlSegs.push(this.#segmentsOf(item));
      } else if (item instanceof Mesh) {
        this.hlTris.push(_meshArrays(item));
      } else if (item instanceof _Body) {
        this.#markBody(item);
      } else if (!(item instanceof Shape)) {
        // Reached by strangers inside nested lists, which the first check let through.
        throw new TypeError(`highlight takes shapes, got ${_typeName(item)}`);
      }
      return [];
    });
  }

  #facesAt(places: unknown): Face[] {
    if (places === null || places === undefined) return [];
    // A single place is wrapped, so that one point and a list of points take the same path.
    const points = _isPlace(places) ? [places] : places;
    if (!Array.isArray(points)) {
      throw new RangeError(`expected a point [x, y, z], got ${_reprValue(places)}`);
    }
    // Loose curves, points and meshes have no faces to offer and are passed over.
    const faces = this.items.flatMap((item) =>
      item instanceof Face ? [item] : item instanceof _Body ? [...item.faces()] : [],
    );
    return points.flatMap((place) => {
      const point = _vec3(place);
      const distances = faces.map((face) => face.distanceTo(point));
      // Of several equally near faces the first wins: distances of 4, 1 and 1 pick index 1.
      // Without faces the minimum is Infinity, the index is -1 and the slice is empty, so the
      // point marks nothing.
      return faces.slice(...oneAt(distances.indexOf(Math.min(...distances))));
    });
  }

  #markBody(body: _Body | Face): void {
    const mesh = _tessellate(body, this.tolerance, this.#angle, false);
    // A mesh without triangles would add an empty entry.
    if (mesh.length > 0) this.hlTris.push(_meshArrays(mesh));
  }
}

/**
 * Gives the bounds of a slice that holds one item, or none for the index -1.
 */
const oneAt = (index: number): [number, number] => (index < 0 ? [0, 0] : [index, index + 1]);

/**
 * Opens lists within lists to any depth and keeps the order.
 */
function flattened(items: Iterable<unknown>): unknown[] {
  return Array.from(items).flatMap((item) => (_isList(item) ? flattened(item) : [item]));
}

function edgesOf(source: _Body): Pick<SceneBody, 'segs' | 'smoothSegs'> {
  // The angles are looked up by the number of the edge, so they must follow the same order as the
  // edges that _edgePolylines hands to its filter.
  const angles = ext.edge_angles(source._brep, k.brep_edges(source._brep));
  const isSmooth = (edge: number) => {
    // An edge without an angle does not count as smooth and so lands in segs. The two filters are
    // opposites, which keeps an edge from being in both lists.
    const angle = angles[edge] ?? null;
    return angle !== null && _angleKind(angle) === 'smooth';
  };
  return {
    segs: _segments(_edgePolylines(source, EDGE_ANGLE, (edge) => !isSmooth(edge))),
    smoothSegs: _segments(_edgePolylines(source, EDGE_ANGLE, isSmooth)),
  };
}

/**
 * There is no source behind a plain mesh, so its curvatures are NaN throughout and its edges have
 * to be detected from the triangles.
 */
function bodyOfMesh(mesh: Mesh): SceneBody {
  const [tris, norms] = _meshArrays(mesh);
  return new SceneBody({
    tris,
    norms,
    rgb: colorOf(mesh.color),
    closed: mesh.isClosed() && mesh.volume > 0, // some files have meshes that are inside out
    segs: Float64Array.from(detectEdges(mesh.vertices, mesh.triangles).positions),
    smoothSegs: new Float64Array(0),
    mesh,
    source: null,
    faceRgb: null,
  });
}

const colorOf = (color: unknown): Color => (color ? toRgb(color as string) : BODY);

/**
 * Allocates the full length once and copies each list behind the one before: lists of 9 and 18
 * numbers start at 0 and 9.
 */
function joined(lists: readonly ArrayLike<number>[]): Float64Array {
  const all = new Float64Array(lists.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const list of lists) {
    all.set(list, at);
    at += list.length;
  }
  return all;
}
