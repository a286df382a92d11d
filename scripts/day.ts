// Plays a person's day, round and round, and tells what has grown meanwhile:
//   npm run day -- 25    for 25 minutes
//
// Each round goes through two projects. It saves and exports a model of each kernel, opens all panels, looks at an
// earlier point, and has the agent change a plate, whose language model is played. Models in Python and C# are left out:
// their kernels are programs that have to be brought first. It reads Linux's /proc.
import { globSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { startModelServer, thickerPlate } from '@zorlen/model-server';
import { say } from '../src/main/fixtures/chat-in-app.ts';
import { createHomeFolder, startApp } from '../src/main/fixtures/driven-app.ts';
import { hasGrown, MIN_ROUNDS } from './day/growth.ts';
import { meshModels, plate, solidModels } from './day/models.ts';
import { measureProcesses } from './day/processes.ts';

const minutes = Number(process.argv[2] ?? 60);
if (!(minutes > 0)) throw new Error('Say for how many minutes: npm run day -- 25');

const CALM_MILLISECONDS = 5000; // by then what was closed has ended
const panels = ['History', 'Branches', 'Backup', 'Terminal', 'Machines', 'Web'];

const saveWords = ': milliseconds from a save to the picture';

const home = createHomeFolder();
const temporary = join(home, 'tmp');
const meshProject = join(home, 'meshes');
const homeProject = join(home, 'Documents/Qiv');
const projects = { [meshProject]: meshModels, [homeProject]: solidModels };
for (const folder of [temporary, join(home, 'data'), ...Object.keys(projects)]) mkdirSync(folder);
const agentModels = [{ modelId: 'played', providerKind: 'anthropic', contextWindow: 100_000 }];
writeFileSync(join(home, 'data/models.json'), JSON.stringify(agentModels));
for (const [folder, models] of Object.entries(projects)) {
  writeFileSync(join(folder, 'plate.jscad.js'), plate);
  for (const [path, sourceOf] of Object.entries(models)) {
    writeFileSync(join(folder, path), sourceOf(10));
  }
}

const server = await startModelServer([thickerPlate]);
const app = await startApp(home, {
  folder: meshProject,
  env: { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'any', TMPDIR: temporary },
});
const page = (expression: string) => app.inPage(expression);
const sizeSays = (length: number) =>
  `/(?<![\\d.])${length}(?![\\d.])/.test(document.querySelector('.viewer .size')?.textContent)`;
const sizeSaysAny = `document.querySelector('.viewer .size')?.textContent.includes('mm')`;
const status = `document.querySelector('.viewer .status > :last-child')?.textContent`; // the newest

// From now on, both are among the projects that were opened last.
await app.click('#files .main'); // "Start with this example"
await choose('Close this project');
await app.click('#open-folder');
await choose('Close this project');

/** The figures of each round, by what they tell of. */
const figures = new Map<string, number[]>();
const failures = new Map<string, number>();
const begin = performance.now();
const minutesSince = () => (performance.now() - begin) / 60_000;
let round = 0;
while (minutesSince() < minutes) {
  for (const folder of Object.keys(projects)) await workIn(folder);
  await measureRound();
  round += 1;
}
tellGrowth();

await app.quit();
await server.close();
rmSync(home, { recursive: true, maxRetries: 5 });
process.exit();

async function workIn(folder: string): Promise<void> {
  await app.click(`#files [title="${folder}"]`);
  for (const [path, sourceOf] of Object.entries(projects[folder]!)) {
    await app.click(`#files [title="${path}"]`);
    if (path.endsWith('.circuit.tsx')) await app.press('.pictures', 'Board in 3-D');
    for (const step of [0, 1]) {
      const height = 20 + ((2 * round + step) % 100);
      note(path + saveWords, await save(join(folder, path), sourceOf(height), height));
    }
    await exportModel(path);
  }
  await app.click('#files [title="plate.jscad.js"]');
  await say(app, 'make the plate 1 mm thicker', `is ${6 + round} mm thick now`);
  await app.until(sizeSays(6 + round));
  await openPanels();
  await lookBack();
  await choose('Close this project');
}

/** Another program saves the model. */
async function save(path: string, source: string, height: number): Promise<number> {
  const start = performance.now();
  writeFileSync(path, source);
  await app.until(sizeSays(height));
  return performance.now() - start;
}

/** One format after the other, each in its round. */
async function exportModel(path: string): Promise<void> {
  const format = await page(`{
    const entries = [...document.querySelectorAll('.formats button:not([aria-label])')];
    const entry = entries[${round} % entries.length];
    entry?.click();
    document.querySelector('dialog [type=submit]')?.click(); // the first print program asks for the printer's size
    entry?.textContent;
  }`);
  await app.until(`!document.querySelector('dialog') && /^(Saved|The export of)/.test(${status})`);
  const told = (await page(status)) as string;
  // Exports lie in the chosen folder, where they would push the models out of sight.
  for (const name of readdirSync(meshProject)) {
    if (/^(?:board|box|tip)\b/.test(name) && !(name in meshModels)) {
      rmSync(join(meshProject, name), { recursive: true });
    }
  }
  if (told.startsWith('Saved')) return;
  const failure = `${path} as ${String(format)}: ${told}`;
  failures.set(failure, (failures.get(failure) ?? 0) + 1);
}

async function openPanels(): Promise<void> {
  const open = `Array.from(document.querySelectorAll('[role=tab]'), (tab) => tab.ariaLabel)`;
  const before = (await page(open)) as string[];
  for (const title of panels) {
    await choose(title);
    await app.until(`${open}.includes('${title}')`);
    await wait(500); // somebody looks at it
  }
  for (const title of panels.filter((one) => !before.includes(one))) {
    await app.click(`[role=tab][aria-label="${title}"] .close`);
  }
}

async function lookBack(): Promise<void> {
  await app.click('#saved-state');
  await app.click('#history .revision');
  await app.until(`document.querySelector('#earlier .size')?.textContent.includes('mm')`);
  await app.click('[role=tab][aria-label="Earlier point"] .close');
  await app.click('[role=tab][aria-label="History"] .close');
}

/** Chooses an entry of a menu in the window's bar. */
function choose(title: string): Promise<void> {
  return app.until(`{
    const entries = [...document.querySelectorAll('.bar [role=menuitem]')];
    const entry = entries.find(({ textContent }) => textContent === '${title}');
    entry?.click();
    entry !== undefined;
  }`);
}

/** Measures on the start page, where no project is open. */
async function measureRound(): Promise<void> {
  await app.until(sizeSaysAny);
  await wait(CALM_MILLISECONDS);
  console.log(`\nround ${round + 1}, after ${minutesSince().toFixed(1)} minutes`);
  for (const [kind, taken] of measureProcesses(app.pid)) {
    for (const [what, amount] of Object.entries(taken)) note(`${kind}: ${what}`, amount);
    const words = Object.entries(taken).map(([what, amount]) => `${amount.toFixed(0)} ${what}`);
    console.log(`  ${kind.padEnd(36)} ${words.join(', ')}`);
  }
  const { listeners, canvases, bytes } = await app.keptInPage();
  const megabytes = bytes / 1e6;
  const temporaryFiles = globSync(['*', '*/*'], { cwd: temporary }).length;
  console.log(
    `  the page: ${listeners} listeners, ${canvases} canvases, ${megabytes.toFixed(1)} MB of objects; ${temporaryFiles} temporary files`,
  );
  const times = [...figures].flatMap(([what, all]) =>
    what.endsWith(saveWords) ? `${what.slice(0, -saveWords.length)} ${all.at(-1)!.toFixed(0)}` : [],
  );
  console.log(`  milliseconds from a save to the picture: ${times.join(', ')}`);
  note('the page: listeners', listeners);
  note('the page: canvases', canvases);
  note('the page: megabytes of objects', megabytes);
  note('temporary files', temporaryFiles);
}

function note(what: string, figure: number): void {
  figures.set(what, [...(figures.get(what) ?? []), figure]);
}

function tellGrowth(): void {
  const isTold = round >= MIN_ROUNDS;
  console.log(
    `\n${round} rounds. ${isTold ? 'These go on growing:' : 'Too few to tell what grows.'}`,
  );
  for (const [what, all] of figures) {
    if (hasGrown(all)) console.log(`  ${what}: ${all.map((one) => one.toFixed(0)).join(' ')}`);
  }
  for (const [failure, times] of failures) console.log(`Failed ${times} times: ${failure}`);
}
