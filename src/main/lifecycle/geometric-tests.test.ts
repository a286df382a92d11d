/*
 * Runs geometric test files through real project hosts and checks what comes back: measured
 * misses, unreadable files, time limits, refused system access and an exact distance. The tests
 * share one project folder and one set of hosts, while each run opens a runner of its own that is
 * closed when its test finishes. Utilities are noted by service name as they start, so that one
 * test can end a process and see the next run recover. The last test takes its code from the
 * examples in the skill's text and runs it against models written on the spot.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createGeometrySuiteRunner } from '@zorlen/desktop-services-host/geometry-runner';
import type { Utility } from '@zorlen/desktop-shell';
import type { MainMessagePort } from '@zorlen/rpc';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { SuiteProject } from '../brokers/geometry/job.ts';
import { openProjectHosts } from './fixtures/project-hosts.ts';

/**
 * The body stands inside an async function, so it may await. The name sits between single quotes
 * and therefore must not contain one.
 */
const bored = (name: string, body: string) => `
  import { expectGeo, loadModel, test } from 'metrova';
  test('${name}', async () => { ${body} });`;

/**
 * The plate is 30 by 20 by 10, and the first test file asks for a z of 9, so it has to fail by 1.
 * The file d breaks off inside a call on purpose.
 */
const { project, hosts, shell, close } = openProjectHosts({
  'plate.js': `
    const { booleans, primitives } = require('@jscad/modeling');
    exports.main = () => primitives.cuboid({ size: [30, 20, 10] });`,
  'a.metrova.ts': bored(
    'size',
    `expectGeo(await loadModel({ file: 'plate.js' })).toHaveSize({ x: 30, z: 9 });`,
  ),
  // As an endless loop, it hears nothing, but it leaves the processor to others.
  'b.metrova.ts': bored('endless', 'Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);'),
  'c.metrova.ts': bored('closed', `expectGeo(await loadModel({ file: 'plate.js' })).toBeClosed();`),
  'd.metrova.ts': 'import { test } from "metrova"; test(',
  'e.metrova.ts': bored('ends the process', 'process.reallyExit.call(undefined, 1);'),
  'secret.metrova.ts': bored(
    'spy',
    `process.getBuiltinModule('fs').readFileSync(process.env.HOME + '/secret.txt');`,
  ),
  'caller.metrova.ts': bored(
    'caller',
    `await new Promise((_, reject) => {
      process.getBuiltinModule('net').connect(1, '127.0.0.1').on('error', reject);
    });`,
  ),
});
// Lies beside the project folder, not in it, so a test that reads it would have left its project.
writeFileSync(join(project, '..', 'secret.txt'), 'secret');
const utilities = new Map<string, Utility>();
const { forkUtility } = shell;
// Passes the call on unchanged and keeps the result. A utility that starts again under the same
// name replaces its forerunner in the map, so a lookup finds the latest.
shell.forkUtility = (entry, options) => {
  const utility = forkUtility(entry, options);
  utilities.set(options.serviceName, utility);
  return utility;
};
// The hosts end before what they run on is closed.
afterAll(async () => {
  await hosts.end();
  await close();
});

const patience = 600_000; // milliseconds on a busy machine

const suiteProject: SuiteProject = {
  root: project,
  // Both connections are made by functions, so new ones can be had after a process has ended.
  connectRuntime: () =>
    hosts.runtime.connect({
      purpose: 'main-process-client',
      context: { projectRoot: project, computeMode: 'off' },
    }),
  connectFiles: () => [
    hosts.services.connect('runtimeFileSystem', { workspaceRoot: project }),
    hosts.services.connect('modelBundler', { workspaceRoot: project }),
  ],
  stillAuthorized: () => true,
};

/**
 * Gives the runner a way to connect instead of a finished port. It must be called while a test
 * runs, because the closing is registered with that test.
 */
function openRunner() {
  const connect = async () => hosts.geometry.connectSuite(suiteProject) as MainMessagePort;
  const runner = createGeometrySuiteRunner(connect);
  onTestFinished(() => runner.close());
  return runner;
}

test('tells by how much a model misses a requirement, and which tests can’t be read', async () => {
  const files = ['a', 'c', 'd'].map((name) => `${name}.metrova.ts`);
  const result = await openRunner().run({ files, testTimeout: patience });
  // Relies on the results standing in the order of the files asked for.
  const [size, closed, broken] = result.files.map((file) => file.result);
  expect(size!.tests[0]!.assertions[0]!.diagnostics![0]!.message).toBe(
    'The size along z is 10 mm, but should be 9 mm ± 0.01 mm: 1 mm too much.',
  );
  expect(closed!.tests[0]!.assertions).toMatchObject([{ passed: true }]);
  // The unreadable file becomes an issue with its place, and the two files before it still have
  // their results.
  expect(broken).toMatchObject({
    success: false,
    issues: [{ message: expect.stringMatching(/^d\.metrova\.ts:1: Unexpected end of file/) }],
  });
});

test('tests run also after the process has ended that reads their project', async () => {
  const run = async () => {
    const { files } = await openRunner().run({ files: ['c.metrova.ts'], testTimeout: patience });
    return files.map(({ result }) => result.success);
  };
  expect(await run()).toEqual([true]);
  // Listens before the kill, since an exit that came earlier would be missed and the wait would
  // not end. The services host is killed, but the exit awaited is that of the geometry host.
  const runnerEnded = new Promise((resolve) => {
    utilities.get('qiv-geometry-host')!.once('exit', resolve);
  });
  utilities.get('qiv-services-host')!.kill();
  await runnerEnded; // it has lost the project's files
  expect(await run()).toEqual([true]);
});

test('a test that never ends costs itself only', async () => {
  const files = ['b.metrova.ts', 'e.metrova.ts'];
  // The limit is short because the first file waits for ever and has to use it up. The second ends
  // with a failure of its own, which shows that the first didn't take it along.
  const result = await openRunner().run({ files, testTimeout: 10_000 });
  expect(result.files.map((file) => file.result.tests[0]!.diagnostics[0]!.code)).toEqual([
    'METROVA_TEST_TIMEOUT',
    'TEST_FAILED',
  ]);
});

test('tests may do no more than models', async () => {
  const result = await openRunner().run({
    files: ['secret.metrova.ts', 'caller.metrova.ts', 'e.metrova.ts'],
    testTimeout: patience,
  });
  expect(result.files.map((file) => file.result.tests[0]!.diagnostics[0]!.message)).toEqual([
    expect.stringContaining('Access to this API has been restricted'),
    expect.stringContaining('Access to this API has been restricted'),
    expect.stringContaining("can't call process.reallyExit()"),
  ]);
});

test('a page gets an exact distance between two parts', async () => {
  const assembly = new URL('../../../packages/metrova/src/fixtures/assembly.step', import.meta.url);
  const port = hosts.geometry.connectMeasurement();
  const answered = Promise.withResolvers<unknown>();
  // The listener is in place before the question is posted, and the port delivers messages once it
  // is started.
  port.on('message', ({ data }) => answered.resolve(data)).start();
  const source = {
    format: 'ap242',
    coordinateSystem: 'y-up',
    bytes: new Uint8Array(readFileSync(assembly)),
  };
  port.postMessage({ id: 1, source, occurrences: [{ name: 'bracket' }, { name: 'ball' }] });
  expect(await answered.promise).toMatchObject({
    id: 1,
    result: { status: 'complete', fact: { distance: expect.closeTo(7) } },
  });
});

test('the tests that agents are shown hold for a box with its lid on, until the lid sinks in', async () => {
  const skill = readFileSync(
    join(import.meta.dirname, '../../../libs/chat/src/skills/system/geometric-tests/SKILL.md'),
    'utf8',
  );
  const examples = Array.from(skill.matchAll(/```ts\n([^]*?)```/g), ([, code]) => code!);
  // The first line of the first example is taken as the import for the whole file. After joining,
  // lines that begin with an import are dropped; the leading one stays because no line break comes
  // before it.
  const [imports = ''] = examples[0]!.split('\n');
  const text = [imports, ...examples].join('\n').replaceAll(/\n(?=import )[^\n]*/g, '');
  // The height is where the underside of the lid's plate lies. With a width of 40, the groove in
  // the box's rim spans x from 14 to 18 and z from 18 to 20. The lid's lip spans x from 14.2 to
  // 17.8, which leaves 0.2 on each side, and reaches 1.8 down from the plate.
  const write = (height: number) => {
    const parts = `
      import { makeBaseBox, makeCylinder } from 'replicad';
      import { axis, datum, face } from '@zorlen/replicad/annotations';
      export const defaultParams = { width: 40 };
      const boxOf = ({ width }, bore) =>
        makeBaseBox(width, 30, 20)
          .cut(makeBaseBox(4, 26, 2).translate(width / 2 - 4, 0, 18))
          .cut(makeCylinder(bore / 2, 20, [-10, 0, 0]));
      const lidOf = ({ width }) =>
        makeBaseBox(width, 30, 2)
          .fuse(makeBaseBox(3.6, 25.6, 1.8).translate(width / 2 - 4, 0, -1.8))
          .translateZ(${height});`;
    // The box alone has a bore of 8, the one in the case a bore of 5. The case names the faces and
    // axes of its parts, with the groove's wall at x = 18 and the lip at 17.8.
    const models = {
      box: '(p) => boxOf(p, 8)',
      lid: 'lidOf',
      case: `(p) => [
        {
          shape: boxOf(p, 5),
          name: 'Box',
          interfaces: {
            wall: face((f) => f.inPlane('YZ', 18)),
            bolt: axis((f) => f.ofSurfaceType('CYLINDRE')),
            top: face((f) => f.inPlane('XY', 20)),
            origin: datum({ origin: [0, 0, 0], xAxis: [1, 0, 0], zAxis: [0, 0, 1] }),
          },
        },
        { shape: lidOf(p), name: 'Lid', interfaces: { lip: face((f) => f.inPlane('YZ', 17.8)) } },
      ]`,
    };
    // Each file gets the shared parts and differs in its default export; a second call overwrites
    // the files of the first.
    for (const [name, model] of Object.entries(models)) {
      writeFileSync(join(project, `${name}.ts`), `${parts}\nexport default ${model};`);
    }
  };
  writeFileSync(join(project, 'f.metrova.ts'), text);
  const failures = async () => {
    const result = await openRunner().run({ files: ['f.metrova.ts'], testTimeout: patience });
    // A test counts as passed when it has assertions, all of them hold and it has no diagnostics.
    // One that asserts nothing is thus listed as a failure.
    return result.files[0]!.result.tests.flatMap(({ name, assertions, diagnostics }) =>
      assertions.length > 0 && diagnostics.length === 0 && assertions.every(({ passed }) => passed)
        ? []
        : name,
    );
  };
  // The box is 20 high, so the lid's plate rests exactly on its rim.
  write(20);
  expect(await failures()).toEqual([]);
  // Now the plate lies 0.05 deep in the rim. The lip ends at 18.15, still above the groove's floor
  // at 18, so the overlap comes from the plate.
  write(19.95);
  expect(await failures()).toEqual(['the lid doesn’t cut into the box', 'the lid closes']);
});
