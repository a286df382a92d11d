import type { Material } from '@gltf-transform/core';
import { srgbToLinear } from '@zorlen/gltf';
import type { Color } from './colors.ts';

export interface PresentationFinish {
  /** In sRGB. */
  readonly color: Color;
  readonly metallic: number;
  readonly roughness: number;
}

/** Gives a part's material the look of what its colour stands for. The converter leaves colours in sRGB. */
export function applyPresentationMaterial(material: Material): void {
  if (material.getBaseColorTexture()) {
    material.setRoughnessFactor(0.6).setMetallicFactor(0);
    return;
  }
  const [red, green, blue, alpha] = material.getBaseColorFactor();
  const { color, metallic, roughness } = classifyComponentColor([red, green, blue]);
  const linear = color.map(srgbToLinear) as [number, number, number];
  material
    .setBaseColorFactor([...linear, alpha])
    .setMetallicFactor(metallic)
    .setRoughnessFactor(roughness);
}

/** What parts are made of, as far as their models' colours tell. The first rule that fits decides. */
export function classifyComponentColor(own: Color): PresentationFinish {
  const [r, g, b] = own;
  const saturation = Math.max(r, g, b) - Math.min(r, g, b);
  const light = (r + g + b) / 3;

  if (r > 0.65 && g > 0.45 && b < 0.45 && saturation > 0.25 && r >= g && g >= b) {
    return { color: [1, 0.8, 0.45], metallic: 1, roughness: 0.25 }; // gold
  }
  if (saturation < 0.08 && light > 0.55 && light < 0.95) {
    return { color: [0.83, 0.84, 0.86], metallic: 1, roughness: 0.32 }; // tin
  }
  if (saturation < 0.05 && light >= 0.95) {
    return { color: [0.92, 0.92, 0.9], metallic: 0, roughness: 0.55 }; // white plastic
  }
  if (light < 0.3 && r > 0.08 && r > 1.5 * g && g >= b) {
    return { color: [0.71, 0.56, 0.42], metallic: 0, roughness: 0.6 }; // ceramic
  }
  if (light < 0.4 && saturation < 0.1) {
    return { color: [0.05, 0.05, 0.055], metallic: 0, roughness: 0.48 }; // black plastic
  }
  if (saturation < 0.08) return { color: own, metallic: 0, roughness: 0.55 };
  if (r > g && g > b && light < 0.75 && saturation < 0.4) {
    return { color: own, metallic: 0, roughness: 0.6 };
  }
  return { color: own, metallic: 0, roughness: 0.38 };
}
