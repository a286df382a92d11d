/*
 * Checks that the reported unit of an exported GLB follows the options of the request, by running
 * the export against a made-up runtime.
 */
import { TRIANGLES, writeGlb } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { createExportModel } from './export-model.ts';

test.each([
  [{}, 'm'],
  [{ unit: { length: 'millimeter' } }, 'mm'],
])('tells the unit in which a GLB file was asked for (%j)', async (options, units) => {
  const positions = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]);
  const primitive = { mode: TRIANGLES, positions, material: {} } as const;
  const bytes = writeGlb({ nodes: [{ name: 'part', primitives: [primitive] }] });
  const files = [{ name: 'part.glb', mimeType: 'model/gltf-binary', bytes }];
  const exported = async () => ({ success: true, exportId: 'glb', files, issues: [] });
  // Both cases get the same bytes, so a difference in units can come only from the options. The
  // runtime needs no more than opening, exporting and closing here.
  const runtime = { open: () => ({ export: exported, close: () => undefined }) } as never;
  const exportModel = createExportModel({ runtime, mapRuntimeError: (error) => error as never });
  const { signal } = new AbortController();
  expect(await exportModel({ targetFile: 'a.ts', to: 'glb', options }, { signal })).toMatchObject({
    validation: { units },
  });
});
