import { resolveObjectURL } from 'node:buffer';
import { DOMParser } from '@xmldom/xmldom';
import { gltfFrame, modelingFrame } from '@zorlen/gltf';
import {
  FileLoader,
  ImageLoader,
  Texture,
  TextureLoader,
  type Color,
  type Mesh,
  type MeshPhongMaterial,
  type Object3D,
} from 'three';
import { AssimpError, type NamedFile, type ResolveFile } from '../backend/contract.ts';
import type { MeshScene } from './mesh-scene.ts';
import { sceneOfThree, type ScenePicture } from './three-scene.ts';
import { unreadableFile } from './unreadable-file.ts';

// The library's loaders count on a page. Here they find the little that they need of one, and load nothing by
// themselves: pictures only note where they are.
Object.assign(globalThis, { DOMParser, window: { innerWidth: 1, innerHeight: 1 } });
FileLoader.prototype.load = () => undefined;
TextureLoader.prototype.load = (url) => new Texture(pictureAt(url) as never);
ImageLoader.prototype.load = (url, onLoad) => {
  onLoad?.(pictureAt(url) as never);
  return undefined as never;
};

/** Addresses of what a model has packed are valid only for the moment. */
function pictureAt(url: string): ScenePicture {
  return { url, content: resolveObjectURL(url) };
}

export async function readFbx(file: NamedFile, resolve: ResolveFile): Promise<MeshScene> {
  const { FBXLoader } = await import('three/addons/loaders/FBXLoader.js');
  const scene = parseByThree(file, () => new FBXLoader().parse(bufferOf(file.bytes), ''));
  if (isByBlender(file.bytes)) scene.traverse(withColorsAsWritten);
  // The loader turns the scene upright, but leaves its unit: so many centimetres.
  const { unitScaleFactor = 1 } = scene.userData as { readonly unitScaleFactor?: number };
  return sceneOfThree(scene, resolve, { ...gltfFrame, metersPerUnit: unitScaleFactor / 100 });
}

/** By the creator that the header names: paths in the file may have the word, too. */
function isByBlender(bytes: Uint8Array): boolean {
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, 4096));
  return /Creator(?:S[^]{4}|: ")Blender\b/.test(start);
}

/** Blender writes linear colours, and the loader takes all for such as screens show. */
function withColorsAsWritten(object: Object3D): void {
  const { material = [] } = object as Partial<Mesh<never, MeshPhongMaterial | MeshPhongMaterial[]>>;
  for (const { color, emissive } of [material].flat()) {
    for (const one of [color, emissive]) {
      if (mended.has(one)) continue;
      mended.add(one);
      one.convertLinearToSRGB();
    }
  }
}

/** Several objects share a material. */
const mended = new WeakSet<Color>();

/**
 * VRML is meant to be in metres with Y up. But models for making things are written as they are, in millimetres and Z up,
 * by FreeCAD and services for colour printing alike.
 */
export async function readVrml(file: NamedFile, resolve: ResolveFile): Promise<MeshScene> {
  const { VRMLLoader } = await import('three/addons/loaders/VRMLLoader.js');
  const text = withOneHeader(new TextDecoder().decode(file.bytes));
  const loaded = parseByThree(file, () => new VRMLLoader().parse(text, ''));
  const scene = await sceneOfThree(loaded, resolve, modelingFrame);
  const losses = lossesOfVrml(text);
  if (losses.length > 0) {
    scene.warn(`${file.name} is shown without ${new Intl.ListFormat('en').format(losses)}.`);
  }
  return scene;
}

/** Programs that join files leave the first line of each, which the loader takes for an error. */
function withOneHeader(text: string): string {
  const [header = ''] = /^\s*#VRML.*/.exec(text) ?? [];
  return header + text.slice(header.length).replaceAll(/^\s*#VRML.*/gm, '');
}

/** What the loader leaves out without a word. */
function lossesOfVrml(text: string): string[] {
  const inlined = text.matchAll(/\bInline\s*\{[^}]*?\burl\s*\[?\s*("[^"]+")/g);
  const files = new Set(Array.from(inlined, ([, name]) => `what it takes from ${name}`));
  return [
    ...files,
    ...(/\bLOD\s*\{/.test(text) ? ['the shapes that it shows by their distance'] : []),
    ...(/\bwhichChoice\s+\d/.test(text) ? ['the shapes that it lets viewers choose from'] : []),
  ];
}

/** A damaged file shows in whatever the loader stumbles over. */
export function parseByThree(file: NamedFile, read: () => Object3D): Object3D {
  try {
    return read();
  } catch (cause) {
    if (cause instanceof AssimpError) throw cause;
    throw unreadableFile(file, cause);
  }
}

/** Some loaders take the whole memory behind an array for the file. */
export function bufferOf(bytes: Uint8Array): ArrayBuffer {
  return new Uint8Array(bytes).buffer;
}
