/*
 * Checks which names count as models and which do so by their ending alone; "maybe" is for script
 * endings that helper code has too.
 */
import { desktopKernelIds } from '@zorlen/desktop-runtime/kernel-ids';
import { expect, test, vi } from 'vitest';

// The module reads this global while it loads, so the stub comes before a dynamic import, which
// isn't hoisted.
vi.stubGlobal('qivPage', { bootstrap: { runtimeKernelIds: [...desktopKernelIds, 'build123d'] } });
const { isModelName, isSurelyModelName } = await import('./model-names.ts');

test.for([
  ['meshes/PART.STL', 'surely'],
  ['Bracket.Step', 'surely'],
  ['box.manifold.ts', 'surely'],
  ['gear.ts', 'maybe'],
  ['TOOLS.JS', 'maybe'],
  ['moon.mjs', 'maybe'],
  ['gear.jscad', 'surely'],
  ['box.build123d.py', 'surely'],
  ['gear.py', 'maybe'],
  ['board.tsx', 'maybe'],
  ['board.circuit.tsx', 'surely'],
  ['step', 'no'],
  ['notes.md', 'no'],
  ['bracket.gcode.3mf', 'no'],
  ['plate.metrova.ts', 'no'],
  ['metrova.config.ts', 'no'],
] as const)('%s is a model: %s', ([path, answer]) => {
  expect([isModelName(path), isSurelyModelName(path)]).toEqual([
    answer !== 'no',
    answer === 'surely',
  ]);
});
