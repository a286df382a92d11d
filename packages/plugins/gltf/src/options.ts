import { z } from 'zod';

const speed = z.int().min(0).max(10).default(5);
const bits = z.int().min(1).max(30);

/** All but `compression` are Draco's own settings, under the names that the document library has for them. */
export const gltfOptionsSchema = z.strictObject({
  compression: z.enum(['none', 'draco']).default('none'),
  method: z.enum(['edgebreaker', 'sequential']).default('edgebreaker'),
  encodeSpeed: speed,
  decodeSpeed: speed,
  quantizePosition: bits.default(14),
  quantizeNormal: bits.default(10),
  quantizeColor: bits.default(8),
  quantizeTexcoord: bits.default(12),
  quantizeGeneric: bits.default(12),
  quantizationVolume: z.enum(['mesh', 'scene']).default('mesh'),
});

export type GltfOptions = z.output<typeof gltfOptionsSchema>;
