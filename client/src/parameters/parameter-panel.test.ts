/*
 * Tests the parameter form in the running app. Each test opens a project, puts model files and
 * often saved records under .qiv/parameters into its folder, acts in the page and waits until the
 * form, the viewer or the files on disk have followed. Expressions are kept as strings because
 * they are evaluated in the page, where app.until waits for them to hold. The JSCAD models write
 * the value they were given into the name of their part, so partsShown tells what a model was run
 * with. Where events made by a script would not do what a hand does, input goes through the
 * browser's debugging protocol.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  debugPage,
  scrollFromSlider,
  partsShown,
  type DrivenApp,
} from '../../../src/main/fixtures/driven-app.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject();

/**
 * Every input in document order, joined by commas. A slider is an input too and adds an entry of
 * its own, a checkbox gives 'on' whether it is ticked or not, and a select is left out.
 */
const values = `Array.from(document.querySelectorAll('#parameters input'), ({ value }) => value).join()`;

/**
 * The event has to bubble, since the form listens for the key and not the input. The browser does
 * nothing of its own on a key event made by a script, so whatever is undone was undone by the
 * panel.
 */
const undo = (app: DrivenApp) =>
  app.inPage(`document.querySelector('#parameters input').dispatchEvent(
    new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true }))`);

test('what is being typed outlives a save that changes the parameters, and is taken back by Ctrl+Z', async () => {
  const { app, folder } = await openProject();
  const saveDefaults = (defaults: object) =>
    writeFileSync(
      join(folder, 'box.jscad.js'),
      `import { primitives } from '@jscad/modeling';
      export const defaultParams = ${JSON.stringify(defaults)};
      export const main = ({ box: { width } }) =>
        Object.assign(primitives.cuboid({ size: [width, 1, 1] }), { name: 'Width ' + width });`,
    );
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  // The model has no parameter called Size, so this value is saved for nothing and has to be
  // reported as no longer used.
  const ofFormerParameter = { activeGroup: 'a', groups: { a: { values: { Size: { at: [2] } } } } };
  writeFileSync(
    join(folder, '.qiv/parameters/box.jscad.js.json'),
    JSON.stringify(ofFormerParameter),
  );
  saveDefaults({ box: { width: 4 } });
  await app.click('#files [title="box.jscad.js"]');
  await app.until(
    `${partsShown}?.endsWith('Width 4') && document.querySelector('#parameters input')`,
  );

  const unused = `document.querySelector('#parameters .about')?.textContent`;
  await app.until(`${unused}?.startsWith('No longer used: Size / at = [2].')`);
  const type = (text: string) => app.inPage(`document.execCommand('insertText', false, '${text}')`);
  await app.inPage(`document.querySelector('#parameters input').select()`);
  await type('4'); // as it was, which changes nothing
  await app.inPage(`document.activeElement.blur()`);
  // The field was left unchanged, so it no longer counts as being edited and the new default may
  // take the place of the 4 in it.
  saveDefaults({ box: { width: 5 } });
  await app.until(`${values} === '5'`);

  await app.inPage(`document.querySelector('#parameters input').select()`);
  await type('1');
  // Two parameters come in above the one being typed in, so the form is built anew around it. Of
  // the values 7,3,1 the first two are the new count and height; the last is the typed 1, which
  // must not give way to the model's 4.
  saveDefaults({ count: 7, box: { height: 3, width: 4 } });
  await app.until(`${values} === '7,3,1'`);
  // Nothing is selected before this, so the 2 lands behind the 1 only if the focus and the caret
  // have outlived the rebuilding.
  await type('2');
  expect(await app.inPage(values)).toBe('7,3,12');
  await app.inPage(`document.activeElement.blur()`);
  await app.until(`${partsShown}.endsWith('Width 12')`);

  await app.click('#parameters .heading button');
  await app.until(`${partsShown}.endsWith('Width 4') && !${unused}`);
  // Two changes were made, the width of 12 and then the reset. The first undo takes back the reset
  // and brings 12 again, the second takes back the 12 and leaves the model's own 4. The value of
  // the former parameter is not among what returns.
  await undo(app);
  await app.until(`${partsShown}.endsWith('Width 12')`);
  await undo(app);
  await app.until(`${partsShown}.endsWith('Width 4') && ${values} === '7,3,4'`);
});

test('no value is called unused while half a line hides the parameters of an OpenSCAD model', async () => {
  const { app, folder } = await openProject();
  const model = '/* [Size] */\nwidth = 4;\ncube(width);\n';
  const write = (text: string) => writeFileSync(join(folder, 'half.scad'), text);
  // The comment in the model puts width into the group Size, and the record holds it there too, so
  // it is still in use. Only depth has no parameter any more.
  const record = { activeGroup: 'a', groups: { a: { values: { depth: 2, Size: { width: 5 } } } } };
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  writeFileSync(join(folder, '.qiv/parameters/half.scad.json'), JSON.stringify(record));
  write(model);
  await app.click('#files [title="half.scad"]');
  const unused = `document.querySelector('#parameters .about')?.textContent`;
  await app.until(`${unused}?.startsWith('No longer used: depth = 2.')`);
  // The unfinished line goes above the model, so the assignment after it can't be read either.
  // Without a list of parameters nobody can tell which saved values are unused, and the message
  // has to go until the model is whole again.
  write(`cube([1, 2\n${model}`);
  await app.until(`!${unused}`);
  write(model);
  await app.until(`${unused}?.startsWith('No longer used: depth = 2.')`);
});

test('saved values are shown as the model gets them, what is typed is in the export that follows, and a guessed unit can be set right', async () => {
  const { app, folder } = await openProject();
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  writeFileSync(
    join(folder, 'pin.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    export const defaultParams = { height: 1, pins: [{ radius: 4, depth: 2 }], width: 8 };
    export const main = ({ height }) =>
      Object.assign(primitives.cylinder({ height }), { name: 'Pin ' + height });`,
  );
  // Written by hand: a text with a unit, members in another order, and what no longer fits.
  const saved = { height: '1 cm', pins: [{ depth: 3, radius: 7 }], width: 'wide' };
  // Replaces the whole record, as another program would, so the form has to follow a change it
  // didn't make itself.
  const saveValues = (values: object) => {
    const record = { activeGroup: 'a', groups: { a: { values } } };
    writeFileSync(join(folder, '.qiv/parameters/pin.jscad.ts.json'), JSON.stringify(record));
  };
  saveValues(saved);
  writeFileSync(
    join(folder, 'arm.jscad.ts'),
    `import { primitives } from '@jscad/modeling';
    export const defaultParams = { angle: 1 };
    export const main = ({ angle }) =>
      Object.assign(primitives.cube(), { name: 'Arm ' + angle.toFixed(4) });`,
  );
  writeFileSync(join(folder, 'lid.scad'), '// How thick it is\nwall = 2;\ncube(wall);');
  await app.click('#files [title="pin.jscad.ts"]');
  // The saved 1 cm is shown as 10, in millimetres. The radius 7 stands before the depth 3 because
  // the model's order counts and not that of the record, and the text 'wide' doesn't fit a number,
  // so the width stays at the model's 8.
  await app.until(`${values} === '10,7,3,8'`);
  await app.until(`${partsShown}?.endsWith('Pin 10')`);

  await app.inPage(`document.querySelector('#parameters input').focus()`);
  saveValues({ ...saved, pins: [{ radius: 9, depth: 3 }] });
  await app.until(`${values} === '10,9,3,8'`);
  expect(await app.inPage(`document.activeElement.value`)).toBe('10'); // whoever types there can go on

  // The edit and the click on the export button happen in one evaluation, so no other task of the
  // page can run between them. The export has to take up the typed value by itself.
  await app.inPage(`{
    const field = document.querySelector('#parameters input');
    field.value = '2 cm';
    field.dispatchEvent(new Event('change'));
    Array.from(document.querySelectorAll('.formats button'))
      .find(({ textContent }) => textContent === 'GLB')
      .click(); // before the value can be saved
  }`);
  const exported = join(folder, 'pin-a.glb'); // the folder that is chosen here
  await expect.poll(() => existsSync(exported)).toBe(true);
  // 2 cm are 20 mm, and the name of the part is stored in the file, so the name proves which value
  // was exported. Reading as latin1 turns each byte into one character, which lets a binary file
  // be searched for text.
  expect(readFileSync(exported, 'latin1')).toContain('Pin 20');

  // The names of its fields say that one is an angle, and nobody says in which unit.
  await app.click('#files [title="arm.jscad.ts"]');
  await app.until(`${partsShown}?.endsWith('Arm 1.0000')`);
  const unit = `document.querySelector('#parameters select.unit')`;
  const change = (field: string, value: string) =>
    app.inPage(`${field}.value = '${value}', ${field}.dispatchEvent(new Event('change'))`);
  await app.until(`${unit}?.value === 'deg'`);
  await change(unit, 'rad');
  // Choosing a unit corrects what the number means and doesn't convert it: 1 degree becomes 1
  // radian, and the field still says 1.
  await app.until(`${unit}.value === 'rad' && ${values} === '1'`);
  await change(`document.querySelector('#parameters input')`, '45°');
  // A unit that is typed is converted to the one in force: 45° is π / 4, or 0.7854 in radians. The
  // record then holds the converted number, with the unit beside it under the pointer of the
  // parameter.
  await app.until(`${partsShown}.endsWith('Arm 0.7854')`);
  const record = () => readFileSync(join(folder, '.qiv/parameters/arm.jscad.ts.json'), 'utf8');
  await expect
    .poll(() => JSON.parse(record()).groups.default)
    .toMatchObject({
      values: { angle: expect.closeTo(Math.PI / 4) },
      units: { '/angle': 'rad' },
    });
  // Value and unit are changes of their own. The first undo brings back the angle 1 and must leave
  // the radians alone; only the second returns to the guessed degrees and takes the unit out of
  // the record.
  await undo(app);
  await app.until(`${partsShown}.endsWith('Arm 1.0000') && ${unit}.value === 'rad'`);
  await undo(app);
  await app.until(`${unit}.value === 'deg'`);
  await expect.poll(record).not.toContain('rad');

  await app.click('#files [title="lid.scad"]');
  await app.until(
    `document.querySelector('#parameters .about')?.textContent === 'How thick it is'`,
  );
});

test('a slider stops where the model takes its number, and lengths can be seen and typed in inches', async () => {
  const { app, folder } = await openProject();
  writeFileSync(
    join(folder, 'plate.scad'),
    `width = 120; // [20:1:300]\nheight = 5; // [0:0.5:10]\ncube([width, 1, height]);`,
  );
  await app.click('#files [title="plate.scad"]');
  const size = (text: string) =>
    `document.querySelector('.viewer .size')?.textContent.includes('${text} mm')`;
  await app.until(size('120 × 1 × 5'));
  await app.until(`document.querySelector('#parameters [type=range][aria-label=height]')`);

  const change = (selector: string, action: string) =>
    app.inPage(`{
      const field = document.querySelector('#parameters ${selector}');
      field.${action};
      field.dispatchEvent(new Event('change'));
    }`);
  await change('[type=range][aria-label=height]', 'stepUp()');
  await app.until(size('120 × 1 × 5.5'));
  await change('[type=text]', `value = '6 in'`);
  // 6 in are 152.4 mm, but the model takes its width in steps of 1 from 20 on, so it becomes 152.
  await app.until(size('152 × 1 × 5.5'));

  await change('select.unit', `value = '[in_i]'`);
  // 152 / 25.4 is 5.984, which shows that the value in force is the rounded 152 and not 152.4. The
  // unit chosen here changes only how the length is shown and typed, so the size of the model has
  // to stay.
  await app.until(`${values}.startsWith('5.984,')`);
  expect(await app.inPage(size('152 × 1 × 5.5'))).toBe(true);
  // Now that inches are chosen, a bare 2 means 2 in: 50.8 mm, which the step turns into 51.
  await change('[type=text]', `value = '2'`);
  await app.until(size('51 × 1 × 5.5'));
  await change('[type=text]', `value = '0.5'`);
  const described = `document.querySelector('#parameters [type=text][aria-invalid=true]')
    ?.ariaDescribedByElements?.map(({ textContent }) => textContent).join()`;
  // 0.5 in are 12.7 mm, which the step rounds to 13. That is below the minimum of 20, and the
  // message gives both in millimetres, since the limit comes from the model and not from the unit
  // shown.
  await app.until(`${described} === 'In mm: 13 is below the minimum 20.'`);
});

test('a wheel reaches the last of many parameters', async () => {
  const { app, folder } = await openProject();
  const sizes = Array.from({ length: 40 }, (_, index) => `size_${index} = ${index + 1};`);
  writeFileSync(join(folder, 'rack.scad'), [...sizes, 'cube(size_39);'].join('\n'));
  await app.click('#files [title="rack.scad"]');
  await app.until(`document.querySelectorAll('#parameters input').length === 40`);
  const place = `document.querySelector('#parameters').getBoundingClientRect().toJSON()`;
  const { x, y } = (await app.inPage(place)) as DOMRect;
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  // Sent through the protocol, the wheel scrolls whatever lies under the pointer, while an event
  // dispatched by a script would scroll nothing. The place is a little inside the form, and 9000
  // pixels are meant to be more than 40 parameters need, so the list stops at its end.
  const turn = { type: 'mouseWheel', x: x + 40, y: y + 40, deltaX: 0, deltaY: 9000 };
  await debug('Input.dispatchMouseEvent', turn);
  await app.until(
    `document.querySelector('#parameters .parameter:last-child').getBoundingClientRect().bottom <= innerHeight`,
  );
});

test('a finger that scrolls the parameters from a slider leaves its value alone', async () => {
  const { app, folder } = await openProject();
  const sizes = Array.from({ length: 20 }, (_, index) => `size_${index} = 30; // [1:100]`);
  writeFileSync(join(folder, 'comb.scad'), [...sizes, 'cube(size_2);'].join('\n'));
  await app.click('#files [title="comb.scad"]');
  const sliders = `document.querySelectorAll('#parameters [type=range]')`;
  await app.until(`${sliders}.length === 20`);
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  await scrollFromSlider(app, debug, `${sliders}[2]`);
  await app.until(`document.querySelector('#parameters').scrollTop > 0`);
  await app.until(`${sliders}[2].valueAsNumber === 30`);
  // The slider showing 30 again would not be enough, as a change could have been kept and taken
  // back. That there is no record shows that nothing was ever saved.
  expect(existsSync(join(folder, '.qiv/parameters/comb.scad.json'))).toBe(false);
  await debug('Emulation.setTouchEmulationEnabled', { enabled: false });
});

test('a press below a field that is left has its click, though a line comes or goes above', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'hook.scad'), 'width = 9;\nhasHole = true;\ncube(width);');
  await app.click('#files [title="hook.scad"]');
  const tick = `document.querySelector('#parameters [type=checkbox]')`;
  await app.until(`${tick} && ${values} === '9,on'`);
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  const line = `document.querySelector('#parameters .model-value').textContent`;
  // The first round brings a line above the checkbox and the second takes it away, so the box
  // moves down once and up once. It begins ticked, as the model says true, and each click has to
  // turn it over.
  const steps = [
    ['12', 'The model says 9 mm', false],
    ['9', '', true],
  ] as const;
  for (const [text, told, isTicked] of steps) {
    await app.inPage(`document.querySelector('#parameters [type=text]').select()`);
    await debug('Input.insertText', { text });
    // The place is read anew in each round, but only before the press, because the line moves the
    // box in between.
    const [x, y] = (await app.inPage(`{
      const { x, y } = ${tick}.getBoundingClientRect();
      [x + 5, y + 5];
    }`)) as [number, number];
    const mouse = { x, y, button: 'left', clickCount: 1 };
    await debug('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    // The press takes the focus from the text field, which applies the number and changes the
    // line. Waiting for that before the button is let go makes sure that the release comes at the
    // old place after the change, the very case in which a click could get lost.
    await app.until(`${line} === '${told}'`);
    await debug('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
    await app.until(`${tick}.checked === ${isTicked}`);
  }
});

test('numbers are replaced by double clicks, though a line or two come between the clicks', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'tray.scad'), 'width = 60;\ndepth = 40;\ncube([width, depth, 9]);');
  await app.click('#files [title="tray.scad"]');
  await app.until(`${values} === '60,40'`);
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  const placeOf = (index: number) =>
    app.inPage(`{
      const { x, y, width, height } = document.querySelectorAll('#parameters input')[${index}].getBoundingClientRect();
      [x + width / 2, y + height / 2];
    }`) as Promise<[number, number]>;
  // The protocol doesn't count clicks by itself: a double click is a press and release with the
  // count 1, then another with the count 2 at the same place.
  const click = async ([x, y]: readonly [number, number], clickCount: number) => {
    const mouse = { x, y, button: 'left', clickCount };
    await debug('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed' });
    await debug('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased' });
  };
  const width = await placeOf(0);
  await click(width, 1);
  await click(width, 2);
  await debug('Input.insertText', { text: '75' });
  // Measured before the first click, which leaves the width and so brings a line above the depth.
  // The second click goes to the same place, as a hand would, and must still hit the number and
  // select it, or 55 would be put into the 40 instead of replacing it.
  const depth = await placeOf(1);
  await click(depth, 1);
  await app.until(
    `document.querySelector('#parameters').innerText.includes('The model says 60 mm')`,
  );
  await click(depth, 2);
  await debug('Input.insertText', { text: '55' });
  await app.inPage(`document.activeElement.blur()`);
  await app.until(
    `document.querySelector('.viewer .size')?.textContent.includes('75 × 55 × 9 mm')`,
  );
  const record = join(folder, '.qiv/parameters/tray.scad.json');
  await expect
    .poll(
      () => existsSync(record) && JSON.parse(readFileSync(record, 'utf8')).groups.default.values,
    )
    .toEqual({ width: 75, depth: 55 });

  // In a narrow form the message about the text typed next needs more than one line, so more could
  // move between the two clicks than before.
  await app.inPage(`document.querySelector('#parameters').style.width = '15rem'`);
  const narrowWidth = await placeOf(0);
  await click(narrowWidth, 1);
  await click(narrowWidth, 2);
  await debug('Input.insertText', { text: 'as wide as the other one' });
  const problem = `document.querySelector('#parameters .problem')`;
  // At a hundredth of the speed, an animation that makes room for the message is still near its
  // start when the second click comes.
  await debug('Animation.setPlaybackRate', { playbackRate: 0.01 }); // a busy computer takes longer than a hand
  const narrowDepth = await placeOf(1);
  await click(narrowDepth, 1);
  await app.until(`${problem}.textContent !== ''`);
  await click(narrowDepth, 2);
  await debug('Input.insertText', { text: '45' });
  // Just 45 after the comma means that the double click selected the whole 55; otherwise digits of
  // it would be left.
  await app.until(`${values}.endsWith(',45')`);
  // Back at the usual speed, the animation can end, which the height checked next depends on.
  await debug('Animation.setPlaybackRate', { playbackRate: 1 });
  await app.until(`${problem}.offsetHeight > 30`); // all of it is seen then
});

test('a number that was refused is taken by the next Enter once it can be, and also where it is typed again and left', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'shelf.scad'), 'width = 70;\ndepth = 40;\ncube([width, depth, 9]);');
  await app.click('#files [title="shelf.scad"]');
  await app.until(`${values} === '70,40'`);
  const debug = await debugPage(join(folder, '../data/browser/DevToolsActivePort'));
  // Keys sent this way are handled by the browser like those of a keyboard: the text of keyDown is
  // inserted, and Enter commits the field, which a key event made by a script would not do.
  const press = async (key: string, code: number, text: string) => {
    const event = { key, code: key, windowsVirtualKeyCode: code };
    await debug('Input.dispatchKeyEvent', { ...event, type: 'keyDown', text });
    await debug('Input.dispatchKeyEvent', { ...event, type: 'keyUp' });
  };
  const type = async (text: string) => {
    await app.inPage(`document.querySelector('#parameters input').select()`);
    // The code of a character is also the code of its key for digits, '7' being 55 in both. It
    // isn't so for small letters, and only digits are typed in this test.
    for (const letter of text) await press(letter, letter.charCodeAt(0), letter);
  };
  const enter = () => press('Enter', 13, '\r');
  const records = join(folder, '.qiv/parameters');
  const record = join(records, 'shelf.scad.json');
  const saved = () =>
    existsSync(record) && JSON.parse(readFileSync(record, 'utf8')).groups.default.values;
  // Puts a plain file where the folder of the records has to be, so that writing into it fails.
  // Records from before are moved aside and brought back afterwards. The message has to be awaited
  // before that, or the value might still get saved.
  const refuse = async (text: string) => {
    if (existsSync(records)) renameSync(records, `${records}-away`);
    writeFileSync(records, ''); // nothing can be saved there
    await type(text);
    await enter();
    await app.until(`document.querySelector('#parameters .problem').textContent !== ''`);
    rmSync(records);
    if (existsSync(`${records}-away`)) renameSync(`${records}-away`, records);
  };

  await type('70');
  await enter(); // which sets nothing, as the model says so
  await refuse('75');
  expect(saved()).toBe(false);
  // The field still holds the 75 that was refused, and nothing is typed in between. The browser
  // sends no second change event for a text it has already reported, so Enter itself has to lead
  // to another try.
  await enter();
  await expect.poll(saved).toEqual({ width: 75 });
  await refuse('80');
  // The same text is typed over the refused one and the field is left without Enter. It equals
  // what was committed last, yet it has to be saved, and the old message has to go.
  await type('80');
  await app.inPage(`document.activeElement.blur()`);
  await expect.poll(saved).toEqual({ width: 80 });
  await app.until(`document.querySelector('#parameters .problem').textContent === ''`);

  // Waits for the slider to have the new maximum, so that the next Enter is judged by the new
  // limits and not by those of the model before.
  const allow = async (max: number) => {
    writeFileSync(join(folder, 'shelf.scad'), `width = 70; // [0:${max}]\ncube(width);`);
    await app.until(`document.querySelector('#parameters [type=range]')?.max === '${max}'`);
  };
  await allow(120);
  await type('150');
  await enter();
  await app.until(`document.querySelector('#parameters .problem').textContent !== ''`);
  // 150 was refused because of the limit of 120. Once the model allows 200, the number still
  // standing in the field has to be taken by Enter alone.
  await allow(200);
  await enter();
  await expect.poll(saved).toEqual({ width: 150 });
});

test('a value that is still being typed when the page goes away is saved', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'peg.scad'), 'width = 7;\ncube(width);');
  await app.click('#files [title="peg.scad"]');
  await app.until(`${values} === '7'`);
  const type = async (text: string) => {
    await app.inPage(`document.querySelector('#parameters [type=text]').select()`);
    await app.inPage(`document.execCommand('insertText', false, '${text}')`);
  };
  await type('9');
  await app.inPage(`document.activeElement.blur()`);
  // While the page still waits for that to be saved, the browser keeps it open.
  await app.until(`dispatchEvent(new Event('beforeunload', { cancelable: true }))`);
  await type('8');
  // The mark lives only as long as the old page. Without it the wait could end at once, since the
  // old page shows the typed 8 as well.
  await app.inPage('globalThis.isOldPage = true; location.reload()');
  await app.until(`!globalThis.isOldPage && ${values} === '8'`);
});

test('what somebody types for one group of values doesn’t land in another that is chosen elsewhere meanwhile', async () => {
  const { app, folder } = await openProject();
  writeFileSync(join(folder, 'tag.scad'), 'initials = "AB";\nwidth = 9;\ncube(width);');
  const record = join(folder, '.qiv/parameters/tag.scad.json');
  const groups = { 1004: { values: { initials: 'ŠK' } }, 1021: { values: { initials: 'RH' } } };
  // Only the active group differs between the two calls, so any other difference in the record at
  // the end comes from the form.
  const choose = (activeGroup: string) =>
    writeFileSync(record, JSON.stringify({ activeGroup, groups }));
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  choose('1021');
  await app.click('#files [title="tag.scad"]');
  await app.until(`${values} === 'RH,9'`);
  await app.inPage(`document.querySelector('#parameters [type=text]').select()`);
  const type = (text: string) => app.inPage(`document.execCommand('insertText', false, '${text}')`);
  // X is begun for the group 1021 and left unfinished. Once 1004 is chosen, its initials have to
  // replace it in the field, and X may be saved in neither group.
  await type('X');
  choose('1004');
  await app.until(`${values} === 'ŠK,9'`);
  await type('Y');
  // The width is changed so that a record gets written after X and Y were typed. The expected
  // groups then show that the 7 went into 1004, the group now in force, and that both initials are
  // as they were.
  await app.inPage(`{
    const width = document.querySelectorAll('#parameters [type=text]')[1];
    width.value = '7';
    width.dispatchEvent(new Event('change'));
  }`);
  await expect
    .poll(() => JSON.parse(readFileSync(record, 'utf8')).groups)
    .toEqual({ ...groups, 1004: { values: { initials: 'ŠK', width: 7 } } });
});

test('a model that was moved by a command offers the values that were set for it before', async () => {
  const { app, folder } = await openProject();
  const record = (path: string) => join(folder, `.qiv/parameters/${path}.json`);
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  writeFileSync(
    record('mount.jscad.js'),
    JSON.stringify({ activeGroup: 'a', groups: { a: { values: { wall: 6 } } } }),
  );
  writeFileSync(
    join(folder, 'mount.jscad.js'),
    `import { primitives } from '@jscad/modeling';
    export const defaultParams = { wall: 4 };
    export const main = ({ wall }) =>
      Object.assign(primitives.cuboid({ size: [wall, 9, 9] }), { name: 'Wall ' + wall });`,
  );
  await app.click('#files [title="mount.jscad.js"]');
  await app.until(`${partsShown}?.endsWith('Wall 6')`);
  const saved = () =>
    execFileSync('git', ['-C', folder, 'ls-tree', '--name-only', 'HEAD'], {
      encoding: 'utf8',
      stdio: 'pipe',
    });
  // The move may come only after the model is in the last commit; without that, nothing would link
  // the new path to the old one.
  await expect.poll(saved).toContain('mount.jscad.js'); // only the history knows that two files are one

  mkdirSync(join(folder, 'parts'));
  // Only the model is moved, and its record stays under the old path. That is why the model first
  // runs with its own 4 and the saved 6 is merely offered.
  renameSync(join(folder, 'mount.jscad.js'), join(folder, 'parts/mount.jscad.js'));
  await app.click('#files [title="parts"]');
  await app.click('#files [title="parts/mount.jscad.js"]');
  await app.until(`${partsShown}?.endsWith('Wall 4')`);
  await app.until(
    `document.querySelector('.issues .message')?.textContent.includes('“mount.jscad.js”')`,
  );
  const take = `document.querySelector('.issues .install')`;
  // The second click asks for the button again, as it may be gone after the first. If it is still
  // there, it is clicked twice, and that must not end in a notice about the file.
  await app.inPage(`(${take}.click(), ${take}?.click())`); // a double click
  await app.until(`${partsShown}?.endsWith('Wall 6') && ${values} === '6'`);
  await app.until(`document.querySelector('.issues') === null`);
  expect(await app.inPage(`document.querySelector('#notice').textContent`)).not.toContain('mount');
  // The record is moved and not copied: none is left under the old path for a later model of that
  // name to find.
  expect([record('mount.jscad.js'), record('parts/mount.jscad.js')].map(existsSync)).toEqual([
    false,
    true,
  ]);
});

test('a new model has its own values, and not those of a deleted one of its name', async () => {
  const { app, folder } = await openProject();
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  const record = join(folder, '.qiv/parameters/token.scad.json');
  // A record without its model, as a deleted file leaves behind. Its 80 differs from the 60 that
  // the new file comes with, so the value shown at the end tells which of them was used.
  writeFileSync(
    record,
    JSON.stringify({ activeGroup: 'a', groups: { a: { values: { width: 80 } } } }),
  );
  await app.press('.project-files', 'New file');
  await app.until(`document.activeElement.matches('dialog input')`);
  await app.inPage(`document.activeElement.select()`);
  await app.inPage(`document.execCommand('insertText', false, 'token.scad')`);
  await app.click('dialog [type=submit]');
  await app.until(`document.querySelector('#parameters h2')?.textContent === 'token.scad'`);
  expect(existsSync(record)).toBe(false);
  await app.until(`${values} === '60'`);
});

test('a model names the parts whose values were changed beside them, which it doesn’t take', async () => {
  const { app, folder } = await openProject();
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  const change = (values: object) =>
    write(
      '.qiv/parameters/plate.scad.json',
      JSON.stringify({ activeGroup: 'a', groups: { a: { values } } }),
    );
  mkdirSync(join(folder, '.qiv/parameters'), { recursive: true });
  write('plate.scad', 'hole = 3;\nmodule plate() cube(hole);\n');
  // In OpenSCAD, use brings in the modules of a file, and they work with the variables written
  // there. The 4 saved for plate.scad therefore doesn't reach the drawing, whose plate still has
  // the hole of 3, and the form has to say so.
  write('drawing.scad', 'use <plate.scad>\nprojection() plate();\n');
  change({ hole: 4 });
  await app.click('#files [title="drawing.scad"]');
  const told = `document.querySelector('#parameters .about')?.textContent`;
  await app.until(`${told}?.includes('plate.scad')`);
  // The record is still there but sets nothing any more, so there is no difference left to tell
  // of.
  change({});
  await app.until(`!${told}`);
});
