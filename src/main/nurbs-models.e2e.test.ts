/*
 * Drives the started application through the life of one model: opening, a changed parameter, its
 * drawing, a mistake and its repair, two exports, and a model built on an export. Each step builds
 * on the state left by the ones before, so their order matters.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readGlbJson } from '@zorlen/gltf';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from './fixtures/driven-app.ts';

const status = `document.querySelector('.status').textContent`;

test('a model of exact NURBS solids is shown, changed, drawn, mended and exported', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'Documents', 'Qiv'); // the project that opened files belong to
  const path = join(folder, 'bracket.smlib.ts');
  // The argument goes into the source as it is, so '3, 20' becomes Cylinder(3, 20).
  const save = (holes: string) =>
    writeFileSync(
      path,
      `import { Box, Cylinder, render } from 'kestrelio';
      export const defaultParams = { width: 40 };
      export function main({ width }) {
        const plate = Box(width, 20, 5);
        const outline = plate.faces().top().one().outerWire();
        const pin = Cylinder(${holes});
        render(plate, { width: 80, height: 60 }).save('plate.png');
        return [
          plate.cut(pin).named('Plate' + width).colored('steelblue'),
          { shape: outline, name: 'Outline' },
        ];
      }`,
    );
  mkdirSync(folder, { recursive: true });
  save('3, 20');
  const app = await startApp(home, { folder, args: [path] });
  onTestFinished(app.quit);
  await app.until(`${partsShown}?.endsWith('Plate40')`);
  // Reading throws until the picture is written, hence the retries. Bytes 1 to 3 of a PNG file
  // spell its name.
  await eventually(() => {
    expect(readFileSync(join(folder, 'plate.png')).toString('latin1', 1, 4)).toBe('PNG');
  });

  const width = `document.querySelector('#parameters [type=text]')`;
  await app.until(width);
  // A value set by script raises no event, so one is sent. The 5 cm become 50, which the part's
  // name then shows.
  await app.inPage(`${width}.value = '5 cm', ${width}.dispatchEvent(new Event('change'))`);
  await app.until(`${partsShown}.endsWith('Plate50')`);

  // Picks a button that isn't pressed, so the same selector can leave the drawing again
  // afterwards.
  await app.click('.pictures [aria-pressed=false]');
  await app.until(`document.querySelector('.drawing').naturalWidth > 0`);
  await app.click('.pictures [aria-pressed=false]');

  // A text in place of a number makes the call fail, and the error shown in the code has to name
  // Cylinder.
  save('"abc", 20');
  await app.click('.issues button');
  await app.until(`document.querySelector('.code .error')?.textContent.includes('Cylinder')`);
  save('4, 20');
  const spoken = `document.querySelector('.viewer [role=status]').textContent`;
  await app.until(`${spoken} === 'The model is right again.'`); // the problem goes before that

  const exportAs = (format: string) =>
    app.inPage(`Array.from(document.querySelectorAll('.formats button'))
      .find(({ textContent }) => textContent === '${format}')
      .click()`);
  await exportAs('GLB');
  await app.until(`${status} .startsWith('Saved bracket.glb at ')`);
  const { nodes } = readGlbJson(readFileSync(join(folder, 'bracket.glb')));
  // The lengths must match too, so the outline may not appear as a second node.
  expect(nodes).toMatchObject([{ name: 'Plate50' }]);

  await exportAs('STEP');
  await app.until(`${status} .includes('Saved bracket.step at ')`);
  const step = readFileSync(join(folder, 'bracket.step'), 'utf8');
  // The pattern spans lines and asks for the header, the named product and a colour in this order.
  expect(step).toMatch(/^ISO-10303-21;[^]*PRODUCT\('Plate50','Plate50'[^]*COLOUR_RGB/);

  // What another program wrote can be built upon.
  writeFileSync(
    path,
    `import { fromStep } from 'kestrelio';
    import bytes from './bracket.step';
    export const main = () => fromStep(bytes).named('Read again');`,
  );
  await app.until(`${partsShown}.endsWith('Read again')`);
});
