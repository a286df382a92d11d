import { DOMParser } from '@xmldom/xmldom';
import { gltfFrame, modelingFrame } from '@zorlen/gltf';
import { FileLoader, Texture, TextureLoader, type Object3D } from 'three';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import type { MeshScene } from './mesh-scene.ts';
import { sceneOfThree } from './three-scene.ts';

// The library's loaders count on a page. Here they find the little that they need of one, and load nothing by
// themselves: pictures only note where they are.
Object.assign(globalThis, { DOMParser, window: { innerWidth: 1, innerHeight: 1 } });
FileLoader.prototype.load = () => undefined;
TextureLoader.prototype.load = (url) => Object.assign(new Texture(), { userData: { url } });

export async function readFbx({ bytes }: NamedFile, resolve: ResolveFile): Promise<MeshScene> {
  const { FBXLoader } = await import('three/addons/loaders/FBXLoader.js');
  const scene = new FBXLoader().parse(bufferOf(bytes), '');
  // The loader turns the scene upright, but leaves its unit: so many centimetres.
  const { unitScaleFactor = 1 } = scene.userData as { readonly unitScaleFactor?: number };
  return sceneOfThree(scene, resolve, { ...gltfFrame, metersPerUnit: unitScaleFactor / 100 });
}

/**
 * VRML is meant to be in metres with Y up. But models for making things are written as they are, in millimetres and Z up,
 * by FreeCAD and services for colour printing alike.
 */
export async function readVrml({ bytes }: NamedFile, resolve: ResolveFile): Promise<MeshScene> {
  const { VRMLLoader } = await import('three/addons/loaders/VRMLLoader.js');
  return sceneOfThree(new VRMLLoader().parse(textOf(bytes), ''), resolve, modelingFrame);
}

export async function readUsd({ bytes }: NamedFile, resolve: ResolveFile): Promise<MeshScene> {
  const { USDLoader } = await import('three/addons/loaders/USDLoader.js');
  const scene: Object3D = new USDLoader().parse(bufferOf(bytes));
  return sceneOfThree(scene, resolve);
}

function textOf(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes);
}

/** Some loaders take the whole memory behind an array for the file. */
function bufferOf(bytes: Uint8Array): ArrayBuffer {
  return new Uint8Array(bytes).buffer;
}
