import type { GLTF } from '@gltf-transform/core';
import { srgbToLinear, type LinearColor } from '@zorlen/gltf';
import { toPlainText } from './encodings.ts';
import { createMaterial } from './mesh-scene.ts';
import type { TextureLoader } from './textures.ts';

/** What a material library says of a material, by its keywords in lower case, and "linear" if its colours are. */
export type MtlEntry = ReadonlyMap<string, string>;

/** The materials of a library by their names; none where it is missing. */
export function parseMtl(bytes: Uint8Array = new Uint8Array()): Map<string, MtlEntry> {
  const text = new TextDecoder().decode(toPlainText(bytes));
  const isLinear = /^\s*# Blender\b/.test(text); // others write colours as screens show them
  const materials = new Map<string, Map<string, string>>();
  let current: Map<string, string> | undefined;
  for (const line of text.split('\n')) {
    const [, keyword = '', value = ''] = /^\s*(\S+)\s+(.*?)\s*$/.exec(line) ?? [];
    if (keyword.toLowerCase() === 'newmtl') {
      materials.set(value, (current = new Map(isLinear ? [['linear', '']] : [])));
    } else if (!keyword.startsWith('#')) {
      current?.set(keyword.toLowerCase(), value);
    }
  }
  return materials;
}

/** The pictures that the material names, the one of its colour first. */
export function texturesOf(entry: MtlEntry): { readonly color?: string; readonly normal?: string } {
  const color = entry.get('map_kd');
  const normal = entry.get('norm');
  return {
    ...(color && { color: withoutOptions(color) }),
    ...(normal && { normal: withoutOptions(normal) }),
  };
}

/** "-s 1 1 1 -clamp on My wood.png" names "My wood.png". */
function withoutOptions(value: string): string {
  return value.replace(/^(?:-[a-z]+(?:\s+(?:on|off|[-+.\d]\S*|[rgbmlz]))+\s+)+(?=\S)/i, '');
}

export async function createMtlMaterial(
  textures: TextureLoader,
  name: string,
  entry: MtlEntry,
): Promise<GLTF.IMaterial> {
  const { color, normal } = texturesOf(entry);
  const baseColorTexture = color ? await textures.load(color) : undefined;
  const normalTexture = normal ? await textures.load(normal) : undefined;
  const emissiveFactor = channelsOf(entry, 'ke');
  const material = createMaterial(name, colorOf(entry, baseColorTexture !== undefined));
  return {
    ...material,
    pbrMetallicRoughness: {
      ...material.pbrMetallicRoughness,
      ...(baseColorTexture && { baseColorTexture }),
    },
    ...(normalTexture && { normalTexture }),
    ...(emissiveFactor && { emissiveFactor }),
  };
}

/** Some programs leave the colour black where a picture takes its place; then it would hide the picture. */
function colorOf(entry: MtlEntry, hasTexture: boolean): LinearColor | undefined {
  const diffuse = channelsOf(entry, 'kd');
  const isBlack = diffuse?.every((channel) => channel === 0);
  const [red, green, blue] = !diffuse || (hasTexture && isBlack) ? [1, 1, 1] : diffuse;
  const opacity = Number(entry.get('d')?.split(/\s+/).at(-1) ?? 1 - Number(entry.get('tr') ?? 0));
  return [red, green, blue, opacity >= 0 && opacity < 1 ? opacity : 1];
}

function channelsOf(
  entry: MtlEntry,
  keyword: string,
): [red: number, green: number, blue: number] | undefined {
  const value = entry.get(keyword) ?? '';
  const channels = value.split(/\s+/).slice(0, 3).map(Number);
  if (value === '' || !channels.every((channel) => channel >= 0)) return undefined;
  const [red = 0, green = red, blue = red] = channels.map((channel) =>
    entry.has('linear') ? Math.min(1, channel) : srgbToLinear(Math.min(1, channel)),
  );
  return [red, green, blue];
}
