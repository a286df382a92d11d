import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a model that is stuck goes on once a helper file or a value is mended', async () => {
  const home = createHomeFolder();
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  const folder = join(home, 'project');
  const saveWidth = (body: string) =>
    writeFileSync(join(folder, 'width.ts'), `export const width = () => { ${body} };`);
  mkdirSync(folder);
  saveWidth('for (;;);');
  writeFileSync(
    join(folder, 'box.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    import { width } from './width.ts';
    export const defaultParams = { height: 3 };
    export const main = ({ height }) => {
      while (height < 0);
      const size = [width(), 1, height];
      return Object.assign(primitives.cuboid({ size }), { name: size.join(' by ') });
    };`,
  );
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  const status = `document.querySelector('.status').textContent`;
  const isStuck = `/^Building for (?!1 s)/.test(${status})`; // too long to have heard of the next change
  const height = `document.querySelector('#parameters [type=text]')`;
  const setHeight = (value: number) =>
    app.inPage(`${height}.value = ${value}, ${height}.dispatchEvent(new Event('change'))`);
  await app.openModel('box.jscad.ts');
  await app.until(isStuck);
  saveWidth('return 4;');
  await app.until(`${partsShown}?.endsWith('4 by 1 by 3') && ${height}`);

  saveWidth('for (;;);');
  await app.until(isStuck);
  saveWidth('return 5;');
  await app.until(`${partsShown}.endsWith('5 by 1 by 3')`);

  await setHeight(-1);
  await app.until(isStuck);
  await setHeight(2);
  await app.until(`${partsShown}.endsWith('5 by 1 by 2')`);
});
