import type { GLTF } from '@gltf-transform/core';
import { modelingFrame, type Frame } from '@zorlen/gltf';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import { toPlainText } from './encodings.ts';
import { createMaterial, MeshScene } from './mesh-scene.ts';
import { createMtlMaterial, parseMtl, type MtlEntry } from './mtl.ts';
import { ObjContent } from './obj-content.ts';
import { TextureLoader } from './textures.ts';

/** OBJ files tell neither unit nor axes. As programs around 3D printing do, we take millimetres and Z up. */
export async function readObj(file: NamedFile, resolve: ResolveFile): Promise<MeshScene> {
  const bytes = toPlainText(file.bytes);
  const content = new ObjContent(bytes);
  const scene = new MeshScene(isFromAnimation(bytes) ? animationFrame : modelingFrame);
  const materials = await createMaterials(scene, content, resolve);
  for (const [name, shape] of content.shapes) {
    const surfaces = Array.from(shape, ([materialName, part]) => ({
      ...content.surfaceOf(part),
      material: materials.get(materialName),
    }));
    scene.addShape(name, surfaces);
  }
  return scene;
}

const animationFrame: Frame = { up: '+y', forward: '+z', metersPerUnit: 0.001 };

/** Programs for pictures and films turn what they write, and name themselves in its first lines. */
function isFromAnimation(bytes: Uint8Array): boolean {
  const start = new TextDecoder().decode(bytes.subarray(0, 1000));
  return /^#.*\b(?:3ds max|blender|cinema 4d|maya|milkshape|modo)\b/im.test(start);
}

/** Makes the materials that shapes name. Those that no library tells of have a name at least. */
async function createMaterials(
  scene: MeshScene,
  { libraries, shapes }: ObjContent,
  resolve: ResolveFile,
): Promise<Map<string, GLTF.IMaterial>> {
  const entries = new Map<string, MtlEntry>();
  for (const library of libraries) {
    for (const [name, entry] of parseMtl(await resolve(library))) entries.set(name, entry);
  }
  const textures = new TextureLoader(scene, resolve);
  const materials = new Map<string, GLTF.IMaterial>();
  for (const name of new Set([...shapes.values()].flatMap((shape) => [...shape.keys()]))) {
    const entry = entries.get(name);
    if (entry) materials.set(name, await createMtlMaterial(textures, name, entry));
    else if (name !== '') materials.set(name, createMaterial(name));
  }
  return materials;
}
