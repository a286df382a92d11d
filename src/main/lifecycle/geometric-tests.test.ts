import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createGeometrySuiteRunner } from '@zorlen/desktop-services-host/geometry-runner';
import type { MainMessagePort } from '@zorlen/rpc';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { SuiteProject } from '../brokers/geometry/job.ts';
import { openProjectHosts } from './fixtures/project-hosts.ts';

const bored = (name: string, body: string) => `
  import { expectGeo, loadModel, test } from 'metrova';
  test('${name}', async () => { ${body} });`;

const { project, hosts, close } = openProjectHosts({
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
writeFileSync(join(project, '..', 'secret.txt'), 'secret');
afterAll(async () => {
  await hosts.end();
  await close();
});

const patience = 600_000; // milliseconds on a busy machine

const suiteProject: SuiteProject = {
  root: project,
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

function openRunner() {
  const connect = async () => hosts.geometry.connectSuite(suiteProject) as MainMessagePort;
  const runner = createGeometrySuiteRunner(connect);
  onTestFinished(() => runner.close());
  return runner;
}

test('tells by how much a model misses a requirement, and which tests can’t be read', async () => {
  const files = ['a', 'c', 'd'].map((name) => `${name}.metrova.ts`);
  const result = await openRunner().run({ files, testTimeout: patience });
  const [size, closed, broken] = result.files.map((file) => file.result);
  expect(size!.tests[0]!.assertions[0]!.diagnostics![0]!.message).toBe(
    'The size along z is 10 mm, but should be 9 mm ± 0.01 mm: 1 mm too much.',
  );
  expect(closed!.tests[0]!.assertions).toMatchObject([{ passed: true }]);
  expect(broken).toMatchObject({
    success: false,
    issues: [{ message: expect.stringMatching(/^d\.metrova\.ts:1: Unexpected end of file/) }],
  });
});

test('a test that never ends costs itself only', async () => {
  const files = ['b.metrova.ts', 'e.metrova.ts'];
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
