/*
 * Turns shapes into the triangles, edge lines and appearance that a scene is built from. The
 * requested fineness is first resolved into tolerances for the whole model, and a single
 * `ShapeMesher` then meshes shape after shape with them. It keeps the mesh of a solid in the
 * solid's own frame and places it for each copy. Names, colours, bounds and circles are added per
 * shape, and the report counts the triangles and vertices of the results.
 */
import { detectEdges, needsSurfaceCoordinates } from '@zorlen/gltf';
import {
  addSurfaceCoordinates,
  placeMesh,
  type EdgeLines,
  type ShapeGeometry,
} from '@zorlen/gltf/shape-scene';
import type { BoundBox, Mesh } from '@zorlen/kestrelio';
import { resolveOcctTessellation, type OcctTessellationRequest } from '@zorlen/opencascade';
import type { TessellationReport } from '@zorlen/runtime';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { SmlibKernelContext } from './context.ts';
import { drawEdges } from './edges/edge-lines.ts';
import type { Tolerances } from './edges/sample-curve.ts';
import { joinFaceMeshes, toFaceMesh } from './geometry.ts';
import type { Body, MeshableShape, ShapeConfig } from './handle.ts';

export interface RenderOptions {
  readonly context: SmlibKernelContext;
  /**
   * `measureDiagonal` is left out because `renderTessellated` provides it from the shapes
   * themselves.
   */
  readonly request: Omit<OcctTessellationRequest, 'measureDiagonal'>;
  readonly includeEdges: boolean;
}

export interface RenderedShapes {
  /** One for each shape, in their order. */
  readonly geometries: readonly ShapeGeometry[];
  readonly tessellation: TessellationReport;
}

/** Meshes the shapes as finely as requested. A solid is meshed once, however many copies of it there are. */
export function renderTessellated(
  configs: readonly ShapeConfig<MeshableShape>[],
  { context, request, includeEdges }: RenderOptions,
): RenderedShapes {
  const start = performance.now();
  const tessellation = resolveOcctTessellation({
    ...request,
    // A function, so that the boxes of all shapes are measured only if the resolver asks for them.
    measureDiagonal: () => measureShapesDiagonal(configs),
  });
  // One mesher for the whole call, or copies of a solid in different shapes couldn't share a mesh.
  const mesher = new ShapeMesher(context, tessellation, includeEdges);
  const geometries = configs.map((config) => {
    // Checked before each shape, so a cancelled render stops between two shapes.
    checkAbort();
    const circles = circlesOf(config.shape, context);
    return {
      ...toGeometry(config, mesher.mesh(config.shape)),
      ...(circles.length > 0 && { circles }),
    };
  });
  return {
    geometries,
    tessellation: { ...tessellation, ...countMesh(geometries), elapsed: performance.now() - start },
  };
}

function toGeometry(
  {
    shape,
    name,
    group,
    material,
    color,
    opacity,
    metalness,
    roughness,
  }: ShapeConfig<MeshableShape>,
  mesh: ShapeMesh,
): ShapeGeometry {
  // Taken from the shape and not from its triangles. An empty shape has no box and gets no
  // `bounds`.
  const bounds = boxOf(shape);
  // The order matters at the end: `faces` with surface coordinates must follow `...mesh`, whose
  // `faces` it replaces. Values that aren't set are left out instead of being written as
  // undefined.
  return {
    name,
    ...(group !== undefined && { group }),
    ...(material && { material }),
    ...(color !== undefined && { color }),
    ...(opacity !== undefined && { opacity }),
    ...(metalness !== undefined && { metalness }),
    ...(roughness !== undefined && { roughness }),
    ...mesh,
    ...(bounds && { bounds: { min: [...bounds.min], max: [...bounds.max] } }),
    ...(needsSurfaceCoordinates(material) && { faces: addSurfaceCoordinates(mesh.faces) }),
  };
}

/** The round outlines of a sheet, which files for lasers keep round: the centre of each, and a point on it. */
function circlesOf(shape: MeshableShape, { library }: SmlibKernelContext): number[][] {
  // Solids and meshes are no sheets. Their empty list makes `renderTessellated` leave out
  // `circles`.
  if (shape instanceof library.Part || shape instanceof library.Mesh) return [];
  return [...shape.edges()]
    .filter((edge) => edge.geomType === 'circle' && edge.isClosed)
    .map((edge) => [...edge.arcCenter, ...edge.pointAt(0)]);
}

/** The diagonal of the box around all shapes, or NaN where none has a size. */
export function measureShapesDiagonal(configs: readonly ShapeConfig<MeshableShape>[]): number {
  // Shapes without a box drop out here, so one empty shape doesn't spoil the measure of the
  // others.
  const boxes = configs.flatMap(({ shape }) => boxOf(shape) ?? []);
  // `reduce` has no initial value and would throw on an empty list, hence the check before it.
  return boxes.length === 0 ? Number.NaN : boxes.reduce((all, box) => all.union(box)).diagonal;
}

function boxOf(shape: MeshableShape): BoundBox | undefined {
  try {
    return shape.bbox();
  } catch {
    return undefined; // it is empty
  }
}

function countMesh(geometries: readonly ShapeGeometry[]) {
  // Both arrays are flat with three numbers to an item: 36 indices are 12 triangles. Copies of a
  // solid count each time, although they are meshed once.
  const sumOf = (part: 'triangles' | 'vertices') =>
    geometries.reduce((sum, { faces }) => sum + faces[part].length / 3, 0);
  return { triangles: sumOf('triangles'), vertices: sumOf('vertices') };
}

type ShapeMesh = Pick<ShapeGeometry, 'faces' | 'edges' | 'faceColors'>;

/**
 * Meshes shapes with tolerances and a choice of edges that stay fixed for its lifetime. The cache
 * depends on that, since its keys are only the solids' numbers: other tolerances need another
 * mesher.
 */
class ShapeMesher {
  readonly #context: SmlibKernelContext;
  readonly #tolerances: Tolerances;
  readonly #includeEdges: boolean;
  /** The meshes of solids by these solids' numbers, in the solids' own frames. */
  readonly #solids = new Map<number, ShapeMesh>();

  constructor(context: SmlibKernelContext, tolerances: Tolerances, includeEdges: boolean) {
    this.#context = context;
    this.#tolerances = tolerances;
    this.#includeEdges = includeEdges;
  }

  mesh(shape: MeshableShape): ShapeMesh {
    const { Face, Mesh } = this.#context.library;
    if (shape instanceof Mesh) return showMesh(shape, this.#includeEdges);
    const body = shape instanceof Face ? shape.toShell() : shape;
    const { k } = this.#context.host;
    // Copies of a solid have the same number and differ in their placement.
    const [solid, placement] = k.brep_prototype(body._brep);
    // The fallback meshes the body without its placement, because the result is cached for all
    // copies and `placeMesh` moves it afterwards. A mesh that was already placed would be moved
    // twice.
    const mesh = this.#solids.getOrInsertComputed(
      solid,
      () => this.#viewSolid(body) ?? this.#meshSolid(body._like(k.unplaced_brep(body._brep))),
    );
    // Colours are read from this body and not cached with the mesh, since copies may be coloured
    // differently. A null is a face without a colour, and if there are only nulls the list is left
    // out.
    const [faceColors] = k.face_attrs(body._brep);
    const placed = placeMesh(mesh, { placement });
    return faceColors.some((color) => color !== null) ? { ...placed, faceColors } : placed;
  }

  #viewSolid(body: Body): ShapeMesh | null {
    const { linearTolerance, angularTolerance } = this.#tolerances;
    const view = this.#context.host.k.solid_view(body._brep, linearTolerance, angularTolerance);
    // Null goes on to the caller, which then meshes the solid itself.
    return view && (this.#includeEdges ? view : { faces: view.faces });
  }

  /** Meshes a solid that the kernel has no view of. */
  #meshSolid(body: Body): ShapeMesh {
    const { k } = this.#context.host;
    const { linearTolerance, angularTolerance } = this.#tolerances;
    // An empty solid never reaches `faceMeshes` or `drawEdges`: it gets faces without triangles
    // and no edges.
    const isEmpty = k.brep_face_count(body._brep) === 0;
    const meshes = isEmpty
      ? []
      : this.#context.library.faceMeshes(body, linearTolerance, angularTolerance);
    // Faces and edges are both made from this one joined mesh.
    const joined = joinFaceMeshes(meshes);
    const faces = toFaceMesh(meshes, joined);
    if (isEmpty || !this.#includeEdges) return { faces };
    return { faces, edges: drawEdges(k, body._brep, joined, this.#tolerances) };
  }
}

/** A mesh has no faces that could be picked. Its triangles share no vertices, since they may meet in creases. */
function showMesh(
  { vertices, triangles, normals, triangleNormals }: Mesh,
  includeEdges: boolean,
): ShapeMesh {
  // `triangles` holds three vertex numbers for each triangle, so its length is the number of
  // corners.
  const corners = triangles.length;
  const shown = { vertices: new Float32Array(corners * 3), normals: new Float32Array(corners * 3) };
  for (const [corner, vertex] of triangles.entries()) {
    // `normals` has one entry per corner, `triangleNormals` one per triangle: corner 7 belongs to
    // triangle 2 and takes the numbers 6 to 8.
    const normal = normals
      ? normals.subarray(corner * 3, corner * 3 + 3)
      : triangleNormals.subarray(Math.floor(corner / 3) * 3, Math.floor(corner / 3) * 3 + 3);
    shown.vertices.set(vertices.subarray(vertex * 3, vertex * 3 + 3), corner * 3);
    shown.normals.set(normal, corner * 3);
  }
  return {
    faces: {
      ...shown,
      triangles: Uint32Array.from(triangles, (_, corner) => corner),
      faceGroups: [{ start: 0, count: corners, faceId: 0 }],
    },
    ...(includeEdges && { edges: drawCreases(vertices, triangles) }),
  };
}

function drawCreases(vertices: Float64Array, triangles: Uint32Array): EdgeLines {
  // This needs the mesh's own vertices, which neighbouring triangles share, and not the separate
  // corners that `showMesh` makes.
  const lines = detectEdges(vertices, triangles).positions;
  // `count` is in numbers, not in points. Without lines there is no group either.
  const edgeGroups = lines.length > 0 ? [{ start: 0, count: lines.length, edgeId: 0 }] : [];
  return { lines, edgeGroups };
}
