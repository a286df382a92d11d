/*
 * Checks that the lines a model prints reach the client as log entries and stay with its result,
 * also when that result is asked for again or found by another host. A spy on console.log hands
 * each line to the host that was started last. startHost sets that target and collects what the
 * client hears, and the first test empties the collection after each step. Its two hosts share one
 * MemoryCompute, so the later one can find what the earlier one has stored.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { MemoryCompute } from '../../runtime/src/host/fixtures/memory-compute.ts';
import { openDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

/** Models that print as they load and as they are built. */
const models = {
  'hinge.js': `
    const { makeCylinder } = replicad;
    console.log('loaded');
    const defaultParams = { radius: 3 };
    const main = (_, { radius }) => {
      console.log('radius', radius);
      return makeCylinder(radius, 5);
    };`,
  'pin.jscad': `
    const { cylinder } = require('@jscad/modeling').primitives;
    console.log('loaded');
    const defaultParams = { radius: 3 };
    const main = ({ radius }) => {
      console.log('radius', radius);
      return cylinder({ radius });
    };
    module.exports = { main, defaultParams };`,
  'moon.mjs': `
    import { Manifold } from 'manifold-3d/manifoldCAD';
    console.log('loaded');
    export const defaultParams = { radius: 3 };
    export default ({ radius }) => {
      console.log('radius', radius);
      return Manifold.sphere(radius);
    };`,
  'pin.scad': `
    radius = 3;
    echo("loaded");
    echo(radius = radius);
    cylinder(r = radius, h = 5);`,
};

const others = {
  'talkative.js': `
    const main = () => {
      for (let at = 0; at < 900; at += 1) console.log('a hole of 3 mm at', at);
      return replicad.makeCylinder(1, 1);
    };`,
  'failing.js': `
    const main = () => {
      console.log('nearly');
      throw new Error('No.');
    };`,
  'silent.scad': 'cube(1);',
};

type Print = Awaited<ReturnType<typeof openDesktopRuntime>>['print'];
let print: Print | undefined;
vi.spyOn(console, 'log').mockImplementation((...values) =>
  print?.({ level: 'info', message: values.join(' '), origin: { component: 'console' } }),
);

/** Starts a host that finds what others have stored, and notes what it tells. */
async function startHost(compute: MemoryCompute) {
  const host = await openDesktopRuntime(
    { ...models, ...others },
    {},
    { startCompute: compute.start },
  );
  onTestFinished(host.end);
  print = host.print;
  const heard: string[] = [];
  host.client.on('log', (entries) => {
    const printed = entries.filter(({ origin }) => origin.component === 'console');
    heard.push(...printed.map(({ message }) => message));
  });
  // splice(0) returns the lines and empties the list in place, so each assertion sees just what
  // came since the last take.
  return { ...host, take: () => heard.splice(0) };
}

test.for(Object.keys(models))('what %s prints belongs to its result', async (path) => {
  const compute = new MemoryCompute();
  const source = { path };
  // OpenSCAD's echo writes "radius = 3" where the scripts write "radius 3", hence the optional
  // sign.
  const lines = (radius: number) => [
    expect.stringMatching(/loaded/),
    expect.stringMatching(`radius (= )?${radius}$`),
  ];

  // A dot matches no line break and $ is the end of the whole text, so the radius line has to
  // follow the loaded line directly and come last.
  const printedBy = (radius: number) => expect.stringMatching(`loaded"?\n.*radius (= )?${radius}$`);

  const first = await startHost(compute);
  const document = first.client.open({ source });
  await document.evaluation();
  expect(first.take()).toEqual(lines(3));
  await document.view().read();
  await first.client.describe({ source });
  await document.export('glb', { options: { tessellation: 'high' } });
  expect(first.take()).toEqual([]);
  // 4 comes twice in a row, 3 goes back to the first result, 4 returns once more and 5 is new: a
  // repeated result has to tell both lines just as a fresh one does.
  for (const radius of [4, 4, 3, 4, 5]) {
    const updated = await document.update({ parameters: { radius } });
    expect([radius, first.take()]).toEqual([radius, lines(radius)]);
    expect(updated).toMatchObject({ evaluation: { printed: printedBy(radius) } });
  }
  await first.end();

  // The first host ended with radius 5, so this one can find that result in the shared compute,
  // and still has to tell its lines.
  const second = await startHost(compute);
  const found = await second.client.open({ source, parameters: { radius: 5 } }).evaluation();
  expect(second.take()).toEqual(lines(5));
  expect(found).toMatchObject({ evaluation: { printed: printedBy(5) } });
});

test('each of several results has the end of what its own model has printed, also a failure', async () => {
  const { client } = await startHost(new MemoryCompute());
  const printedOf = async (path: string) => {
    const outcome = await client.open({ source: { path }, watch: false }).evaluation();
    return 'evaluation' in outcome ? outcome.evaluation.printed : undefined;
  };
  const [talkative, failing, silent] = await Promise.all(
    ['talkative.js', 'failing.js', 'silent.scad'].map(printedOf),
  );
  // Uncut, the 900 lines would take about 19,700 characters, so the start must have been dropped.
  expect(talkative!.length).toBeLessThan(8100);
  const lines = talkative!.split('\n');
  // One of the lines is the note itself: if 300 were kept, lines.length is 301, and 900 - 301 + 1
  // = 600 are left out.
  expect(lines[0]).toBe(`[At least ${900 - lines.length + 1} earlier lines are left out.]`);
  expect(lines.at(-1)).toBe('a hole of 3 mm at 899');
  expect(failing).toBe('nearly');
  expect(silent).toBeUndefined();
});
