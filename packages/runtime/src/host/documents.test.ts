/*
 * Takes one document from opening to export through the client of a started host, checking the
 * answers and how often the kernel evaluated.
 */
import { expect, test } from 'vitest';
import { startHost } from './fixtures/start-host.ts';

const model = { path: 'a.box' };

test('a model is evaluated, shown, changed and exported', async () => {
  const { client, kernel } = await startHost({
    files: { 'a.box': '3 + side.txt', 'side.txt': '4' },
  });
  const document = client.open({ source: model });
  const view = document.view();
  expect(await document.evaluation()).toMatchObject({
    evaluation: { success: true, kernelId: 'box', views: [{ id: 'drawing' }, { id: 'model' }] },
  });
  // The 3 in the model plus the 4 in `side.txt` gives the width 7; scale 2 makes it 14 below.
  expect(await view.read()).toMatchObject({
    rendering: { success: true, artifact: { content: '<svg width="7" fill="black"/>' } },
  });
  await document.update({ parameters: { scale: 2 } });
  expect(await view.read()).toMatchObject({
    rendering: { artifact: { content: '<svg width="14" fill="black"/>' } },
  });
  const exported = await document.export('txt');
  expect(exported).toMatchObject({ success: true, exportId: 'text' });
  // One evaluation for opening and one for the new scale: reading views and exporting add none.
  expect(kernel.calls.filter((call) => call.startsWith('evaluate'))).toHaveLength(2);
});
