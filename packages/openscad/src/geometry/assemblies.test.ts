/*
 * Renders each generated assembly alone, with one half cut off and beside a separate block, and
 * compares volumes to within 0.05. The last case runs again with a stub reader for parts.
 */
import { expect, test } from 'vitest';
import { OpenScadEngine } from '../engine.ts';
import { renderModel } from '../fixtures/render-model.ts';
import { makeAssemblies } from './fixtures/assemblies.ts';

test.for(await makeAssemblies())('$name', async ({ file, solids, volume, leftVolume }) => {
  const binaryFiles = new Map([['a.stl', file]]);
  const whole = await renderModel('import("a.stl");', { binaryFiles });
  expect(whole.volume).toBeCloseTo(volume, 1);
  // The cube takes away x from 0 to 50, so `leftVolume` is what lies at negative x.
  const cut = 'difference() { import("a.stl"); translate([0, -50, -50]) cube([50, 100, 100]); }';
  const left = await renderModel(cut, { binaryFiles });
  expect(left.volume).toBeCloseTo(leftVolume, 1);
  const besideBlock = 'import("a.stl"); translate([200, 0, 0]) cube(10);';
  const both = await renderModel(besideBlock, { binaryFiles });
  expect(both.volume).toBeCloseTo(volume + 1000, 1);
  // The reader gives `solids` whatever the file holds.
  const engine = new OpenScadEngine({ parts: async () => () => solids });
  const files = new Map([['a.parts', file]]);
  const model = besideBlock.replace('.stl', '.parts');
  const parts = await renderModel(model, { binaryFiles: files }, engine);
  expect(parts.volume).toBeCloseTo(volume + 1000, 1);
});
