import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a model that is stuck goes on once a helper file or a value is mended', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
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

test('a model that is stopped shows the saved value that it never ends with, and takes another', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  writeFileSync(
    join(folder, 'tower.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    export const defaultParams = { step: 5 };
    export const main = ({ step }) => {
      let height = 0;
      while (height < 20) height += step;
      return Object.assign(primitives.cuboid({ size: [1, 1, height] }), { name: height + ' high' });
    };`,
  );
  writeFileSync(
    join(folder, '.qiv/parameters/tower.jscad.ts.json'),
    JSON.stringify({ activeGroup: 'a', groups: { a: { values: { step: 0 } } } }),
  );
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('tower.jscad.ts');
  await app.press('.status', 'Stop');
  const step = `document.querySelector('#parameters [type=text]')`;
  await app.until(`${step}?.value === '0'`);
  await app.inPage(`${step}.value = '3 cm', ${step}.dispatchEvent(new Event('change'))`);
  await app.until(`${partsShown}?.endsWith('30 high')`);
});
