/*
 * Drives the whole application as a person would, and reads the results from its page and from the
 * disk. Each test has a home folder of its own, and starting again with the same home is how a
 * restart is tried. The models put their parameters or sizes into the names of their parts, so a
 * look at the names tells which values and which state of a file a picture was built from. Builds,
 * saves and copies end at their own time, so the tests wait for what they expect before they take
 * the next step.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp, type DrivenApp } from './fixtures/driven-app.ts';

const homes: string[] = [];
afterAll(async () => {
  // The folders go only after all tests, when the applications that used them have been told to
  // quit. Windows refuses to remove a file that a process still has open, so one attempt may not
  // be enough.
  for (const home of homes) await eventually(() => rmSync(home, { recursive: true, force: true }));
});

function newHome(): string {
  const home = createHomeFolder();
  homes.push(home);
  return home;
}

function killKernelHosts({ pid }: DrivenApp): void {
  // Only children of this application's main process are matched, so another copy that runs on the
  // machine keeps its hosts. Signal 9 gives them no chance to tidy up, as in a crash.
  spawnSync('pkill', ['-9', '-P', String(pid), '-f', 'qiv-runtime-host']);
}

const status = `document.querySelector('.status').textContent`;

test('a model is built and shown, and again after its kernel host was killed', async () => {
  const app = await startApp(newHome());
  onTestFinished(app.quit);
  await app.until(`${partsShown}?.endsWith('Bracket, Screw 1, Screw 2, Screw 3, Screw 4')`);

  await app.click('#parameters [type=checkbox]');
  await app.until(`${partsShown}.endsWith(' Bracket')`);
  killKernelHosts(app);
  await app.until(`${status}.includes('built again')`);
  // With its first values the model would end with Screw 4 again. Ending with Bracket shows that
  // the rebuilt model kept the changed checkbox.
  expect(await app.inPage(partsShown)).toMatch(/ Bracket$/);

  // A model that ends every host before it is seen must not start them for ever.
  while (!(await app.inPage(`${status}.includes('isn’t being built')`))) killKernelHosts(app);
  // Once the application has given up, it takes this button to have the model built again.
  await app.click('.status button');
  await app.until(`${status}.includes('built again')`);
});

test('a model of a chosen folder follows its file and its slider, and is there again after a restart', async () => {
  const home = newHome();
  const folder = join(home, 'project');
  // The height is fixed in the text of the file and the width comes from the slider, so “50 by 4”
  // proves that both the second save and the slider have arrived.
  const model = (height: number) => `
    const { cuboid } = require('@jscad/modeling').primitives;
    const getParameterDefinitions = () =>
      [{ name: 'width', type: 'slider', initial: 20, min: 10, max: 90 }];
    const main = ({ width }) =>
      Object.assign(cuboid({ size: [width, 5, ${height}] }), { name: width + ' by ${height}' });
    module.exports = { getParameterDefinitions, main };`;
  const save = (height: number) => writeFileSync(join(folder, 'box.jscad.js'), model(height));
  mkdirSync(folder);
  save(3);

  const first = await startApp(home, { folder });
  onTestFinished(first.quit);
  await first.openModel('box.jscad.js');
  await first.until(`${partsShown}?.endsWith('20 by 3')`);
  save(4);
  await first.until(`${partsShown}.endsWith('20 by 4')`);

  // Setting a slider's value from a script fires no event, so the event is sent by hand. A browser
  // sends “input” while the slider is dragged and “change” when it is let go.
  const slideTo = (value: number, event: string) =>
    first.inPage(`{
      const slider = document.querySelector('#parameters [type=range]');
      slider.value = ${value};
      slider.dispatchEvent(new Event('${event}', { bubbles: true }));
    }`);
  await slideTo(50, 'input');
  await first.until(`${partsShown}.endsWith('50 by 4')`);
  await slideTo(50, 'change');
  const saved = join(folder, '.qiv/parameters/box.jscad.js.json');
  // What saves it may start slowly, and a quit doesn't wait for ever.
  await expect.poll(() => existsSync(saved)).toBe(true);
  // The file exists since the value 50 was saved, so its presence would prove nothing about 60.
  // Only the second start can show that.
  await slideTo(60, 'change');
  process.kill(first.pid, 'SIGTERM'); // at once: what was chosen is kept all the same

  const second = await startApp(home); // it waits for the end of the first
  onTestFinished(second.quit);
  // The folder isn't given this time. Both it and the width of 60 have to come from what the first
  // run kept.
  await second.until(`${partsShown}?.endsWith('60 by 4')`);
  await second.press('[role=menu]', 'Parameters'); // a small window has them behind the model
  await second.until(`document.querySelector('#parameters [type=text]')?.value === '60'`);
  await second.inPage(`location.assign('/home')`); // as after a model that its page died of
  await second.until(`document.querySelector('#project-name')?.textContent.startsWith('Welcome')`);
});

test('a project’s drawings, typed values, problems and exports can be worked with', async () => {
  const home = newHome();
  const folder = join(home, 'project');
  const save = (path: string, text: string) => writeFileSync(join(folder, path), text);
  // The wall's thickness lies in a file of its own, so saving that file tests whether the model
  // follows what it imports.
  mkdirSync(join(folder, 'parts'), { recursive: true });
  save('parts/sizes.ts', 'export const wall = 2;');
  save(
    'tray.replicad.ts',
    `import { drawRectangle } from 'replicad';
    import { wall } from './parts/sizes.ts';
    export const defaultParams = { tray: { width: 40 } };
    export default ({ tray }) => [
      { shape: drawRectangle(tray.width, 20).sketchOnPlane().extrude(wall), name: 'Tray' + tray.width },
      { shape: drawRectangle(tray.width, 20), name: 'Outline' },
    ];`,
  );
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('tray.replicad.ts');
  await app.until(`${partsShown}?.includes('Tray40')`);

  // This finds whichever of the pictures isn't chosen. The same selector therefore leads to the
  // drawing here and back from it further down.
  await app.click('.pictures [aria-pressed=false]');
  // An image has no natural width until it is loaded, so this waits for a drawing that can really
  // be seen.
  await app.until(`document.querySelector('.drawing').naturalWidth > 0`);
  killKernelHosts(app);
  await app.until(`${status}.includes('built again')`);
  // The person was looking at the drawing when the host died, and a rebuild must not switch the
  // picture.
  expect(await app.inPage(`document.querySelector('.drawing').hidden`)).toBe(false);
  await app.click('.pictures [aria-pressed=false]');

  const width = `document.querySelector('#parameters fieldset [type=text]')`;
  const type = async (text: string) => {
    await app.until(width);
    await app.inPage(`${width}.value = '${text}', ${width}.dispatchEvent(new Event('change'))`);
  };
  // A weight can't be a width, so the field has to report a problem.
  await type('2 kg');
  await app.until(`document.querySelector('#parameters .problem').textContent`);
  // Two inches are 2 × 25.4 = 50.8 mm. The field then shows the converted number, and the part is
  // named by it.
  await type('2 in');
  await app.until(`${partsShown}.includes('Tray50.8') && ${width}.value === '50.8'`);

  save('parts/sizes.ts', 'export const wall = 5;\nthrow new Error("Nobody knows the wall.");');
  await app.click('.issues button');
  await app.until(`document.querySelector('.code .error')?.textContent.includes('Nobody knows')`);
  const spoken = (live: string) => `document.querySelector('.viewer [${live}]').textContent`;
  await app.until(`${spoken('aria-live')} === 'Nobody knows the wall. (parts/sizes.ts, line 2)'`);
  save('parts/sizes.ts', 'export const wall = 3;');
  await app.until(`!document.querySelector('.issues li')`);
  await app.until(`${spoken('role=status')} === 'The model is right again.'`);
  // The problem and the recovery are told in two different places. The first has to be emptied, or
  // a screen reader would still find the old problem there.
  await app.until(`${spoken('aria-live')} === ''`);

  await app.press('.toolbar', 'Parts');
  // The part is hidden here so that the export below has something to warn about.
  await app.click('.tool [aria-label="Show Tray50.8"]');
  await app.press('.toolbar', 'Parts');
  expect(await app.inPage(`document.querySelector('.toolbar .acting').title`)).toMatch('hidden');
  await app.inPage(`Array.from(document.querySelectorAll('.formats button'))
    .find(({ textContent }) => textContent === 'STEP')
    .click()`);
  await app.until(`${status}.startsWith('Saved tray.step at ')`);
  const warnings = `document.querySelector('.status .warning').textContent`;
  expect(await app.inPage(warnings)).toMatch('It also has “Tray50.8”, which is hidden.');
  const exported = readFileSync(join(folder, 'tray.step'), 'utf8'); // the folder that is chosen here
  // Hiding a part changes only the view: the file has to contain it all the same. [^] also matches
  // line breaks, which a dot would not.
  expect(exported).toMatch(/^ISO-10303-21;[^]*Tray50.8/);
});

test('a file that is opened with the application gets a project of its own, unless it lies in one', async () => {
  const home = newHome();
  const project = join(home, 'Documents', 'Qiv');
  const saveModel = (folder: string, name: string) => {
    const path = join(folder, `${name}.jscad.js`);
    const cylinder = `require('@jscad/modeling').primitives.cylinder()`;
    writeFileSync(path, `exports.main = () => Object.assign(${cylinder}, { name: '${name}' });`);
    return path;
  };
  const open = async (path: string, name: string) => {
    const app = await startApp(home, { args: [path] });
    onTestFinished(app.quit);
    await app.until(`document.body.textContent.includes('View of ${name}.jscad.js')`);
    return app;
  };
  const told = `document.querySelector('#notice').textContent`;
  const modelsIn = (folder: string) =>
    readdirSync(folder).filter((name) => name.endsWith('.jscad.js'));

  const app = await open(saveModel(home, 'wheel'), 'wheel');
  expect(await app.inPage(told)).toMatch(/“wheel.jscad.js” was copied into the project “wheel”/);
  // The file lay outside the person's project, so a new one was made beside it, named by what
  // comes before the first dot: wheel.jscad.js gives “wheel”. The person's own project stays empty
  // until they press the button.
  expect([modelsIn(project), modelsIn(join(project, '../wheel'))]).toEqual([
    [],
    ['wheel.jscad.js'],
  ]);
  await app.inPage(`Array.from(document.querySelectorAll('#notice button'))
    .find(({ textContent }) => textContent === 'Add to “Qiv”')
    .click()`);
  // The click returns before the copy is made, so the folder is looked at until the file is there.
  await eventually(() => expect(modelsIn(project)).toEqual(['wheel.jscad.js']));
  await app.quit();

  // This file already lies in the person's project, so it is opened where it is: there is no
  // notice, and no second copy appears.
  const next = await open(saveModel(project, 'axle'), 'axle');
  expect(await next.inPage(told)).toBe('');
  await next.quit();
  expect(modelsIn(project).toSorted()).toEqual(['axle.jscad.js', 'wheel.jscad.js']);
});
