import { globSync, readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { delimiter } from 'node:path';
import { configDefaults, defineConfig } from 'vitest/config';
import { canRun } from './libs/core/src/testing/programs.ts';

const startsApplication = (path: string) =>
  /fixtures\/(driven-app|share-project)\.ts'/.test(readFileSync(path, 'utf8'));

/**
 * Files whose tests leave nothing behind in their process. They share workers, with all that these have loaded. So they
 * can't replace modules (`vi.mock`) or load them anew (`vi.resetModules`); what else they replace is put back behind
 * each file.
 */
const sharing = [
  'libs/{chat,core,json-schema,model-clients}/**/*.test.ts',
  'packages/{agent-host,gltf,kinematics,nurbs-kernel,parameters,rpc,units}/**/*.test.ts',
  'packages/filesystem/src/!(disk)/**/*.test.ts', // the tests of "disk" replace modules
  // Those of "guard" and "plugins" load modules anew, and the bundler refuses to be started by two copies of one.
  'packages/kestrelio/src/!(guard)/**/*.test.ts',
  // Built-in objects stay as the tests of "model-globals" saw them.
  'packages/runtime/src/!(model-globals|plugins)/**/*.test.ts',
  ...globSync('client/src/**/*.test.ts').filter((path) => !startsApplication(path)),
];

/** Without a browser, each test that opens a window would wait for minutes and then fail. */
const needingWindow = canRun('chromium')
  ? []
  : globSync('{client,src,packages/desktop-shell}/**/*.test.ts').filter(
      (path) =>
        startsApplication(path) || /platform\.browsers|realStage/.test(readFileSync(path, 'utf8')),
    );

const common = {
  env: { PATH: `${process.env['PATH']}${delimiter}/usr/sbin` }, // of servers, where ordinary users don't look
  // Real processes start slowly on a busy machine. Tests that need longer say so themselves.
  testTimeout: 120_000,
  hookTimeout: 120_000,
  // CI tries a failed test once more and names it, so that one race there doesn't hold back all work.
  retry: process.env['CI'] ? 1 : 0,
  expect: { poll: { timeout: 60_000 } }, // less than a test may take, so that its error tells what is missing
};

export default defineConfig({
  test: {
    globalSetup: './scripts/test-folder.ts',
    reporters: ['default', './scripts/test-totals.ts'],
    maxWorkers: availableParallelism() + 1, // most tests wait for processes
    projects: [
      {
        test: {
          ...common,
          name: 'apart',
          include: ['{libs,packages,src,client,scripts}/**/*.test.ts'],
          exclude: [...configDefaults.exclude, ...sharing, ...needingWindow],
        },
      },
      {
        test: {
          ...common,
          name: 'sharing',
          include: sharing,
          isolate: false,
          setupFiles: './scripts/put-back.ts',
        },
      },
    ],
  },
});
