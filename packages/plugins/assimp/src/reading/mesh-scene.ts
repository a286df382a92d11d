import type { GLTF } from '@gltf-transform/core';
import {
  createSurfaceMaterial,
  gltfFrame,
  LINES,
  resolveCoordinateTransform,
  TRIANGLES,
  weld,
  writeGlb,
  type Frame,
  type GlbSceneImage,
  type GlbSceneNode,
  type GlbScenePrimitive,
  type LinearColor,
} from '@zorlen/gltf';
import type { ReadModel } from './contract.ts';
import { isMirror, isPlacement, multiply, transformPoints, type Matrix } from './matrices.ts';
import { turnOver } from './polygons.ts';

type Floats = Float32Array<ArrayBuffer>;

/** A part of a shape that has one material. */
export interface Surface {
  /** x, y, z for each vertex. */
  readonly positions: Floats;
  /** Without indices, every three vertices are a triangle. */
  readonly indices?: Uint32Array<ArrayBuffer> | undefined;
  readonly normals?: Floats | undefined;
  /** u, v for each vertex, v growing downwards. */
  readonly texCoords?: Floats | undefined;
  /** Red, green, blue for each vertex, in linear light. */
  readonly colors?: Floats | undefined;
  readonly material?: GLTF.IMaterial | undefined;
  /** Triangles, unless it says otherwise. */
  readonly mode?: 'points' | 'lines' | undefined;
}

const modes = { points: 0, lines: LINES, triangles: TRIANGLES } as const;

/** Shapes as a file has them: their coordinates stay as they are, and the nodes of the GLB place them. */
export class MeshScene implements ReadModel {
  readonly warnings: string[] = [];
  readonly #frame: Matrix;
  readonly #nodes: GlbSceneNode[] = [];
  readonly #images: GlbSceneImage[] = [];

  /** Takes the file's own axes and unit. */
  constructor(frame: Frame) {
    this.#frame = resolveCoordinateTransform({ source: frame, target: gltfFrame }).matrix;
  }

  /** Each call adds a shape; those of the same surfaces share their memory. */
  add(name: string, surfaces: readonly GlbScenePrimitive[], placement?: Matrix): void {
    if (surfaces.length === 0) return;
    const matrix = placement ? multiply(this.#frame, placement) : this.#frame;
    this.#nodes.push(
      isPlacement(matrix)
        ? { name, primitives: surfaces, matrix }
        : {
            name,
            primitives: surfaces.map((surface) => deform(surface, placement!)),
            matrix: this.#frame,
          },
    );
  }

  warn(message: string): void {
    this.warnings.push(message);
  }

  addShape(name: string, surfaces: readonly Surface[]): void {
    this.add(name, surfaces.flatMap(createPrimitive));
  }

  /** Gives what materials name the picture by. */
  addTexture(image: GlbSceneImage): GLTF.ITextureInfo {
    return { index: this.#images.push(image) - 1 };
  }

  joinVertices(): void {
    const known = new Map<GlbScenePrimitive, GlbScenePrimitive>(); // copies go on sharing their memory
    for (const [index, node] of this.#nodes.entries()) {
      const primitives = node.primitives.map((one) => known.getOrInsertComputed(one, joined));
      this.#nodes[index] = { ...node, primitives };
    }
  }

  scale(factor: number): void {
    const enlarging = [factor, 0, 0, 0, 0, factor, 0, 0, 0, 0, factor, 0, 0, 0, 0, 1];
    for (const [index, node] of this.#nodes.entries()) {
      this.#nodes[index] = { ...node, matrix: multiply(enlarging, node.matrix!) };
    }
  }

  toGlb(): Uint8Array<ArrayBuffer> {
    const textures = this.#images.map((_, source) => ({ source }));
    return writeGlb({ nodes: this.#nodes, images: this.#images, textures });
  }
}

/** A material as surfaces of models have it, seen from both sides: nobody knows which of them are closed. */
export function createMaterial(name: string, color?: LinearColor): GLTF.IMaterial {
  const [red, green, blue, opacity] = color ?? [];
  // Nobody models what can't be seen: some programs write 0 for whatever is opaque.
  const seen: LinearColor | undefined = opacity === 0 ? [red!, green!, blue!, 1] : color;
  return { ...(name && { name }), ...createSurfaceMaterial({ color: seen, isClosed: false }) };
}

const plainMaterial = createMaterial('');
const tintedMaterial = createMaterial('', [1, 1, 1, 1]); // the vertices have colours of their own

/** Gives nothing for a surface without vertices. */
export function createPrimitive(surface: Surface): GlbScenePrimitive[] {
  const { positions, indices, normals, texCoords, colors, mode = 'triangles' } = surface;
  if (positions.length === 0) return [];
  if (!areFinite(positions)) {
    throw new Error('The file is damaged: some corners of its shapes are nowhere');
  }
  const { material = colors ? tintedMaterial : plainMaterial } = surface;
  return [
    {
      mode: modes[mode],
      positions,
      material: texCoords ? material : withoutTextures(material),
      ...(indices && { indices }),
      ...(normals && { normals: withUnitLength(normals) }),
      ...(texCoords && { texCoords: [texCoords] }),
      ...(colors && { colors }),
    },
  ];
}

/** `every` takes ten times as long. */
function areFinite(values: Floats): boolean {
  for (let at = 0; at < values.length; at += 1) {
    if (!Number.isFinite(values[at])) return false;
  }
  return true;
}

/** Readers of glTF refuse others. Some programs write normals as long as their triangles are large, or none at all. */
function withUnitLength(normals: Floats): Floats {
  for (let at = 0; at < normals.length; at += 3) {
    const length = Math.hypot(normals[at]!, normals[at + 1]!, normals[at + 2]!);
    if (Math.abs(length - 1) < 1e-6) continue;
    if (length > 0 && length < Infinity) {
      for (const axis of [0, 1, 2]) normals[at + axis]! /= length;
    } else {
      normals.set([0, 0, 1], at);
    }
  }
  return normals;
}

/** A picture has no place on a surface without texture coordinates. */
function withoutTextures(material: GLTF.IMaterial): GLTF.IMaterial {
  const { normalTexture: _, pbrMetallicRoughness, ...others } = material;
  const { baseColorTexture: __, ...factors } = pbrMetallicRoughness ?? {};
  return { ...others, pbrMetallicRoughness: factors };
}

/** Surfaces with more than positions are joined by their readers, if at all. */
function joined(surface: GlbScenePrimitive): GlbScenePrimitive {
  const { mode, indices, normals, texCoords, colors } = surface;
  if (mode !== TRIANGLES || indices || normals || texCoords || colors) return surface;
  const { positions, ids } = weld([surface.positions]);
  return { ...surface, positions, indices: ids[0]! };
}

/** glTF nodes don't shear, so the vertices themselves have to. */
function deform(surface: GlbScenePrimitive, matrix: Matrix): GlbScenePrimitive {
  const { normals: _, ...others } = surface; // they would lean the wrong way, and are made anew
  const deformed = { ...others, positions: transformPoints(surface.positions, matrix) };
  if (surface.mode !== TRIANGLES || !isMirror(matrix)) return deformed;
  const count = surface.positions.length / 3;
  const indices = Uint32Array.from(surface.indices ?? Array(count).keys());
  turnOver(indices);
  return { ...deformed, indices };
}
