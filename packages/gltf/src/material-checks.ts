/*
 * Checks materials, images, textures and samplers before they go into a GLB, and throws a
 * TypeError that names the first thing found wrong. A material goes through serializeMaterial,
 * then its factors, then each texture reference that textureSlotsOf finds, and last the need for
 * tangents. References are checked against counts that the caller passes in, so nothing is looked
 * up in the scene itself. The functions keep no state, and serializeMaterial also gives callers a
 * text by which to compare materials.
 */
import type { GLTF } from '@gltf-transform/core';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { GlbScene } from './glb-scene.ts';

const ANISOTROPY = 'KHR_materials_anisotropy';
const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/avif', 'image/ktx2'];
const FILTERS = [9728, 9729, 9984, 9985, 9986, 9987];
const WRAP_MODES = [33071, 33648, 10497];

/** Whether a mesh needs texture coordinates and tangents to be drawn with the material. */
export function needsSurfaceCoordinates(material: GLTF.IMaterial | undefined): boolean {
  return material?.extensions?.[ANISOTROPY] !== undefined || textureSlotsOf(material).length > 0;
}

/** Refuses a material that can't be drawn on the primitive that it is meant for. */
export function validateGlbMaterial(
  material: unknown,
  primitive: { textureCount: number; texCoordCount: number; hasTangents: boolean },
): void {
  serializeMaterial(material); // first, since a record that holds itself would never end below
  if (!isPlainRecord(material)) throw new TypeError('Material must be a glTF material record');
  validateFactors(material);
  // The path tells the user where to look, as in "pbrMetallicRoughness.baseColorTexture". With a
  // textureCount of 0 every reference is refused.
  for (const [path, slot] of textureSlotsOf(material)) {
    if (!isPlainRecord(slot) || !isIndexBelow(primitive.textureCount, slot['index'])) {
      throw new TypeError(`Material ${path} must name a texture of the scene by its index`);
    }
    // A reference that names no set reads set 0, so a mesh without any set can't take a texture at
    // all.
    if (!isIndexBelow(primitive.texCoordCount, texCoordOf(slot))) {
      throw new TypeError(`Material ${path} needs a texture coordinate set that the mesh lacks`);
    }
  }
  const { extensions, normalTexture } = material as GLTF.IMaterial;
  // A normal texture makes up for missing tangents here; the material is refused only when both
  // are absent.
  if (extensions?.[ANISOTROPY] !== undefined && !primitive.hasTangents && !normalTexture) {
    throw new TypeError(`Material extension ${ANISOTROPY} needs a mesh with tangents`);
  }
}

/** Refuses images, textures and samplers that don't fit together. */
export function validateGlbResources({
  images = [],
  textures = [],
  samplers = [],
}: Pick<GlbScene, 'images' | 'textures' | 'samplers'>): void {
  for (const [index, image] of images.entries()) {
    if (!IMAGE_TYPES.includes(image.mimeType)) {
      throw new TypeError(`Image ${index} must have one of the types ${IMAGE_TYPES.join(', ')}`);
    }
    if (!(image.data instanceof Uint8Array) || image.data.length === 0) {
      throw new TypeError(`Image ${index} must have bytes`);
    }
  }
  for (const [index, { magFilter, minFilter, wrapS, wrapT }] of samplers.entries()) {
    // Magnifying allows just the first two entries of FILTERS, so the order of that list matters.
    const isKnown =
      isOptional(magFilter, FILTERS.slice(0, 2)) &&
      isOptional(minFilter, FILTERS) &&
      isOptional(wrapS, WRAP_MODES) &&
      isOptional(wrapT, WRAP_MODES);
    if (!isKnown)
      throw new TypeError(`Sampler ${index} must use the filters and wrap modes of glTF`);
  }
  for (const [index, { source, sampler }] of textures.entries()) {
    // A texture may leave out its image or sampler, but an index into a list that the scene lacks
    // fails, since that list counts as empty.
    if (source !== undefined && !isIndexBelow(images.length, source)) {
      throw new TypeError(`Texture ${index} must name an image of the scene by its index`);
    }
    if (sampler !== undefined && !isIndexBelow(samplers.length, sampler)) {
      throw new TypeError(`Texture ${index} must name a sampler of the scene by its index`);
    }
  }
}

/** The material's JSON text; fails where JSON would leave something out or write null for a number. */
export function serializeMaterial(material: unknown): string {
  try {
    return JSON.stringify(material, (_key, value: unknown) => {
      // JSON would turn NaN and Infinity into null and drop functions and symbols without a word.
      // A member that is undefined passes and is left out, which fits the checks here, as they
      // take it for absent.
      const isLost =
        ['bigint', 'function', 'symbol'].includes(typeof value) ||
        (typeof value === 'number' && !Number.isFinite(value));
      if (isLost) throw new TypeError(`${String(value)} has no JSON form`);
      return value;
    });
  } catch (cause) {
    const message = 'Material properties, extras and extensions must contain finite JSON values';
    throw new TypeError(message, { cause });
  }
}

function validateFactors(material: PlainRecord): void {
  const pbr = material['pbrMetallicRoughness'] ?? {};
  if (!isPlainRecord(pbr)) throw new TypeError('Material pbrMetallicRoughness must be a record');
  const rules: [name: string, value: unknown, holds: (value: unknown) => boolean, rule: string][] =
    [
      ['baseColorFactor', pbr['baseColorFactor'], isColorOf(4), 'four numbers from 0 to 1'],
      ['metallicFactor', pbr['metallicFactor'], isFraction, 'a number from 0 to 1'],
      ['roughnessFactor', pbr['roughnessFactor'], isFraction, 'a number from 0 to 1'],
      ['emissiveFactor', material['emissiveFactor'], isColorOf(3), 'three numbers from 0 to 1'],
      ['alphaMode', material['alphaMode'], isAlphaMode, '"OPAQUE", "MASK" or "BLEND"'],
      ['alphaCutoff', material['alphaCutoff'], isAmount, 'a number of at least 0'],
      ['doubleSided', material['doubleSided'], isBoolean, 'true or false'],
    ];
  for (const [name, value, holds, rule] of rules) {
    // Absent factors are left to the defaults of glTF, but null is not absent and fails its rule.
    if (value !== undefined && !holds(value))
      throw new TypeError(`Material ${name} must be ${rule}`);
  }
}

/** Every texture reference with its place; extensions name theirs as the core does. */
function textureSlotsOf(
  value: unknown,
  path: readonly string[] = [],
): [path: string, slot: unknown][] {
  if (!isPlainRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) => {
    // Extras belong to the application, so a key there that ends in "Texture" need not be a
    // reference.
    if (key === 'extras' || member === undefined) return [];
    const place = [...path, key];
    // The search stops at a slot and doesn't look inside it. The pair is wrapped once more because
    // flatMap takes one level of arrays away.
    return key.endsWith('Texture') ? [[place.join('.'), member]] : textureSlotsOf(member, place);
  });
}

/** The set that the reference reads; a texture transform may choose another than the reference itself. */
function texCoordOf(slot: PlainRecord): unknown {
  const { extensions, texCoord } = slot as unknown as GLTF.ITextureInfo;
  const transform = extensions?.['KHR_texture_transform'];
  // With ?? a set of 0 in the transform still counts: 0 there and 1 on the reference gives 0,
  // where || would give 1.
  return (isPlainRecord(transform) ? transform['texCoord'] : undefined) ?? texCoord ?? 0;
}

function isIndexBelow(count: number, value: unknown): boolean {
  // For a count of 2, only 0 and 1 pass; 2, -1, 0.5 and the text "1" don't.
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) < count;
}

function isOptional(value: unknown, known: readonly unknown[]): boolean {
  return value === undefined || known.includes(value);
}

function isColorOf(size: number): (value: unknown) => boolean {
  return (value) => Array.isArray(value) && value.length === size && value.every(isFraction);
}

function isFraction(value: unknown): boolean {
  return isAmount(value) && (value as number) <= 1;
}

function isAmount(value: unknown): boolean {
  // NaN fails the comparison. Infinity would pass, but serializeMaterial has refused it before the
  // factors are checked.
  return typeof value === 'number' && value >= 0;
}

function isAlphaMode(value: unknown): boolean {
  return value === 'OPAQUE' || value === 'MASK' || value === 'BLEND';
}

function isBoolean(value: unknown): boolean {
  return typeof value === 'boolean';
}
