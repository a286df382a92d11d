import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('what is being typed outlives a save that changes the parameters', async () => {
  const home = createHomeFolder();
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  const folder = join(home, 'project');
  const saveDefaults = (defaults: object) =>
    writeFileSync(
      join(folder, 'box.jscad.js'),
      `import { primitives } from '@jscad/modeling';
      export const defaultParams = ${JSON.stringify(defaults)};
      export const main = ({ box: { width } }) =>
        Object.assign(primitives.cuboid({ size: [width, 1, 1] }), { name: 'Width ' + width });`,
    );
  mkdirSync(folder);
  saveDefaults({ box: { width: 4 } });
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('box.jscad.js');
  await app.until(
    `${partsShown}?.endsWith('Width 4') && document.querySelector('#parameters input')`,
  );

  const type = (text: string) => app.inPage(`document.execCommand('insertText', false, '${text}')`);
  const values = `Array.from(document.querySelectorAll('#parameters input'), ({ value }) => value).join()`;
  await app.inPage(`document.querySelector('#parameters input').select()`);
  await type('1');
  saveDefaults({ count: 7, box: { height: 3, width: 4 } });
  await app.until(`${values} === '7,3,1'`);
  await type('2');
  expect(await app.inPage(values)).toBe('7,3,12');
  await app.inPage(`document.activeElement.blur()`);
  await app.until(`${partsShown}.endsWith('Width 12')`);
});
