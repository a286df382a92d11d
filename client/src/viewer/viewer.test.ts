/*
 * Drives the running application through its page: a test writes model files into a project
 * folder, opens them, and waits for what the page shows or what is saved to disk. Expressions for
 * the page are sent as text, and the value of the last statement in a block is its result. Where
 * genuine mouse or touch input matters, it goes through the browser's debugging port instead of
 * dispatched events. Most of the tests take their project from one shared opener and follow one
 * another in the same page, so they close tools and end emulation themselves; the last one starts
 * an application of its own.
 */
import { copyFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import {
  createHomeFolder,
  debugPage,
  partsShown,
  scrollFromSlider,
  startApp,
  windowSize,
} from '../../../src/main/fixtures/driven-app.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject();

// Cutting a block from itself leaves nothing, so the thirteen such parts bring warnings, while
// Left and Right are the ones that can be seen and measured.
test('a folded problem leaves the picture where it is, more of them give it room, and measurements are drawn into it', async () => {
  const { app, folder } = await openProject();
  // Each part without a shape is warned of.
  writeFileSync(
    join(folder, 'blocks.replicad.ts'),
    `import { makeBaseBox } from 'replicad';
    const block = makeBaseBox(20, 20, 20);
    const nothing = block.clone().cut(block.clone());
    export default () => [
      { shape: block.clone().translate(-13, 0, 0), name: 'Left' },
      { shape: block.clone().translate(13, 0, 5), name: 'Right' },
      ...Array.from({ length: 13 }, (_, index) => ({ shape: nothing.clone(), name: 'Gone ' + index })),
    ];`,
  );
  await app.click('#files [title="blocks.replicad.ts"]');
  await app.until(`${partsShown}?.includes('Left, Right')`);
  // Two digits are asked for, so the test goes on when at least ten warnings have been counted,
  // not at the first few.
  await app.until(`/^\\d\\d problems/.test(document.querySelector('.fold')?.textContent)`);
  const heightOf = (selector: string) => `document.querySelector('${selector}').clientHeight`;
  // While folded, the problems lie over the picture: the canvas is as high as the whole viewer,
  // and the list is low and shows a single entry.
  await app.until(`${heightOf('.view')} === ${heightOf('.viewer')}`); // nothing has moved
  expect(await app.inPage(`document.querySelector('.found').clientHeight`)).toBeLessThan(45);
  expect(await app.inPage(`document.querySelectorAll('.issues li').length`)).toBe(1);
  await app.click('.fold');
  await app.until(`document.querySelectorAll('.issues li').length >= 13`);
  // Unfolded, the list takes height from the scene. The canvas may still be higher than the scene,
  // but by less than 60 pixels, so little of it is covered.
  await app.until(`${heightOf('.view')} < ${heightOf('.scene')} + 60`); // most of it is seen

  await app.press('.toolbar', 'Measure');
  await app.until(`document.querySelector('.tool') !== null`);
  // Clicks beside the middle, at 12 % of the canvas's shorter side: in one of 800 × 600 that is 72
  // pixels to the left or right, where a block is and not the gap. A dispatched event sets off no
  // others, as a real press would, so pointerdown, pointerup and click are all sent by hand.
  const clickAside = (side: 1 | -1) =>
    app.inPage(`{
      const canvas = document.querySelector('.view');
      const { left, top, width, height } = canvas.getBoundingClientRect();
      const aside = 0.12 * Math.min(width, height);
      const x = left + width / 2 + ${side} * aside;
      const place = { clientX: x, clientY: top + height / 2, bubbles: true };
      canvas.dispatchEvent(new PointerEvent('pointerdown', place));
      canvas.dispatchEvent(new PointerEvent('pointerup', place));
      canvas.dispatchEvent(new MouseEvent('click', place));
    }`);
  await clickAside(-1);
  await clickAside(1);
  await app.press('.tool', 'Smallest distance between Left and Right');
  // The blocks are 20 wide and centred at -13 and 13, so Left ends at x = -3 and Right begins at x
  // = 3, which makes 6. That Right stands 5 higher changes nothing, since their heights still
  // overlap.
  await app.until(`document.querySelector('.dimensions text')?.textContent === '6 mm'`);
  // The text could be right while both ends of the line fall on one spot, so the line must also
  // have a length on the screen.
  await app.until(`{
    const { x1, x2 } = document.querySelector('.dimensions line');
    Math.abs(x1.baseVal.value - x2.baseVal.value) > 2;
  }`);
  // The same button closes the tool again, so the next test finds the toolbar as this one did.
  await app.press('.toolbar', 'Measure');
});

test('a narrow view, as one of three side by side, still tells what became of its export', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'plate.scad'), 'cube([123.25, 118.75, 40.5]);');
  await app.openModel('plate.scad');
  // The page may still show the model of the test before; this width belongs to the plate alone,
  // so it tells that the new one has been built.
  await app.until(`document.querySelector('.size')?.textContent.includes('123.25')`);
  const setWidth = async (width: string) => {
    await app.inPage(`document.querySelector('.viewer').style.width = '${width}'`);
  };
  // Registered before the width is changed, so it is undone even if a later step fails.
  onTestFinished(() => setWidth('')); // the next test has the same page
  await setWidth('9rem');
  await app.press('.formats', 'STL');
  // It isn't enough that the words are in the document: they must lie between the left and right
  // edges of the viewer. Until they appear, `place` is undefined, the first comparison is false,
  // and `place.right` isn't read.
  await app.until(`{
    const words = Array.from(document.querySelectorAll('.status span'));
    const saved = words.find(({ textContent }) => textContent.startsWith('Saved plate.stl'));
    const { left, right } = document.querySelector('.viewer').getBoundingClientRect();
    const place = saved?.getBoundingClientRect();
    place?.left >= left && place.right <= right;
  }`);
});

test('the part under the pointer is named, and a double click measures it once', async () => {
  const { app, folder } = await openProject();
  writeFileSync(
    join(folder, 'plate.replicad.ts'),
    `import { makeBaseBox } from 'replicad';
    export default () => [{ shape: makeBaseBox(60, 40, 5), name: 'Base plate' }];`,
  );
  await app.click('#files [title="plate.replicad.ts"]');
  await app.until(`${partsShown}?.endsWith('Base plate')`);
  // Chromium writes its debugging port into this file in its data folder, which lies beside the
  // project. Input sent through it is hit-tested by the browser like that of a real mouse.
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  // The middle of the canvas is on the plate; the corner, 3 pixels in from the left and bottom
  // edges, is beside it.
  const { x, y, corner } = (await app.inPage(`{
    const { x, y, width, height } = document.querySelector('.view').getBoundingClientRect();
    ({ x: x + width / 2, y: y + height / 2, corner: { x: x + 3, y: y + height - 3 } });
  }`)) as { readonly x: number; readonly y: number; readonly corner: object };
  // `more` is spread last, so that `corner` can replace the usual place.
  const mouse = (type: string, more: object) =>
    debug('Input.dispatchMouseEvent', { type, x, y, ...more });
  const label = `document.querySelector('.viewer .part')`;
  await mouse('mouseMoved', {});
  await app.until(`!${label}.hidden && ${label}.textContent === 'Base plate'`);
  await mouse('mouseMoved', corner);
  await app.until(`${label}.hidden`);

  await app.press('.toolbar', 'Measure');
  await app.until(
    `document.querySelector('.tool .guide')?.textContent.startsWith('Click a corner')`,
  );
  // A double click is two presses in one place, counted 1 and 2. The page gets a click from both,
  // and the second mustn't be taken as another face to measure to.
  for (const clickCount of [1, 2]) {
    await mouse('mousePressed', { button: 'left', clickCount });
    await mouse('mouseReleased', { button: 'left', clickCount });
  }
  await app.until(
    `document.querySelector('.tool .guide')?.textContent.startsWith('This is a face.')`,
  );
  await app.press('.toolbar', 'Measure');
});

// The button goes down on the label, moves by one pixel while held, and comes up. A browser can
// take that for the start of a text selection instead of a click, and the box must be ticked all
// the same.
test('a box is ticked also by a hand that slips on its words', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'plate.scad'), 'cube([40, 40, 4]);');
  await app.openModel('plate.scad');
  await app.until(`${partsShown}?.endsWith('cube')`);
  await app.press('.toolbar', 'Cut');
  await app.until(`document.querySelector('.cut > .tick')`);
  const { x, y } = (await app.inPage(`{
    const { x, y, width, height } = document.querySelector('.cut > .tick').getBoundingClientRect();
    ({ x: x + width / 2, y: y + height / 2 });
  }`)) as { readonly x: number; readonly y: number };
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  // `buttons: 1` says that the left button is down during the move; without it the move would be
  // mere hovering.
  const mouse = { button: 'left', buttons: 1, clickCount: 1, y };
  await debug('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed', x });
  await debug('Input.dispatchMouseEvent', { ...mouse, type: 'mouseMoved', x: x + 1 });
  await debug('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased', x: x + 1 });
  await app.until(`document.querySelector('.cut input').checked`);
});

test('fingers see what a mouse would have to find, and move a drawing as a map', async () => {
  const { app, folder } = await openProject();
  writeFileSync(
    join(folder, 'label.replicad.ts'),
    `import { drawRectangle } from 'replicad';
    const outline = drawRectangle(40, 20);
    export default () => [outline.sketchOnPlane().extrude(2), outline];`,
  );
  await app.openModel('label.replicad.ts');
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  // Two points are needed for the pinch below. The setting belongs to the page and outlasts the
  // test, so it is switched off at the end.
  await debug('Emulation.setTouchEmulationEnabled', { enabled: true, maxTouchPoints: 2 });
  await app.press('.toolbar', 'Parts');
  // No pointer hovers over the row here, so the button has to be opaque by itself.
  await app.until(`getComputedStyle(document.querySelector('.alone')).opacity === '1'`);
  await app.press('.toolbar', 'Parts');

  await app.click('.pictures [aria-pressed=false]');
  await app.until(`document.querySelector('.drawing')?.naturalWidth > 0`);
  // The first two are the middle of the paper in the window, the other two the way from the
  // paper's own corner to that middle. The latter are needed to reckon where the sheet should lie.
  const [x, y, left, top] = (await app.inPage(`{
    const { x, y, width, height } = document.querySelector('.paper').getBoundingClientRect();
    [x + width / 2, y + height / 2, width / 2, height / 2];
  }`)) as [number, number, number, number];
  // Offsets count from the middle of the paper. A finger's id is its place in the list, so it
  // stays the same finger from one call to the next. `End` is sent without points, which means
  // that no finger is left on the screen.
  const touch = (type: string, ...offsets: (readonly [number, number])[]) =>
    debug('Input.dispatchTouchEvent', {
      type: `touch${type}`,
      touchPoints: offsets.map(([right, down], id) => ({ id, x: x + right, y: y + down })),
    });
  // Compares enlargement and shift in one distance, so that all three must fit within 0.1 at the
  // same moment. The enlargement is measured from layout widths because the sheet grows in width;
  // its transform is read for the shift alone.
  const isAt = (scale: number, right: number, down: number) =>
    app.until(`{
      const [paper, sheet] = document.querySelectorAll('.paper, .paper > div');
      const { e, f } = new DOMMatrix(sheet.style.transform);
      const enlarged = sheet.offsetWidth / paper.offsetWidth;
      Math.hypot(enlarged - ${scale}, e - ${right}, f - ${down}) < 0.1;
    }`);
  await touch('Start', [0, 0]);
  // One finger goes to its goal in four steps, by way of (15, 10), (30, 20) and (45, 30), as a
  // drag gives a row of moves and not one jump.
  for (const part of [0.25, 0.5, 0.75, 1]) await touch('Move', [60 * part, 40 * part]);
  await touch('End');
  await isAt(1, 60, 40);
  // The fingers begin 40 pixels apart and end 120 apart, which enlarges the sheet 3 times around
  // the middle of the paper.
  await touch('Start', [-20, 0], [20, 0]);
  for (const wide of [30, 40, 50, 60]) await touch('Move', [-wide, 0], [wide, 0]);
  await touch('End');
  // With a `left` of 200, the sheet's edge is at 60 and the point between the fingers lies 140
  // into it. Enlarged, that is 420, so the edge must go to 200 - 420 = -220 for the point to stay.
  await isAt(3, left - 3 * (left - 60), top - 3 * (top - 40)); // what was between the fingers is there still
  await debug('Emulation.setTouchEmulationEnabled', { enabled: false });
});

test('two fingers on a picture make a magnified page small again', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'dice.scad'), 'cube(8);');
  await app.openModel('dice.scad');
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  await debug('Emulation.setTouchEmulationEnabled', { enabled: true, maxTouchPoints: 2 });
  await debug('Emulation.setPageScaleFactor', { pageScaleFactor: 3 });
  // Waits for the page to notice the magnification too, not just for the browser to apply it: the
  // canvas must lie within `.magnified` before the fingers touch it.
  await app.until(`visualViewport.scale === 3 && document.querySelector('.magnified canvas')`);
  const touch = (type: string, ...points: (readonly [number, number])[]) =>
    debug('Input.dispatchTouchEvent', {
      type: `touch${type}`,
      touchPoints: points.map(([x, y], id) => ({ id, x, y })),
    });
  // A third of the page fills the window, with the picture in the middle.
  const [x, y] = (await app.inPage(`[innerWidth / 2, innerHeight / 2]`)) as [number, number];
  // The fingers close from 160 to 20 pixels apart, an eighth. From a scale of 3 that would lead to
  // 0.375, so the pinch reaches well past 1, where the page has to stop.
  await touch('Start', [x - 80, y], [x + 80, y]);
  for (const wide of [60, 40, 20, 10]) await touch('Move', [x - wide, y], [x + wide, y]);
  await touch('End');
  await app.until(`visualViewport.scale === 1 && !document.querySelector('.magnified')`);
  await debug('Emulation.setTouchEmulationEnabled', { enabled: false });
});

test('a finger that scrolls the joints of a lamp leaves them where they are', async () => {
  const { app, folder } = await openProject();
  const lamp = join(import.meta.dirname, '../../public/models/lamp.replicad.ts');
  copyFileSync(lamp, join(folder, 'lamp.replicad.ts'));
  await app.openModel('lamp.replicad.ts');
  await app.press('.toolbar', 'Motion');
  const slider = `document.querySelector('.drive input')`;
  await app.until(`${slider} !== null`);
  // Makes the tool lower than its content; otherwise there would be nothing to scroll.
  await app.inPage(`document.querySelector('.tool').style.height = '5rem'`);
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  await scrollFromSlider(app, debug, slider);
  // The scrolling is awaited first. The slider is at 0 before the touch as well, so its value
  // tells something only once the finger has had an effect.
  await app.until(`document.querySelector('.tool').scrollTop > 0`);
  await app.until(`${slider}.valueAsNumber === 0`);
  await debug('Emulation.setTouchEmulationEnabled', { enabled: false });
  await app.press('.toolbar', 'Motion');
});

test('a lamp that moves is stopped on its way, and put back', async () => {
  const { app, folder } = await openProject();
  const lamp = join(import.meta.dirname, '../../public/models/lamp.replicad.ts');
  copyFileSync(lamp, join(folder, 'bow.replicad.ts'));
  await app.openModel('bow.replicad.ts');
  await app.press('.toolbar', 'Motion');
  const place = `document.querySelector('.drive input')?.valueAsNumber`;
  // Lets two frames pass, and the timeout lets the second be finished, before the slider is read.
  // A step of the motion that was already asked for has then been taken, and can't be mistaken for
  // a stop that failed.
  const placeInTwoFrames = `new Promise((tell) =>
    requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(() => tell(${place})))))`;
  // Stopping leaves the joint where it got to, so the place isn't 0; putting back returns it to 0.
  // In both cases a second reading must equal the first, which it wouldn't if the motion went on.
  for (const [button, isPutBack] of [
    ['Stop a bow', false],
    ['Put back', true],
  ] as const) {
    await app.press('.tool', 'Play a bow');
    await app.until(`${place} > 0`);
    await app.press('.tool', button);
    const reached = await app.inPage(placeInTwoFrames);
    expect(reached === 0).toBe(isPutBack);
    expect(await app.inPage(placeInTwoFrames)).toBe(reached);
  }
  await app.press('.toolbar', 'Motion');
});

test('on a tablet the page is as wide as the screen, also while something reaches beyond it', async () => {
  const { app, folder } = await openProject();
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  // `mobile` brings the viewport rules of a handheld device, where content that reaches beyond the
  // screen can widen the page. The strip added below is 1000 pixels wide against a screen of 820.
  const tablet = { width: 820, height: 1180, deviceScaleFactor: 2, mobile: true };
  await debug('Emulation.setDeviceMetricsOverride', tablet);
  await app.inPage(`{
    const wide = document.body.appendChild(document.createElement('div'));
    wide.id = 'wide';
    wide.style.cssText = 'position: absolute; top: 0; width: 1000px; height: 1px';
    new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  }`);
  // Had the strip widened the page, this would be more than 820. The two frames above give the
  // layout time to take the strip in.
  expect(await app.inPage('innerWidth')).toBe(820);
  await app.inPage(`document.querySelector('#wide').remove()`);
  // The page is shared, so it gets back the window size that the other tests count on.
  await debug('Emulation.setDeviceMetricsOverride', windowSize);
});

test('an export doesn’t take the place of a file that its model builds on', async () => {
  const { app, folder } = await openProject();
  // A corner of a cube with edges of length 1 along the axes. `scale(7)` makes it 7 × 7 × 7 mm,
  // which shows that the import was read.
  const original = `solid lid
    facet normal 0 0 -1 outer loop vertex 0 0 0 vertex 0 1 0 vertex 1 0 0 endloop endfacet
    facet normal 0 -1 0 outer loop vertex 0 0 0 vertex 1 0 0 vertex 0 0 1 endloop endfacet
    facet normal -1 0 0 outer loop vertex 0 0 0 vertex 0 0 1 vertex 0 1 0 endloop endfacet
    facet normal 1 1 1 outer loop vertex 1 0 0 vertex 0 1 0 vertex 0 0 1 endloop endfacet
    endsolid lid`;
  writeFileSync(join(folder, 'lid.stl'), original);
  // Exporting `lid.scad` as STL would by its name give `lid.stl`, the very file that it imports.
  writeFileSync(join(folder, 'lid.scad'), 'scale(7) import("lid.stl");');
  await app.click('#files [title="lid.scad"]');
  await app.until(`document.querySelector('.viewer .size')?.textContent.endsWith('7 × 7 × 7 mm')`);
  await app.click('.export');
  // The list of formats may not be there yet. The block ends in false until the button is found,
  // and in true once it has been clicked.
  await app.until(`{
    const formats = Array.from(document.querySelectorAll('.formats button'));
    const stl = formats.find(({ textContent }) => textContent === 'STL');
    stl?.click();
    stl !== undefined;
  }`);
  // The new file is awaited before the old one is compared; before the export is written, the old
  // one would be unchanged in any case.
  await expect.poll(() => existsSync(join(folder, 'lid 2.stl'))).toBe(true);
  expect(readFileSync(join(folder, 'lid.stl'), 'utf8')).toBe(original);
});

test('an exported picture shows the side that is turned to the person, without hidden parts', async () => {
  const { app, folder } = await openProject();
  // Both plates are 20 wide and 20 high, one behind the other along y, so from the front or the
  // back the nearer hides the other and the middle of the picture has one colour.
  writeFileSync(
    join(folder, 'pair.jscad.js'),
    `const { primitives, colors, transforms } = require('@jscad/modeling');
    const part = (name, y, color) =>
      Object.assign(
        colors.colorize(color, transforms.translateY(y, primitives.cuboid({ size: [20, 5, 20] }))),
        { name },
      );
    exports.main = () => [part('Front', -5, [1, 0, 0]), part('Back', 5, [0, 0, 1])];`,
  );
  await app.click('#files [title="pair.jscad.js"]');
  await app.until(`${partsShown}?.endsWith('Front, Back')`);
  const picture = join(folder, 'pair.png');
  /** The picture's middle, as its strongest colour. */
  const takePicture = async () => {
    // The file of the previous call has to go, or its mere existence would pass for the new
    // picture.
    rmSync(picture, { force: true });
    await app.press('.viewer .formats', 'PNG');
    await expect.poll(() => existsSync(picture)).toBe(true);
    // The bytes are handed over as base64 within the expression and decoded by the browser. The
    // pixel comes as red, green, blue and alpha; green is skipped, since the parts are pure red or
    // pure blue.
    return app.inPage(`{
      const bytes = Uint8Array.from(atob('${readFileSync(picture, 'base64')}'), (one) => one.charCodeAt(0));
      createImageBitmap(new Blob([bytes])).then((image) => {
        const context = new OffscreenCanvas(image.width, image.height).getContext('2d');
        context.drawImage(image, 0, 0);
        const [red, , blue] = context.getImageData(image.width / 2, image.height / 2, 1, 1).data;
        return red > blue ? 'red' : 'blue';
      });
    }`);
  };
  await app.press('.viewer .menu', 'Front');
  expect(await takePicture()).toBe('red');
  await app.press('.viewer .menu', 'Back');
  expect(await takePicture()).toBe('blue');
  await app.press('.toolbar', 'Parts');
  // The eye is still behind the model, where Back stood in front. With it hidden, the rear of the
  // red plate is seen.
  await app.click('.viewer [aria-label="Show Back"]');
  expect(await takePicture()).toBe('red');
  await app.press('.toolbar', 'Parts');
});

test('a view keeps what is hidden, cut and measured, and shows it again', async () => {
  const { app, folder } = await openProject();
  // Called again with another width, it overwrites the model and so brings about a new build of
  // the same file.
  const save = (width: number) =>
    writeFileSync(
      join(folder, 'boxes.jscad.js'),
      `const { cuboid } = require('@jscad/modeling').primitives;
      const part = (name, size) => Object.assign(cuboid({ size }), { name });
      exports.main = () => [part('Long', [${width}, 10, 10]), part('Short', [20, 5, 5])];`,
    );
  save(50.8);
  await app.click('#files [title="boxes.jscad.js"]');
  await app.until(`${partsShown}?.endsWith('Long, Short')`);
  const size = `document.querySelector('.viewer .size').textContent`;
  // Looks for the button by its exact text and clicks it as soon as it exists. The search ends
  // with that click, so a button that toggles is pressed once.
  const choose = (buttons: string, title: string) =>
    app.until(`{
      const all = Array.from(document.querySelectorAll('.viewer ${buttons}'));
      const found = all.find(({ textContent }) => textContent === '${title}');
      found?.click();
      found !== undefined;
    }`);
  await app.until(`${size}.endsWith('50.8 × 10 × 10 mm')`);
  await choose('.menu button', 'in');
  // 50.8 mm / 25.4 = 2 in, and 10 mm / 25.4 = 0.394 in.
  await app.until(`${size}.endsWith('2 × 0.394 × 0.394 in')`);

  await choose('.toolbar > button', 'Parts');
  await choose('.tool .row', 'Long');
  await app.until(`${size}.startsWith('Long')`);
  await app.click('.viewer [aria-label="Show Long"]'); // it isn't chosen any more either
  // What is left is Short: 20 / 25.4 = 0.787 and 5 / 25.4 = 0.197. The size therefore counts the
  // parts that are shown, and the name of the chosen part is gone.
  await app.until(`${size}.trim() === '0.787 × 0.197 × 0.197 in'`);
  await app.click('.viewer [aria-label="Show Short"]');
  await app.until(`${size}.trim() === 'All parts are hidden'`);
  await app.click('.viewer [aria-label="Show Short"]');
  await choose('.menu button', 'Left'); // a new cut takes away what stands before the eye
  await choose('.toolbar > button', 'Cut');
  await app.click('.viewer .cut [type=checkbox]');
  await choose('.menu button', 'Save this view …');
  await app.until(`document.querySelector('dialog input') !== null`);
  // Types into the focused field as a person would, input event included, which setting its value
  // wouldn't give.
  await app.inPage(`document.execCommand('insertText', false, 'Only the short one')`);
  await app.click('dialog [type=submit]');
  const record = join(folder, '.qiv/views/only-the-short-one.json');
  await expect.poll(() => existsSync(record)).toBe(true);
  expect(JSON.parse(readFileSync(record, 'utf8'))).toMatchObject({
    entryPath: 'boxes.jscad.js',
    hiddenParts: ['Long'],
    section: { active: true, cuts: [{ kind: 'plane', plane: 'yz', isFlipped: true }] },
    grid: { unit: 'in' },
  });

  // The cut and the hidden part are undone here, so that what is seen after the saved view is
  // chosen must come from its record.
  await app.click('.viewer .cut [type=checkbox]');
  await choose('.toolbar > button', 'Parts');
  await choose('.tool button', 'Show all');
  save(25.4); // another build leaves the view as it is
  // Long is now 25.4 mm, thus 1 in, and is shown again. The saved view then hides it in the new
  // build too, where parts are known by the same names.
  await app.until(`${size}.endsWith('1 × 0.394 × 0.394 in')`);
  await choose('.menu button', 'Only the short one');
  await app.until(`${size}.endsWith('0.787 × 0.197 × 0.197 in')`);

  // Exports are made as it was chosen, now and the next time.
  const program = join(folder, 'boxes.gcode'); // the folder that is chosen here
  // Reads the setting from a comment line of the program. The `m` flag lets `^` match at the start
  // of any line, not just of the file.
  const layerHeight = () => /^; layer_height = (.+)/m.exec(readFileSync(program, 'utf8'))?.[1];
  await app.click('.viewer [aria-label^="Print program (.gcode) with"]');
  await app.until(`{
    const labels = Array.from(document.querySelectorAll('dialog label'));
    labels.find(({ textContent }) => textContent.startsWith('Layer height'))?.control.focus();
    document.activeElement.inputMode === 'decimal';
  }`);
  // Written with a decimal comma, which must arrive in the program as 0.12.
  await app.inPage(`document.execCommand('insertText', false, '0,12')`);
  await app.click('dialog [type=submit]');
  await expect.poll(() => existsSync(program) && layerHeight()).toBe('0.12');
  const warning = `document.querySelector('.viewer .status .warning')?.textContent`;
  await app.until(`${warning}?.includes('The cut is only in the picture.')`);
  // Without the old file, the next one found must come from the second export, which goes without
  // the dialog and has to remember 0.12.
  rmSync(program);
  await choose('.formats button', 'Print program (.gcode)');
  await expect.poll(() => existsSync(program) && layerHeight()).toBe('0.12');
});

test('an export is saved though the person has turned to another model, and the window waits for it', async () => {
  const { app, folder } = await openProject();
  // Nothing wakes the `Atomics.wait`, so it blocks for the whole of its time: 1 ms at first, and 3
  // seconds once the parameter is 3000. That keeps the build unfinished while the person turns
  // away.
  writeFileSync(
    join(folder, 'slow.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    export const defaultParams = { milliseconds: 1 };
    export const main = ({ milliseconds }) => {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
      return Object.assign(primitives.cube(), { name: 'Slow after ' + milliseconds });
    };`,
  );
  writeFileSync(
    join(folder, 'quick.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    export const main = () => Object.assign(primitives.cube(), { name: 'Quick' });`,
  );
  await app.click('#files [title="slow.jscad.ts"]');
  const time = `document.querySelector('#parameters [type=text]')`;
  await app.until(`${partsShown}?.endsWith('Slow after 1') && ${time}?.value === '1'`);
  // Setting a value from a script fires no event, so the change is announced by hand.
  await app.inPage(`${time}.value = 3000, ${time}.dispatchEvent(new Event('change'))`);
  // The export must be asked for while the build is running; pressed earlier, it could still
  // concern the model that took 1 ms.
  await app.until(`document.querySelector('.status').textContent.startsWith('Building')`);
  await app.press('.formats', 'STL');
  await app.click('#files [title="quick.jscad.ts"]');
  await app.until(`${partsShown}?.endsWith('Quick')`);
  // `dispatchEvent` gives false as long as a listener prevents the default, which is how a page
  // holds its window open. Once it gives true, the file must be there, so it is checked without
  // waiting.
  await app.until(`dispatchEvent(new Event('beforeunload', { cancelable: true }))`); // the window may close
  expect(existsSync(join(folder, 'slow.stl'))).toBe(true);
});

// Needs its own home and start, because the browser takes the switch from its command line. What
// runs at the end goes in reverse order: the application quits first, and then its folder is
// removed, with retries.
test('without 3D graphics all else works, and the person is told', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const browser = join(home, 'browser.sh');
  const script = readFileSync(browser, 'utf8');
  writeFileSync(browser, script.replace('exec chromium', 'exec chromium --disable-3d-apis'));
  const app = await startApp(home);
  onTestFinished(app.quit);
  await app.until(`document.querySelector('.viewer .hint')?.textContent.includes('WebGL')`);
  await app.until(`document.querySelector('.code')?.textContent.includes('jscad')`);
  await app.until(`document.querySelector('#parameters input') !== null`);
  await app.until(`document.querySelectorAll('.formats button').length > 0`);
});
