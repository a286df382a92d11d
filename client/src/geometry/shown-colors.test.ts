/*
 * Measures in the running app how bright the middle of a drawn model is, and judges by that number
 * whether colours, lines and cuts look right. Each test gives a model's text to `showFromFront`,
 * which writes it into an opened project, waits until its size is shown and turns to the front
 * view. The brightness is polled, since the picture follows a press only after a while. Menu items
 * flip their state, so each step depends on the presses before it.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { debugPage } from '../../../src/main/fixtures/driven-app.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject();

/**
 * Both walls have 40 × 40 bricks, 1.5 mm apart, so they are 60 mm wide: the last brick starts at
 * 39 × 1.5 = 58.5. The first is one solid with narrow gaps before a plate, the second 1600 shapes
 * that touch.
 */
const walls = {
  'whole.scad': `color("peru") {
    translate([0, 1, 0]) cube([60, 3, 60]);
    for (x = [0 : 39], z = [0 : 39]) translate([x * 1.5, 0, z * 1.5]) cube([x < 39 ? 1.4 : 1.5, 5, z < 39 ? 1.4 : 1.5]);
  }`,
  'loose.jscad.ts': `import { colors, primitives, transforms } from '@jscad/modeling';
    const brick = primitives.cuboid({ size: [1.5, 5, 1.5] });
    const place = (at) => [1.5 * (at % 40), 0, 1.5 * Math.floor(at / 40)];
    const peru = colors.colorNameToRgb('peru');
    export const main = () =>
      Array.from({ length: 1600 }, (_, at) => colors.colorize(peru, transforms.translate(place(at), brick)));`,
};

test.for(Object.entries(walls))('bricks have their colour from afar: %s', async ([path, text]) => {
  const { brightness, toggle } = await showFromFront(path, text);
  const plain = 122; // without lines
  // Allows about 79 to 165, so edges that crowd together from afar may darken the wall, but not
  // blacken it.
  await expect.poll(async () => Math.abs((await brightness()) / plain - 1)).toBeLessThan(0.35);
  // Lines by themselves hide nothing.
  await toggle('Surfaces');
  await toggle('Lines');
  // Surfaces and lines are both off now, which leaves the light ground.
  await expect.poll(brightness).toBeGreaterThan(200);
  await toggle('Lines');
  await expect.poll(brightness).toBeLessThan(120);
  await toggle('Surfaces');
});

test('gold is as bright as yellow paint', async () => {
  const { brightness } = await showFromFront(
    'gold.replicad.ts',
    `import { makeBaseBox } from 'replicad';
    export default () => ({ shape: makeBaseBox(60, 5, 60), color: '#d4b05a', metalness: 1 });`,
  );
  const paint = 143;
  await expect.poll(async () => Math.abs((await brightness()) / paint - 1)).toBeLessThan(0.15);
});

test('nothing is left of a wall whose back lies in the plane of a cut', async () => {
  // The small block makes the model 5 mm deep, so the wall's back at 2.5 mm lies halfway.
  const { app, brightness, toggle } = await showFromFront(
    'pierced.scad',
    `difference() {
      cube([60, 2.5, 60]);
      for (x = [0 : 8], z = [0 : 8]) translate([6 + 6 * x, -1, 6 + 6 * z])
        rotate([-90, 0, 0]) cylinder(r = 0.5 + x * z % 5 * 0.4, h = 9, $fn = 60);
    }
    cube([3, 5, 3]);`,
  );
  await expect.poll(brightness).toBeLessThan(200);
  await toggle('Lines');
  await toggle('Surfaces');
  await expect.poll(brightness).toBeGreaterThan(230);
  // Taken while nothing is drawn, as the exact value that the cut has to reach at the end.
  const ground = await brightness();
  await toggle('Surfaces');
  await expect.poll(brightness).toBeLessThan(200);
  await toggle('Lines');
  await app.press('.viewer .toolbar', 'Cut');
  await app.until(`{
    const ticks = Array.from(document.querySelectorAll('.viewer .cut label'));
    const tick = ticks.find(({ textContent }) => textContent === 'Front to back');
    tick?.click();
    tick !== undefined;
  }`);
  await app.press('.viewer .toolbar', 'Cut'); // its card lies over the picture
  await expect.poll(brightness).toBe(ground);
});

async function showFromFront(path: string, text: string) {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, path), text);
  await app.openModel(path);
  await app.until(
    `document.querySelector('.viewer .size')?.textContent.endsWith('60 × 5 × 60 mm')`,
  );
  await app.press('.viewer .menu', 'Front');
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  /** Of the picture's middle, from 0 to 255. */
  const brightness = async () => {
    const clip = await app.inPage(`{
      const { x, y, width, height } = document.querySelector('.view').getBoundingClientRect();
      ({ x: x + width / 2 - 20, y: y + height / 2 - 20, width: 40, height: 40, scale: 1 });
    }`);
    const { data } = (await debug('Page.captureScreenshot', { clip })) as { readonly data: string };
    // The page itself decodes the picture. Every fourth byte is opacity and is left out, or black
    // would count as about 64 instead of 0.
    return app.inPage(`{
      const bytes = Uint8Array.from(atob('${data}'), (one) => one.charCodeAt(0));
      createImageBitmap(new Blob([bytes])).then((image) => {
        const context = new OffscreenCanvas(40, 40).getContext('2d');
        context.drawImage(image, 0, 0);
        const samples = context.getImageData(0, 0, 40, 40).data.filter((_, at) => at % 4 < 3);
        return samples.reduce((sum, sample) => sum + sample, 0) / samples.length;
      });
    }`) as Promise<number>;
  };
  return { app, brightness, toggle: (title: string) => app.press('.viewer .menu', title) };
}
