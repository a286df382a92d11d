/*
 * Turns the default scene of a glTF document into flat arrays in world coordinates: vertices,
 * triangles with a material number each, and groups of line segments. The node tree is walked once
 * into a list of placed primitives, from which both surfaces and lines are made. The order of that
 * list matters, because vertex numbers, triangle numbers and the ends of bodies are all counted
 * along it. Lines are the model's own where it has any; otherwise they are found from the
 * triangles.
 */
import type { Document, Node, Primitive } from '@gltf-transform/core';
import { areaOf, cadMaterialDefaults, gltfFrame, resolveCoordinateTransform } from '@zorlen/gltf';
import { defaultSceneOf, gltfSceneBounds, type TargetWorld } from '../camera/gltf-scene-bounds.ts';
import { isMirroring, multiply, normalMatrixOf, transformInto, type Matrix } from './matrices.ts';
import type { Body, LineGroup, LinearRgb, Scene, SurfaceMaterial, Surfaces } from './scene.ts';
import { findSurfaceEdges, type SurfacePiece } from './surface-edges.ts';
import { segmentsOf, trianglesOf } from './vertex-lists.ts';

export interface SceneContent {
  readonly surfaces: boolean;
  /**
   * Whether edges are drawn. Where the model has none of its own, they are found by the angles between its triangles.
   */
  readonly lines: boolean;
}

/** Lays the default scene of a model out flat, in the frame of its cameras. */
export function readScene(document: Document, world: TargetWorld, content: SceneContent): Scene {
  // Needed even for a picture without surfaces, since edges are found from the triangles. Joining
  // an empty list then gives empty arrays.
  const pieces = piecesOf(document, world);
  return {
    bounds: gltfSceneBounds(document, world),
    ...joinSurfaces(content.surfaces ? pieces : []),
    lines: content.lines ? linesOf(pieces, content.surfaces) : [],
  };
}

/** A primitive where one of its nodes has placed it. */
interface Piece {
  /**
   * Compared by identity: pieces with the same node form one body.
   */
  readonly node: Node;
  /** Leads from the primitive's coordinates to those of the world. */
  readonly matrix: Matrix;
  readonly primitive: Primitive;
  /**
   * In the primitive's coordinates. This can be the document's own array, shared by several
   * pieces, so it must not be written to.
   */
  readonly positions: Float32Array;
  /** Three vertices each; none where the primitive consists of lines. */
  readonly triangles: Uint32Array;
}

function piecesOf(document: Document, world: TargetWorld): Piece[] {
  const { matrix: toWorld } = resolveCoordinateTransform({ source: gltfFrame, target: world });
  const pieces: Piece[] = [];
  defaultSceneOf(document)?.traverse((node) => {
    // The right-hand matrix acts first: the node places the primitive in glTF's world, then the
    // result is turned into the target's.
    const matrix = multiply(toWorld, node.getWorldMatrix());
    for (const primitive of node.getMesh()?.listPrimitives() ?? []) {
      const positions = floatsOf(primitive, 'POSITION');
      if (!positions) continue;
      const triangles = trianglesOf(primitive, positions.length / 3);
      pieces.push({ node, matrix, primitive, positions, triangles });
    }
  });
  return pieces;
}

/** Three numbers for each vertex, however they are stored. */
function floatsOf(primitive: Primitive, semantic: 'POSITION' | 'NORMAL'): Float32Array | undefined {
  const accessor = primitive.getAttribute(semantic);
  const array = accessor?.getArray();
  if (!accessor || !array) return undefined;
  // Returned without a copy, so primitives over the same accessor get the same array, which
  // meshesOf relies on. Other number types are read element by element, which also decodes
  // normalized integers.
  if (array instanceof Float32Array) return array;
  const floats = new Float32Array(accessor.getCount() * 3);
  const element: number[] = [];
  for (let index = 0; index < accessor.getCount(); index += 1) {
    floats.set(accessor.getElement(index, element), index * 3);
  }
  return floats;
}

function joinSurfaces(pieces: readonly Piece[]): Pick<Scene, 'surfaces' | 'materials'> {
  const drawn = pieces.filter(({ triangles }) => triangles.length > 0);
  const sum = (lengthOf: (piece: Piece) => number) =>
    drawn.reduce((total, piece) => total + lengthOf(piece), 0);
  const coordinates = sum(({ positions }) => positions.length);
  const corners = sum(({ triangles }) => triangles.length);
  const surfaces = {
    positions: new Float32Array(coordinates),
    normals: new Float32Array(coordinates),
    triangles: new Uint32Array(corners),
    materials: new Uint16Array(corners / 3),
    bodies: [] as Body[],
  } satisfies Surfaces;

  const materials: SurfaceMaterial[] = [];
  const numbers = new Map<string, number>();
  // Equal materials share a number, by their JSON text. That needs the properties in the same
  // order each time, which the spread in fillMaterials keeps.
  const numberOf = (material: SurfaceMaterial) => {
    const key = JSON.stringify(material);
    const number = numbers.get(key) ?? materials.push(material) - 1;
    numbers.set(key, number);
    return number;
  };
  // Both count array entries, not vertices or triangles: a piece with 8 vertices and 12 triangles
  // moves them on by 24 and 36.
  let coordinate = 0;
  let corner = 0;
  for (const [index, piece] of drawn.entries()) {
    const { node, matrix, primitive, positions, triangles } = piece;
    const normals = floatsOf(primitive, 'NORMAL');
    transformInto(surfaces.positions, coordinate, positions, matrix);
    // Without normals, the piece's entries stay zero.
    if (normals) transformInto(surfaces.normals, coordinate, normals, normalMatrixOf(matrix));
    // The subarray is a view, so this writes into the joined array. The offset must be taken
    // before it moves on: after a first piece of 8 vertices, vertex 0 of the second becomes 8.
    copyTriangles(surfaces.triangles.subarray(corner), piece, coordinate / 3);
    coordinate += positions.length;
    const start = corner / 3;
    corner += triangles.length;
    fillMaterials(surfaces.materials.subarray(start, corner / 3), piece, numberOf);
    // A body ends where the next piece has another node, or none follows. This works because the
    // walk puts a node's primitives side by side. Only ends are kept: bodies of 12 and 4 triangles
    // give 12 and 16.
    if (node !== drawn[index + 1]?.node) {
      surfaces.bodies.push({ name: node.getName(), end: corner / 3 });
    }
  }
  return { surfaces, materials };
}

/** Mirrored triangles are turned, so that all are still counter-clockwise seen from outside. */
function copyTriangles(
  target: Uint32Array,
  { triangles, matrix }: Piece,
  firstVertex: number,
): void {
  // Swapping two corners reverses the turn: 0, 1, 2 becomes 0, 2, 1.
  const [second, third] = isMirroring(matrix) ? [2, 1] : [1, 2];
  for (let corner = 0; corner < triangles.length; corner += 3) {
    target[corner] = firstVertex + triangles[corner]!;
    target[corner + 1] = firstVertex + triangles[corner + second]!;
    target[corner + 2] = firstVertex + triangles[corner + third]!;
  }
}

function materialOf(primitive: Primitive): SurfaceMaterial {
  const material = primitive.getMaterial();
  const [red, green, blue, alpha] =
    material?.getBaseColorFactor() ?? cadMaterialDefaults.baseColorFactor;
  return {
    color: [red, green, blue],
    alpha: material?.getAlphaMode() === 'BLEND' ? alpha : 1,
    metalness: material?.getMetallicFactor() ?? cadMaterialDefaults.metalnessFactor,
    roughness: material?.getRoughnessFactor() ?? cadMaterialDefaults.roughnessFactor,
    isDoubleSided: material?.getDoubleSided() ?? true,
  };
}

/** Colours of vertices tint the material. Each triangle gets their mean, and much the same ones share a material. */
function fillMaterials(
  target: Uint16Array,
  { primitive, triangles }: Piece,
  numberOf: (material: SurfaceMaterial) => number,
): void {
  const material = materialOf(primitive);
  const tints = primitive.getAttribute('COLOR_0');
  if (!tints) {
    target.fill(numberOf(material));
    return;
  }
  // Spares building a material and its JSON text for each triangle. The key packs three steps from
  // 0 to 31, so a pure red mean gives 31 × 32 × 32 = 31744. The first triangle of a shade sets the
  // colour for the others in this primitive.
  const numbers = new Map<number, number>();
  const tint: number[] = [];
  for (let triangle = 0; triangle < target.length; triangle += 1) {
    const mean: [number, number, number] = [0, 0, 0];
    for (let corner = triangle * 3; corner < triangle * 3 + 3; corner += 1) {
      tints.getElement(triangles[corner]!, tint);
      for (const axis of [0, 1, 2] as const) mean[axis] += tint[axis]! / 3;
    }
    // 32 steps of each colour, finer where it is dark
    const shade = mean.reduce(
      (sum, part) => sum * 32 + Math.round(Math.sqrt(Math.min(1, Math.max(0, part))) * 31),
      0,
    );
    let number = numbers.get(shade);
    if (number === undefined) {
      const [red, green, blue] = material.color;
      const color = [red * mean[0], green * mean[1], blue * mean[2]] as const;
      number = numberOf({ ...material, color });
      numbers.set(shade, number);
    }
    target[triangle] = number;
  }
}

function linesOf(pieces: readonly Piece[], hasSurfaces: boolean): LineGroup[] {
  const bodies = [...Map.groupBy(pieces, ({ node }) => node).values()];
  const own = bodies.map((body) => body.flatMap(ownLinesOf));
  // Decided for the whole model: if a single body has lines of its own, no edges are found for the
  // rest. Both lists keep the order of the bodies, so an index fits either.
  const lines = own.some(({ length }) => length > 0) ? own : bodies.map(edgesOf);
  if (!hasSurfaces) return lines.flat();
  return lines.flatMap((groups, index) => {
    const density = densityOf(groups, bodies[index]!);
    return groups.map((group) => ({ ...group, density }));
  });
}

function edgesOf(body: readonly Piece[]): LineGroup[] {
  const drawn = body.filter(({ triangles }) => triangles.length > 0);
  const surfaces = Map.groupBy(drawn, ({ primitive }) => primitive.getMaterial());
  // One matrix serves the whole group, as all pieces of a body have the same node.
  return [...surfaces.values()].flatMap((surface) =>
    findSurfaceEdges(meshesOf(surface)).map((edges) => ({
      positions: placed(edges, surface[0]!.matrix),
    })),
  );
}

/**
 * Length of lines per area, both in world units. Lines are already placed, but areas are not, so
 * they grow by the square of the scale, read from the matrix's first column. A unit cube with its
 * 12 edges gives 12 / 6 = 2; at twice the size, 24 / 24 = 1. Without area the density is 0.
 */
function densityOf(lines: readonly LineGroup[], body: readonly Piece[]): number {
  const area = body.reduce(
    (sum, { positions, triangles, matrix }) =>
      sum + areaOf(positions, triangles) * Math.hypot(...matrix.slice(0, 3)) ** 2,
    0,
  );
  const length = lines.reduce((sum, { positions }) => sum + lengthOf(positions), 0);
  return area > 0 ? length / area : 0;
}

function lengthOf(segments: Float32Array): number {
  let length = 0;
  for (let at = 0; at < segments.length; at += 6) {
    const along = (axis: number) => segments[at + 3 + axis]! - segments[at + axis]!;
    length += Math.hypot(along(0), along(1), along(2));
  }
  return length;
}

/** The faces of a KCL solid come one by one, but over the same vertices: a round side doesn't end where two of them meet. */
function meshesOf(surface: readonly Piece[]): readonly SurfacePiece[] {
  // Grouped by the identity of the array. Triangles over the same vertices can be strung together
  // without shifting their numbers.
  const meshes = Map.groupBy(surface, ({ positions }) => positions);
  if (meshes.size === surface.length) return surface; // copies of large ones take long
  return Array.from(meshes, ([positions, faces]) => ({
    positions,
    triangles: Uint32Array.from(faces.flatMap(({ triangles }) => [...triangles])),
  }));
}

function ownLinesOf({ primitive, positions, matrix }: Piece): LineGroup[] {
  const segments = segmentsOf(primitive, positions.length / 3);
  // No group at all rather than an empty one, since linesOf takes any group as a sign that the
  // model has its own lines.
  if (segments.length === 0) return [];
  const ends = new Float32Array(segments.length * 3);
  // Vertices are written out in pairs, six numbers a segment: 0, 1, 1, 2 becomes two segments that
  // each hold a copy of vertex 1.
  for (const [index, vertex] of segments.entries()) {
    ends.set(positions.subarray(vertex * 3, vertex * 3 + 3), index * 3);
  }
  return [{ positions: placed(ends, matrix), color: lineColorOf(primitive) }];
}

function placed(points: Float32Array, matrix: Matrix): Float32Array {
  const target = new Float32Array(points.length);
  transformInto(target, 0, points, matrix);
  return target;
}

/** Black and plain grey are what kernels give lines without a colour of their own. */
function lineColorOf(primitive: Primitive): LinearRgb | undefined {
  // A primitive without a material counts as black, and so gets no colour.
  const [red, green, blue] = primitive.getMaterial()?.getBaseColorFactor() ?? [0, 0, 0];
  const [plain] = cadMaterialDefaults.baseColorFactor;
  const isColorless =
    red === green && green === blue && (red === 0 || Math.abs(red - plain) < 1e-3);
  return isColorless ? undefined : [red, green, blue];
}
