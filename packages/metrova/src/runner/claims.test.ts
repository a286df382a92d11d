/*
 * Runs small test files, written as texts, through the real native runner and checks what it
 * reports. The models come from an exporter that reads fixtures from disk: STEP files as they are,
 * and STL meshes turned into GLB. Most cases go through run(), which builds a runner for the texts
 * it gets, and judge() wraps single claims about the bracket in such a text. The later tests look
 * at failures outside the claims: errors, timeouts, empty tables, unknown names and missing
 * awaits.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { TRIANGLES, writeGlb } from '@zorlen/gltf';
import { stlMesh } from '@zorlen/model-clients/container';
import { createBundlerModuleVm } from '@zorlen/module-vm';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, onTestFinished, test } from 'vitest';
import type { MetrovaExporter } from '../engine/exporter.ts';
import type { RunOptions } from '../results.ts';
import { createNativeMetrovaRunner } from './native-runner.ts';

/**
 * Gives the bytes of a fixture. Names may hold a relative path, which leads out of the fixtures
 * folder.
 */
const read = (name: string) => readFileSync(join(import.meta.dirname, '../fixtures', name));

/** A GLB of the shape as kernels write it: in metres with Y up. */
function glbOf(name: string): Uint8Array {
  // Takes the first mesh of the STL, whose coordinates are in millimetres with Z up.
  const [{ positions }] = stlMesh(read(`${name}.stl`)) as [{ positions: Float32Array }];
  const turned = new Float32Array(positions.length);
  for (let at = 0; at < positions.length; at += 3) {
    // Maps (x, y, z) to (x, z, -y) and millimetres to metres: (10, 5, 13) becomes (0.01, 0.013,
    // -0.005). The minus makes this a rotation; without it the shape would be mirrored and its
    // triangles would face inwards.
    turned[at] = positions[at]! / 1000;
    turned[at + 1] = positions[at + 2]! / 1000;
    turned[at + 2] = -positions[at + 1]! / 1000;
  }
  // Without indices, three positions in a row make one triangle, which is how an STL stores them.
  const primitive = { mode: TRIANGLES, positions: turned, material: {} } as const;
  return writeGlb({ nodes: [{ name, primitives: [primitive] }] });
}

/** Gives the files that another program has made of the same shapes. */
const exporter: MetrovaExporter = {
  id: 'files',
  extensions: ['fcstd'],
  capabilities: {
    formats: ['glb', 'step'],
    parameters: false,
    region: false,
    inlineSources: false,
  },
  // An unknown file makes readFileSync throw ENOENT, which the test about missing awaits relies
  // on. The accuracy of 0.05 mm is what leaves close claims about a mesh open.
  async export({ file, format }) {
    const bytes = format === 'step' ? read(`${file}.step`) : glbOf(file);
    return { success: true, bytes, accuracy: 0.05, consumedSources: [] };
  },
  revision: async () => [],
  close: async () => undefined,
};

/** Runs files of tests, and gives what became of each claim. */
async function run(texts: Readonly<Record<string, string>>, options: Partial<RunOptions> = {}) {
  // A file system, a vm and carried evidence of its own for each call keep one test from seeing
  // what another has loaded.
  const files = new MemoryFileSystem();
  for (const [path, text] of Object.entries(texts)) await files.writeFile(path, text);
  const vm = createBundlerModuleVm({ filesystem: adaptInlineFileSystem(files) });
  const runner = createNativeMetrovaRunner({ vm, exporter, carried: new Map() });
  // Registered before the run starts, so the runner is closed even when the run throws.
  onTestFinished(() => runner.close());
  return runner.run({ files: Object.keys(texts), ...options });
}

/**
 * Judges claims about the bracket and gives their reports in order. The ball is loaded as well,
 * because some claims name it as the other model.
 */
async function judge(claims: readonly string[], format: 'glb' | 'step') {
  const text = `import { expectGeo, loadModel, test } from 'metrova';
    test('claims', async () => {
      const bracket = await loadModel({ file: 'bracket', format: '${format}' });
      const ball = await loadModel({ file: 'ball', format: '${format}' });
      ${claims.map((claim) => `expectGeo(bracket).${claim};`).join('\n')}
    });`;
  const { files } = await run({ 'a.metrova.ts': text });
  const [done] = files[0]!.result.tests;
  // If the test text itself broke, this shows its message instead of letting the reports below
  // come out empty.
  expect(done!.diagnostics).toEqual([]);
  return done!.assertions.map(({ report }) => report!);
}

// The numbers are FreeCAD's: see bracket.py.
const met = [
  'toHaveSize({ x: 30, y: 20, z: 16 })',
  'toHaveBounds({ min: [-15, -10, 0], max: [15, 10, 16] })',
  'toHaveVolume({ value: 5615.1549 })',
  'toHaveArea({ value: 2445.0442 })',
  'toHaveCentreOfMass({ at: [0.2098, 0.1049, 5.1678] })',
  'toHaveBodies({ count: 1 })',
  'toBeClosed()',
  'toHaveDistance({ to: ball, value: 7, tolerance: 0.05 })',
  'toHaveMaterial({ at: [[10, 5, 13], [8, 0, 5]], notAt: [[0, 0, 5], [20, 0, 5]] })',
];

// Filtering first makes a mismatch print the whole report of the claim. The length is checked too,
// since a claim that was not judged at all would otherwise go unnoticed.
test.each(['glb', 'step'] as const)('measures like another program (%s)', async (format) => {
  const reports = await judge(met, format);
  expect(reports.filter(({ status }) => status !== 'passed')).toEqual([]);
  expect(reports).toHaveLength(met.length);
});

// An empty message stands for a report without diagnostics. The bracket has 5615.15 mm³. As a
// mesh, 7000 is far enough off to fail, while 5630 lies within what the accuracy leaves open and
// is inconclusive. Exact surfaces can tell much less apart: 5615.17 - 5615.1549 is about 0.015,
// which is more than the tolerance of 0.001 and fails.
test.each<[format: 'glb' | 'step', claim: string, status: string, message: string | RegExp]>([
  ['step', "toHaveCylinder({ diameter: 8, kind: 'hole', count: 1 })", 'passed', ''],
  ['step', "toHaveCylinder({ diameter: 5, kind: 'boss', through: [10, 5, 0] })", 'passed', ''],
  ['step', 'toHaveFaces({ count: 9 })', 'passed', ''],
  [
    'step',
    "toHaveCylinder({ diameter: 8.5, kind: 'hole' })",
    'failed',
    'The model has no hole of 8.5 mm ± 0.01 mm: the nearest has 8 mm, 0.5 mm too little.',
  ],
  [
    'step',
    "toHaveCylinder({ diameter: 8, kind: 'hole', axis: [1, 0, 0] })",
    'failed',
    'The model has no hole along [1, 0, 0].',
  ],
  [
    'step',
    'toHaveDistance({ to: ball, atLeast: 7.2 })',
    'failed',
    'The distance is 7 mm, but should be at least 7.2 mm: 0.2 mm too little.',
  ],
  ['glb', 'toHaveOverlap({ with: ball, atMost: 0 })', 'passed', ''],
  ['glb', 'toHaveOverlap({ with: bracket, value: 4000, tolerance: 1 })', 'failed', /too much/],
  ['glb', "toBeSymmetric({ normal: 'x' })", 'failed', /largest deviation/],
  ['glb', 'toHaveVolume({ value: 5630 })', 'inconclusive', /only accurate to/],
  ['glb', 'toHaveVolume({ value: 7000 })', 'failed', /too little/],
  ['glb', 'toHaveFaces({ count: 9 })', 'unsupported', /needs exact surfaces/],
  ['step', "toBeSymmetric({ normal: 'x' })", 'unsupported', /needs a mesh/],
  ['glb', 'toHaveVolume({ atMost: 5620 })', 'inconclusive', /and should be at most 5620 mm³\. The/],
  ['glb', 'toHaveMaterial({ at: [[3.999, 0, 5]] })', 'inconclusive', /only accurate to/],
  ['glb', 'toHaveMaterial({ at: [] })', 'invalid', /needs a point/],
  [
    'step',
    'toHaveVolume({ value: 5615.17, tolerance: 0.001 })',
    'failed',
    /is 5615\.15 mm³, but should be 5615\.17 mm³ ± 0\.001 mm³: 0\.015\d* mm³ too little/,
  ],
  ['glb', 'toHaveVolume({ value: NaN })', 'invalid', /value: .*NaN/],
  ['glb', 'toHaveVolume({})', 'invalid', /needs value, atLeast or atMost/],
  [
    'step',
    'toHaveCylinder({ diameter: 5, through: true })',
    'invalid',
    /through: is no \[x, y, z]/,
  ],
  ['glb', 'toHaveDistance({ to: {}, atLeast: 1 })', 'invalid', /another model/],
])('%s: %s is %s', async (format, claim, status, message) => {
  const [report] = await judge([claim], format);
  const [diagnostic] = report!.diagnostics;
  expect(report!.status).toBe(status);
  // A string has to match in full, a pattern only somewhere in the message.
  expect(diagnostic?.message ?? '').toEqual(
    typeof message === 'string' ? message : expect.stringMatching(message),
  );
});

test('tells what went wrong where no claim was judged, and goes on', async () => {
  // The import takes the first line, so the lines of a body count from 2. That is why "throws" is
  // reported at a.ts:2 and "guesses" at a.ts:6.
  const body = (lines: string) => `import { expectGeo, loadModel, test } from 'metrova';\n${lines}`;
  const result = await run(
    {
      'a.ts': body(`test('throws', () => { null.x; });
        test('claims nothing', () => 1);
        test('waits for ever', () => new Promise(() => undefined));
        test.skip('later', () => 1);
        test('guesses', async () => { expectGeo(await loadModel({ file: 'ball' })).toWeigh(30); });
        test('works', async () => {
          const ball = await loadModel({ file: 'ball' });
          await expectGeo(ball, { workUnitLimit: 10 }).toBeClosed();
        });`),
      'b.ts': 'import "nowhere";',
    },
    { testTimeout: 8000 },
  );
  const [a, b] = result.files.map((file) => file.result);
  // Shows what stopped the test, or else the code of its first claim: the last test has no
  // diagnostics of its own, as its claim merely ran out of its 10 work units.
  expect(
    a!.tests.map(({ diagnostics, assertions, status }) => [
      status,
      diagnostics[0]?.message ?? assertions[0]?.diagnostics?.[0]?.code,
    ]),
  ).toEqual([
    ['done', "a.ts:2: Cannot read properties of null (reading 'x')"],
    ['done', 'The test claims nothing about a model.'],
    ['done', 'The test took longer than 8000 ms.'],
    ['skipped', undefined],
    [
      'done',
      expect.stringMatching(/^a\.ts:6: There is no claim "toWeigh"\. There are toHaveSize, /),
    ],
    ['done', 'METROVA_WORK_BUDGET'],
  ]);
  // A file that can't be bundled fails alone, and its message names the line of the import.
  expect(b).toMatchObject({
    success: false,
    issues: [{ message: expect.stringContaining('b.ts:1') }],
  });
  // The 3 failed and 2 inconclusive tests make up the 5 completed, and the skipped one is missing.
  // These are counts of tests, so b.ts, which never declared any, is not among them.
  expect(result.accounting).toMatchObject({
    selected: 6,
    completed: 5,
    failed: 3,
    inconclusive: 2,
  });
});

test('tests that are made from an empty table fail, and helpers of tests need none', async () => {
  // run() hands over each path as a test file, so flanges.ts is run by itself as well as imported
  // by a.ts.
  const { files } = await run({
    'a.ts': `import { describe, test } from 'metrova';
      import { flanges } from './flanges.ts';
      describe('flanges', () => { for (const name of flanges) test(name, () => 1); });
      describe('bolts', () => { describe('M5', () => test.skip('length', () => 1)); });`,
    'b.ts': `import { test } from 'metrova';\nfor (const name of []) test(name, () => 1);`,
    'flanges.ts': 'export const flanges = [];',
  });
  const [a, b, helper] = files.map(({ result }) => result);
  // The empty loop leaves a test in the group "flanges" that says so. A group that holds just
  // another group is not empty, and neither is one whose test is skipped.
  expect(a!.tests).toMatchObject([
    { suite: ['flanges'], diagnostics: [{ message: expect.stringMatching(/^Nothing is tested/) }] },
    { suite: ['bolts', 'M5'], status: 'skipped' },
  ]);
  // Outside a group there is no suite to blame, so the file itself fails.
  expect(b).toMatchObject({
    success: false,
    issues: [{ message: expect.stringMatching(/^b\.ts: Nothing is tested/) }],
  });
  // It declares no tests either, but it exports something, and that marks it as a helper.
  expect(helper).toMatchObject({ success: true, tests: [] });
});

test('a name that says nothing is answered with what helps', async () => {
  // Relative to this package's fixtures; the exporter adds ".step" to it.
  const table = '../../../plugins/brep/src/fixtures/table';
  // Each key is the code that picks something from the model. Its value is the file to load and,
  // for the faulty name, the message expected.
  const choices = {
    "part('Lid')": ['assembly', 'The model has no part "Lid". It has "ball" and "bracket".'],
    "part('ball').place('top')": [
      'assembly',
      'The model has no face, axis or frame "top". It has none with a name.',
    ],
    "part('post')": [table, '"post" stands for 2 things in the model.'],
  };
  const tests = Object.entries(choices).map(
    ([choice, [file]]) => `test('${file}', async () => {
      expectGeo((await loadModel({ file: '${file}', format: 'step' })).${choice}).toBeClosed();
    });`,
  );
  const text = `import { expectGeo, loadModel, test } from 'metrova';\n${tests.join('\n')}`;
  const { files } = await run({ 'a.ts': text });
  // The tests run in the order of the choices, so their messages can be compared as one list.
  expect(files[0]!.result.tests.map(({ diagnostics }) => diagnostics[0]?.message)).toEqual(
    Object.values(choices).map(([, message]) => message),
  );
});

test('what a test doesn’t wait for counts all the same, and for no other test', async () => {
  const event = 'unhandledRejection';
  const ofVitest = process.rawListeners(event) as (() => void)[]; // it would call them faults of this file
  // The tests run in this process, so a rejection that nobody awaits reaches the listeners here.
  // They are put back when the test is over.
  process.removeAllListeners(event);
  onTestFinished(() => ofVitest.forEach((listener) => process.on(event, listener)));
  // The first test claims something about a promise instead of a model. The second starts two
  // claims without waiting: the ball has no 2 bodies, and "nowhere" can't be read.
  const text = `import { expectGeo, loadModel, test } from 'metrova';
    const claimBodies = async (file, count) => {
      expectGeo(await loadModel({ file })).toHaveBodies({ count });
    };
    test('one await is missing', () => { expectGeo(loadModel({ file: 'ball' })).toBeClosed(); });
    test('claims in callbacks', async () => {
      await claimBodies('bracket', 1);
      ['ball', 'nowhere'].forEach((file) => claimBodies(file, 2));
    });
    test('works', () => claimBodies('ball', 1));`;
  const { files } = await run({ 'a.ts': text });
  // The late failures land in the test that caused them: one claim that passed, one that failed,
  // and one load error. The empty diagnostics of "works" show that nothing spilled over into it.
  expect(
    files[0]!.result.tests.map(({ assertions, diagnostics }) => [
      assertions.map(({ passed }) => passed),
      diagnostics.map(({ message }) => message),
    ]),
  ).toEqual([
    [[], [expect.stringContaining('Is an await missing?')]],
    [[true, false], [expect.stringContaining('ENOENT')]],
    [[true], []],
  ]);
});
