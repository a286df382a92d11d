/*
 * Drives the whole app on a project folder and checks that a model whose code doesn't return can
 * be got going again. Each test writes its files, opens a model from the file list and waits until
 * the page shows the expected text. The parts' names carry the sizes they were built with, so a
 * name tells which file content and which values a picture comes from.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { partsShown } from '../../../src/main/fixtures/driven-app.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject();

/** As an endless loop, it never ends and hears nothing, but it leaves the processor to the others. */
const hang = 'Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)';

test('a model that is stuck goes on once a helper file or a value is mended', async () => {
  const { app, folder } = await openProject();
  // The body runs only when main calls width, so importing the file doesn't hang even while its
  // body does.
  const saveWidth = (body: string) =>
    writeFileSync(join(folder, 'width.ts'), `export const width = () => { ${body}; };`);
  saveWidth(hang);
  writeFileSync(
    join(folder, 'box.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    import { width } from './width.ts';
    export const defaultParams = { height: 3 };
    export const main = ({ height }) => {
      if (height < 0) ${hang};
      const size = [width(), 1, height];
      return Object.assign(primitives.cuboid({ size }), { name: size.join(' by ') });
    };`,
  );
  const status = `document.querySelector('.status').textContent`;
  // A build at 1 s doesn't count yet, one at 2 s does: the builder leaves a host alone that told
  // something up to 1000 ms before a change.
  const isStuck = `/^Building for (?!1 s)/.test(${status})`; // too long to have heard of the next change
  const height = `document.querySelector('#parameters [type=text]')`;
  const setHeight = (value: number) =>
    app.inPage(`${height}.value = ${value}, ${height}.dispatchEvent(new Event('change'))`);
  await app.click('#files [title="box.jscad.ts"]');
  await app.until(isStuck);
  saveWidth('return 4');
  // The height field has to be there too, since setHeight writes to it below.
  await app.until(`${partsShown}?.endsWith('4 by 1 by 3') && ${height}`);

  saveWidth(hang);
  await app.until(isStuck);
  saveWidth('return 5');
  await app.until(`${partsShown}.endsWith('5 by 1 by 3')`);

  // This time a value causes the hang: -1 takes the branch before size is worked out.
  await setHeight(-1);
  await app.until(isStuck);
  await setHeight(2);
  await app.until(`${partsShown}.endsWith('5 by 1 by 2')`);
});

test('a model that is stopped shows the saved value that it never ends with, and takes another', async () => {
  const { app, folder } = await openProject();
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  // With a saved step of 0 the height stays 0, below 20, and the loop in main goes on for ever.
  writeFileSync(
    join(folder, '.qiv/parameters/tower.jscad.ts.json'),
    JSON.stringify({ activeGroup: 'a', groups: { a: { values: { step: 0 } } } }),
  );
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
  await app.click('#files [title="tower.jscad.ts"]');
  await app.press('.status', 'Stop');
  const step = `document.querySelector('#parameters [type=text]')`;
  // No build has ended, so the 0 comes from a description made on a host of its own after the
  // stop.
  await app.until(`${step}?.value === '0'`);
  // 3 cm counts as 30, so one pass ends the loop at 30; a plain 3 would end it at 21.
  await app.inPage(`${step}.value = '3 cm', ${step}.dispatchEvent(new Event('change'))`);
  await app.until(`${partsShown}?.endsWith('30 high')`);
});
