/*
 * Bundles a small project that imports "gears" and checks what package-lock.json does to those
 * imports. A lock that is broken or out of step blocks them, while a library registered by a
 * kernel runs in spite of the lock and at most adds a message about the difference.
 */
import { expect, test } from 'vitest';
import { projectOf } from '../fixtures/project-of.ts';
import { createBundlerModuleVm } from '../module-vm.ts';

const { signal } = new AbortController();
/**
 * Two imports, so that a blocked bundle has to report the same issue twice.
 */
const files = {
  'main.js': `import 'gears'; import 'gears/part';`,
  'node_modules/gears/index.js': '',
};
/**
 * The row "" is the project itself; `rows` adds installed packages by their path.
 */
const lockOf = (dependencies: object, rows?: object) =>
  JSON.stringify({ packages: { '': { dependencies }, ...rows } });

for (const [manifest, lock, message] of [
  ['{ "dependencies": ', lockOf({}), 'package.json is not valid JSON ('],
  ['{}', '{ "packages": ', 'package-lock.json is not valid JSON ('],
  ['{}', '{ "lockfileVersion": 1 }', 'package-lock.json does not list its packages.'],
  [
    '{ "dependencies": { "gears": "^2" } }',
    lockOf({ gears: '^1' }),
    'package-lock.json does not match the dependencies in package.json. Run Install.',
  ],
] as const) {
  test(`no package is imported while ${message}`, async () => {
    const project = { ...files, 'package.json': manifest, 'package-lock.json': lock };
    const vm = createBundlerModuleVm({ filesystem: await projectOf(project) });
    const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
    const issue = {
      message: expect.stringContaining(message),
      details: { package: { code: 'lock-stale', path: 'package-lock.json' } },
    };
    // Both package files count as dependencies even though the bundle failed.
    expect(bundle).toMatchObject({
      success: false,
      dependencies: ['main.js', 'package-lock.json', 'package.json'],
      issues: [issue, issue],
    });
  });
}

for (const [spec, row, locked] of [
  ['2.0.0', { version: '2.0.0' }, undefined],
  ['2.0.0', undefined, undefined],
  ['2.0.0', { version: '1.9.0' }, 'gears@1.9.0'],
  ['npm:@qiv/gears@2.0.0', { name: '@qiv/gears', version: '2.0.0' }, undefined],
  ['npm:@qiv/gears@2.0.0', { version: '2.0.0' }, 'gears@2.0.0'],
  ['2.0.0', {}, 'gears@?'],
] as const) {
  test(`a kernel's library ${spec} runs with ${JSON.stringify(row)} locked`, async () => {
    const lock = lockOf({}, row && { 'node_modules/gears': row });
    // Only "gears" is registered, so "gears/part" gets a file of its own.
    const project = { ...files, 'package-lock.json': lock, 'node_modules/gears/part.js': '' };
    const vm = createBundlerModuleVm({ filesystem: await projectOf(project) });
    vm.registerModule('gears', { code: '', package: { name: 'gears', spec } });
    const { success, issues } = await vm.bundle({ entryPath: 'main.js' }, signal);
    expect(success).toBe(true);
    expect(issues.map(({ message }) => message)).toEqual(
      locked === undefined
        ? []
        : [
            `package-lock.json has ${locked} but Qiv runs ${spec}. Set "gears": "${spec}" in package.json dependencies and run Install so the lock matches the kernel.`,
          ],
    );
  });
}
