/*
 * Maps each extension to a function that imports its writer's module only when called, so choosing
 * one format doesn't load the others, and callers await the writer.
 */
import type { ModelWriter } from './contract.ts';

/** The writers by file extension. */
export const writers: Readonly<Record<string, () => Promise<ModelWriter>>> = {
  '3mf': async () => (await import('./3mf.ts')).write3mf,
  dxf: async () => (await import('./dxf.ts')).writeDxf,
  obj: async () => (await import('./obj.ts')).writeObj,
  ply: async () => (await import('./ply.ts')).writePly,
  stl: async () => (await import('./stl.ts')).writeStl,
  svg: async () => (await import('./svg.ts')).writeSvg,
  usdz: async () => (await import('./usdz.ts')).writeUsdz,
};
