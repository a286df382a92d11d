import type { Material } from '@gltf-transform/core';
import { cadMaterialDefaults, linearToSrgb } from '@zorlen/gltf';

/** The material's colour in linear light, with the opacity. */
export function colorOf(material: Material | null): readonly number[] {
  return material?.getBaseColorFactor() ?? [1, 1, 1, 1];
}

/** Whether the surface looks as all do that nobody has given a colour. */
export function isPlain(material: Material | null): boolean {
  return (
    !material ||
    (!material.getBaseColorTexture() &&
      colorOf(material).every(
        (part, index) => Math.abs(part - cadMaterialDefaults.baseColorFactor[index]!) < 0.01,
      ))
  );
}

/** One channel of a colour in linear light, as files have it: from 0 to 255. */
export function toSrgb(linear: number): number {
  return Math.round(255 * Math.min(1, Math.max(0, linearToSrgb(linear))));
}

/** Writes a colour as "#RRGGBB", with two more digits where the surface is transparent. */
export function toHex(color: readonly number[]): string {
  const [red = 0, green = 0, blue = 0, alpha = 1] = color;
  const parts = [
    toSrgb(red),
    toSrgb(green),
    toSrgb(blue),
    ...(alpha < 1 ? [Math.round(alpha * 255)] : []),
  ];
  return `#${parts.map((part) => part.toString(16).padStart(2, '0').toUpperCase()).join('')}`;
}
