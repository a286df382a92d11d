/*
 * Turns a tree of three.js objects into a MeshScene of glTF primitives. World matrices are brought
 * up to date first, since both the placements and the poses of skinned meshes rest on them. Each
 * mesh that is left after skies are dropped then has its materials converted, its geometry cut
 * into one surface for each material group, and the result added under a name and a world matrix.
 * Surfaces and materials are kept for reuse within one call, so copies of a part cost little more
 * than a matrix.
 */
import type { Blob } from 'node:buffer';
import type { GLTF } from '@gltf-transform/core';
import { gltfFrame, type Frame, type GlbScenePrimitive } from '@zorlen/gltf';
import {
  BackSide,
  Mesh,
  SkinnedMesh,
  Vector3,
  type BufferGeometry,
  type Material,
  type MeshStandardMaterial,
  type Object3D,
  type Texture,
} from 'three';
import type { ResolveFile } from '../backend/contract.ts';
import { createMaterial, createPrimitive, MeshScene } from './mesh-scene.ts';
import { flipTexCoords, TextureLoader } from './textures.ts';

/** What a texture has in place of an image. */
export interface ScenePicture {
  /**
   * Its presence tells MaterialConverter that an image is one of these; a texture with any other
   * image is left out.
   */
  readonly url: string;
  /** The bytes of a picture that the model itself has. */
  readonly content: Blob | undefined;
}

/** Takes over what a loader of the three library has read: meshes as they stand at first, with colours and pictures. */
export async function sceneOfThree(
  root: Object3D,
  resolve: ResolveFile,
  frame: Frame = gltfFrame,
): Promise<MeshScene> {
  root.updateMatrixWorld(true);
  const scene = new MeshScene(frame);
  const materials = new MaterialConverter(scene, resolve);
  // The key is the geometry and its materials in order, so a mesh with the same shape but another
  // colour gets surfaces of its own.
  const known = new Map<string, readonly GlbScenePrimitive[]>();
  for (const mesh of meshesIn(root)) {
    const looks = [mesh.material].flat();
    const key = [mesh.geometry.uuid, ...looks.map(({ uuid }) => uuid)].join();
    // A skinned mesh is worked out anew each time, because its vertices depend on its bones and
    // not on the geometry alone.
    let surfaces = mesh instanceof SkinnedMesh ? undefined : known.get(key);
    if (!surfaces) {
      surfaces = surfacesOf(mesh, await Promise.all(looks.map((look) => materials.convert(look))));
      known.set(key, surfaces);
    }
    scene.add(nameOf(mesh), surfaces, mesh.matrixWorld.toArray());
  }
  return scene;
}

function meshesIn(root: Object3D): Mesh[] {
  const meshes: Mesh[] = [];
  root.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    // A sphere seen from within and drawn without regard to depth is a backdrop, which would
    // otherwise count towards the model's size. One such material is enough to drop the mesh.
    const isSky = [object.material]
      .flat()
      .some(({ side, depthTest }) => side === BackSide && !depthTest);
    if (!isSky) meshes.push(object);
  });
  return meshes;
}

/** Many files name only the group around a mesh. */
function nameOf(object: Object3D): string {
  // Starts with the object itself: a nameless mesh in a nameless group within "lamp" is called
  // "lamp". If nothing up to the root has a name, it is empty.
  for (let named: Object3D | null = object; named; named = named.parent) {
    if (named.name) return named.name;
  }
  return '';
}

/** One for each material that the mesh has. */
function surfacesOf(mesh: Mesh, materials: readonly GLTF.IMaterial[]): GlbScenePrimitive[] {
  const { geometry } = mesh;
  const positions =
    mesh instanceof SkinnedMesh ? posedPositions(mesh) : valuesOf(geometry, 'position', 3);
  if (!positions) return [];
  // Colours in the geometry count only if a material asks for them; otherwise they are ignored, as
  // three.js does.
  const hasColors = [mesh.material].flat().some(({ vertexColors }) => vertexColors);
  const texCoords = valuesOf(geometry, 'uv', 2);
  // Normals of a skinned mesh belong to the pose at rest and wouldn't fit the moved vertices, so
  // they are left out.
  const attributes = {
    positions,
    normals: mesh instanceof SkinnedMesh ? undefined : valuesOf(geometry, 'normal', 3),
    texCoords: texCoords && flipTexCoords(texCoords),
    colors: hasColors ? valuesOf(geometry, 'color', 3) : undefined,
  };
  // Without an index, every three vertices in a row are a triangle: 18 numbers make 6 vertices and
  // the corners 0 to 5.
  const corners = geometry.index
    ? Uint32Array.from(geometry.index.array)
    : Uint32Array.from({ length: positions.length / 3 }, (_, index) => index);
  if (geometry.groups.length === 0) {
    return createPrimitive({ ...attributes, indices: corners, material: materials[0] });
  }
  return geometry.groups.flatMap(({ start, count, materialIndex = 0 }) => {
    // A group may reach past the end, even with an infinite count. With 12 corners, a start of 6
    // and a count of 100, this takes slice(6, 18), which gives the last 6.
    const indices = corners.slice(start, start + Math.min(count, corners.length));
    // A group that names a material the mesh doesn't have gets the first one.
    const material = materials[materialIndex] ?? materials[0];
    return indices.length > 0 ? createPrimitive({ ...attributes, indices, material }) : [];
  });
}

/** Where the bones put the vertices. */
function posedPositions(mesh: SkinnedMesh): Float32Array<ArrayBuffer> {
  // Reads the bones' world matrices, so it has to come after updateMatrixWorld in sceneOfThree.
  // The positions stay in the mesh's own space, and its world matrix still applies to them.
  mesh.skeleton.update();
  const { count } = mesh.geometry.getAttribute('position');
  const positions = new Float32Array(count * 3);
  const vertex = new Vector3();
  for (let index = 0; index < count; index += 1) {
    mesh.getVertexPosition(index, vertex).toArray(positions, index * 3);
  }
  return positions;
}

/**
 * Copies through getComponent, so interleaved and normalized attributes come out as plain numbers,
 * and components beyond the size, such as the alpha of a colour, are dropped. The array is new, so
 * changing it leaves shared geometry alone.
 */
function valuesOf(
  geometry: BufferGeometry,
  name: string,
  size: number,
): Float32Array<ArrayBuffer> | undefined {
  const attribute = geometry.getAttribute(name);
  if (!attribute) return undefined;
  const values = new Float32Array(attribute.count * size);
  for (let index = 0; index < attribute.count; index += 1) {
    for (let component = 0; component < size; component += 1) {
      values[index * size + component] = attribute.getComponent(index, component);
    }
  }
  return values;
}

class MaterialConverter {
  readonly #textures: TextureLoader;
  readonly #converted = new Map<Material, Promise<GLTF.IMaterial>>();

  constructor(scene: MeshScene, resolve: ResolveFile) {
    this.#textures = new TextureLoader(scene, resolve);
  }

  convert(material: Material): Promise<GLTF.IMaterial> {
    // The promise is stored before the work is done, so meshes that ask for the same material at
    // the same time wait for one conversion.
    return this.#converted.getOrInsertComputed(material, async () => {
      // The kinds of materials have these members in common, or lack them.
      const { name, color, opacity, map, normalMap } = material as MeshStandardMaterial;
      // A material without a colour becomes white, which leaves a picture on it unchanged.
      const [red = 1, green = 1, blue = 1] = color?.toArray() ?? [];
      const baseColorTexture = await this.#load(map);
      const normalTexture = await this.#load(normalMap);
      const converted = createMaterial(name, [
        toFraction(red),
        toFraction(green),
        toFraction(blue),
        toFraction(opacity),
      ]);
      return {
        ...converted,
        pbrMetallicRoughness: {
          ...converted.pbrMetallicRoughness,
          ...(baseColorTexture && { baseColorTexture }),
        },
        ...(normalTexture && { normalTexture }),
      };
    });
  }

  async #load(texture: Texture | null | undefined): Promise<GLTF.ITextureInfo | undefined> {
    const { url, content } = (texture?.image ?? {}) as Partial<ScenePicture>;
    return url === undefined ? undefined : this.#textures.load(url, content);
  }
}

/** Some files lack what the loader counts on, and others have colours that shine. */
function toFraction(value: number | undefined = 1): number {
  // Missing or NaN becomes 1, 1.8 becomes 1, and -0.2 becomes 0.
  return Number.isNaN(value) ? 1 : Math.min(1, Math.max(0, value));
}
