/*
 * Checks which file of a project is tried first as its model, and which ones take the place of a
 * model that is gone.
 */
import { desktopKernelIds } from '@zorlen/desktop-runtime/kernel-ids';
import { expect, test, vi } from 'vitest';

// The same kernels as in the tests of models' names: in one process, the page reads them once.
vi.stubGlobal('qivPage', { bootstrap: { runtimeKernelIds: [...desktopKernelIds, 'build123d'] } });
/**
 * Imported only here because static imports run before any other statement, and so before
 * `qivPage` exists.
 */
const { firstModels, startingWithMoved } = await import('./first-models.ts');

// In the first case "carriage-600" is "carriage" and a hyphen, so the script goes ahead of its
// export. "casement" merely begins with "case", and "old/case.py" is in another folder, so neither
// script does.
test.each([
  ['carriage-600.stl carriage.stl carriage.ts rail.ts', 'carriage.ts'],
  ['carriage-600.stl carriage.scad', 'carriage.scad'],
  ['case.stl flash.py', 'case.stl'],
  ['case.stl old/case.py', 'case.stl'],
  ['casement.stl case.py', 'casement.stl'],
  ['notes.md plate.ts', 'plate.ts'],
])('of %s, %s is shown first', (paths, first) => {
  expect(firstModels(paths.split(' '))[0]).toBe(first);
});

// Only the name counts, not the folder. With undefined nothing matches, and the order stays.
test.each([
  ['tray.scad', 'pots/tray.scad pots/assembly.scad pots/lid.scad'],
  ['cup.scad', 'pots/assembly.scad pots/lid.scad pots/tray.scad'],
  [undefined, 'pots/assembly.scad pots/lid.scad pots/tray.scad'],
])('after %s is gone, others are tried in this order: %s', (gone, order) => {
  const models = ['pots/assembly.scad', 'pots/lid.scad', 'pots/tray.scad'];
  expect(startingWithMoved(models, gone)).toEqual(order.split(' '));
});
