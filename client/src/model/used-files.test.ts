import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a model that is stuck in a helper file goes on once that file is mended', async () => {
  const home = createHomeFolder();
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  const folder = join(home, 'project');
  const saveWidth = (body: string) =>
    writeFileSync(join(folder, 'width.ts'), `export const width = () => { ${body} };`);
  mkdirSync(folder);
  saveWidth('return 4;');
  writeFileSync(
    join(folder, 'box.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    import { width } from './width.ts';
    export const main = () =>
      Object.assign(primitives.cuboid({ size: [width(), 1, 1] }), { name: 'Width ' + width() });`,
  );
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('box.jscad.ts');
  await app.until(`${partsShown}?.endsWith('Width 4')`);

  saveWidth('for (;;);');
  await app.until(`document.querySelector('#status').textContent.startsWith('Building for 2 s')`);
  saveWidth('return 5;');
  await app.until(`${partsShown}.endsWith('Width 5')`);
});
