/*
 * Checks the size rule that decides whether an export runs without a thread of its own. It builds
 * small GLB files whose mesh is stored once and shown by many nodes.
 */
import { writeGlb, writeGlbJson, readGlbJson, createSurfaceMaterial } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { isSmallExport } from './small-exports.ts';

const material = createSurfaceMaterial({ isClosed: true });

/** A strip of triangles that so many nodes show. */
function glbOf(corners: number, copies = 1): Uint8Array {
  const positions = Float32Array.from({ length: corners * 3 }, (_, at) => at % 7);
  const glb = writeGlb({ nodes: [{ name: 'a', primitives: [{ mode: 4, positions, material }] }] });
  const json = readGlbJson(glb);
  const nodes = Array.from({ length: copies }, () => ({ mesh: 0 }));
  // Every node points at mesh 0, so more copies add nodes but no accessors.
  return writeGlbJson(glb, { ...json, nodes });
}

test('an export is small only where all copies of its shapes together are', () => {
  const isSmall = (bytes: Uint8Array, to = 'stl') =>
    isSmallExport([{ name: 'a.glb', bytes }], { to });
  // Corners are multiplied by nodes: 100 copies of 3000 make at least 300,000, past the limit of
  // 50,000.
  expect(isSmall(glbOf(3000))).toBe(true);
  expect(isSmall(glbOf(3000, 10))).toBe(true);
  expect(isSmall(glbOf(3000, 100))).toBe(false);
  expect(isSmall(glbOf(60_000))).toBe(false);
  // With 30 corners, size can't be why the next two are refused.
  const glb = glbOf(30);
  const json = { ...readGlbJson(glb), extensionsUsed: ['EXT_mesh_gpu_instancing'] };
  expect(isSmall(writeGlbJson(glb, json))).toBe(false);
  expect(isSmall(glb, 'glb')).toBe(false); // files of people are read in a thread, whatever they hold
  expect(isSmall(new TextEncoder().encode('solid'))).toBe(false);
});
