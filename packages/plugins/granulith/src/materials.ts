/*
 * Takes private, checked copies of the materials and pictures that a model supplies. Each entry
 * point copies first and validates the copy, so what was checked is exactly what is kept. Plain
 * data is copied through JSON, while picture bytes go through a typed array. Failures are rethrown
 * as TypeError with a prefix that says which part of the model they concern, and with the first
 * error as cause.
 */
import { isPlainRecord, messageOf } from '@zorlen/core';
import {
  validateGlbMaterial,
  validateGlbResources,
  type GlbScene,
  type GlbScenePrimitive,
} from '@zorlen/gltf';

export type Material = GlbScenePrimitive['material'];

/** The pictures that materials name by their number, as glTF has them. */
export type ModelResources = Pick<GlbScene, 'images' | 'textures' | 'samplers'>;

/** A copy of a shape's glTF material, which the model can't change any more. */
export function snapshotMaterial(
  material: unknown,
  label: string,
  textureCount: number,
): Material | undefined {
  if (material === undefined) return undefined;
  // Coordinates for pictures are made where a material needs them.
  const mesh = { textureCount, texCoordCount: 1, hasTangents: true };
  try {
    if (!isPlainRecord(material)) throw new TypeError('material must be an object.');
    const copy = snapshotJson(material);
    validateGlbMaterial(copy, mesh);
    return copy as Material;
  } catch (error) {
    throw new TypeError(`Granulith ${label}: ${messageOf(error)}`, { cause: error });
  }
}

/** Copies the pictures that come with a model, if any do. */
export function snapshotResources({
  images,
  textures,
  samplers,
}: {
  readonly [name: string]: unknown;
}): ModelResources | undefined {
  // Only undefined counts as absent. If just images are given, textures and samplers become empty
  // lists; a null goes on to listOf, which rejects it.
  if (images === undefined && textures === undefined && samplers === undefined) return undefined;
  try {
    const resources = {
      images: listOf('images', images).map(snapshotImage),
      textures: snapshotJson(listOf('textures', textures)),
      samplers: snapshotJson(listOf('samplers', samplers)),
    } as ModelResources;
    validateGlbResources(resources);
    return resources;
  } catch (error) {
    throw new TypeError(`Granulith model resources: ${messageOf(error)}`, { cause: error });
  }
}

function listOf(name: string, value: unknown = []): readonly Readonly<Record<string, unknown>>[] {
  if (Array.isArray(value) && value.every(isPlainRecord)) return value;
  throw new TypeError(`${name} must be a list of records.`);
}

function snapshotImage({ mimeType, data, name }: Readonly<Record<string, unknown>>) {
  if (!ArrayBuffer.isView(data)) throw new TypeError('the data of images must be bytes.');
  // Wrapping the view first makes any kind of view readable as bytes and limits the copy to its
  // window: 100 bytes at offset 4 of a larger buffer give a new buffer of 100 bytes.
  const bytes = new Uint8Array(data.buffer, data.byteOffset, data.byteLength).slice();
  return { mimeType, data: bytes, ...(name !== undefined && { name: String(name) }) };
}

/**
 * Not suited to picture data, since JSON would turn a typed array into an object with a key for
 * each byte.
 */
function snapshotJson<Value>(value: Value): Value {
  return JSON.parse(
    JSON.stringify(value, (_key, member: unknown) => {
      // Without this test, JSON would quietly write NaN and Infinity as null and drop functions
      // and symbols from objects. Undefined isn't caught: such a member simply disappears from the
      // copy.
      const isLost =
        ['bigint', 'function', 'symbol'].includes(typeof member) ||
        (typeof member === 'number' && !Number.isFinite(member));
      if (!isLost) return member;
      throw new TypeError(
        'Material properties, extras and extensions must contain finite JSON values.',
      );
    }),
  ) as Value;
}
