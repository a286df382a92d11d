/*
 * Checks that askBeforeClosing holds the window while its work is pending, and that a save
 * meanwhile answers true.
 */
import { expect, test, vi } from 'vitest';
import { askBeforeClosing } from './leaving.ts';

test('the person is asked at once about an export, which may wait for them', async () => {
  let isHeld = false;
  let save = async () => false;
  vi.stubGlobal('qivPage', {
    holdWindow: (hold: boolean) => (isHeld = hold),
    onQuiesce: (handler: () => Promise<boolean>) => (save = handler),
  });
  vi.stubGlobal('document', { querySelector: () => null });
  const exporting = Promise.withResolvers<void>();
  const asking = askBeforeClosing(exporting.promise);
  expect(isHeld).toBe(true);
  // This resolves though the export is still pending; a finishAll that waited for it would hang
  // here.
  expect(await save()).toBe(true);
  exporting.resolve();
  await asking;
  expect(isHeld).toBe(false);
  expect(await save()).toBe(false);
});
