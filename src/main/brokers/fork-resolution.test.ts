import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import type { ForkContext } from '@zorlen/types';
import { createProjectRootRegistry } from '../admission/roots.ts';
import { createForkResolution } from './fork-resolution.ts';
import type { ForkResolution } from './kernel-hosts.ts';

let folder: string;
/** What was opened and held, and not let go. */
let held: string[];
/**
 * Maps the folder of a run to the root of its project. It is read at each call, so a test can add
 * an entry after the resolver is made.
 */
let registered: Record<string, string>;
let resolveFork: (context: ForkContext) => ForkResolution;
beforeEach(() => {
  // The temporary folder can itself lie behind a link. Without its real path, the names that
  // `relative` gives below wouldn't match the resolved ones.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-fork-')));
  [held, registered] = [[], {}];
  // The folder of the run exists but isn't admitted below, so it can be trusted only through
  // `registered`.
  for (const name of ['home', 'box', '.qiv/checkouts/one/run']) {
    mkdirSync(join(folder, name), { recursive: true });
  }
  symlinkSync(join(folder, 'box'), join(folder, 'link'));
  const registry = createProjectRootRegistry();
  for (const name of ['home', 'box']) registry.admit(join(folder, name));
  const shell = createMemoryShell();
  resolveFork = createForkResolution({
    registry,
    homeRoot: join(folder, 'home'),
    services: {
      computeProjectRoot: (root) => registered[root],
      connect(concern, context) {
        // A call without a workspace root, such as the one for 'bambuStudio', leaves no trace in
        // `held`. The project is named only where it differs from the workspace: a run in box
        // gives "modelBundler .qiv/checkouts/one/run of box".
        const { workspaceRoot: root, projectRoot = root } = context ?? {};
        const project = projectRoot === root ? '' : ` of ${relative(folder, projectRoot!)}`;
        // Programs of the person belong to no folder.
        if (root !== undefined) held.push(`${concern} ${relative(folder, root)}${project}`);
        return shell.createChannel().port1;
      },
    },
    computeStores: {
      holdComputeConnection(root) {
        const name = `results ${relative(folder, root)}`;
        held.push(name);
        return {
          connection: {
            store: () => shell.createChannel().port1,
            dispose() {},
            control: undefined as never,
          },
          // Takes out one entry of that name, so `held` shows what is still open.
          release: () => void held.splice(held.indexOf(name), 1),
        };
      },
    },
  });
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);
/** The files, and the bundler that reads them. */
const filesOf = (name: string) => [`runtimeFileSystem ${name}`, `modelBundler ${name}`];

test('a host gets the files of its project, and the results that its mode wants', () => {
  const ephemeral = { QIV_RUNTIME_EPHEMERAL: '1' };
  // Each row gives the context, then the expected environment, mode and entries of `held`. The
  // folder `link/part` doesn't exist, yet it comes out as `box/part`: the link is followed and the
  // rest of the path is kept.
  for (const [context, env, mode, expected] of [
    [{ purpose: 'ephemeral' }, ephemeral, 'memory', []],
    [{ purpose: 'ephemeral', computeMode: 'off' }, ephemeral, 'off', []],
    [{}, {}, 'memory', [...filesOf('home')]],
    [{ projectRoot: at('box'), computeMode: 'off' }, {}, 'off', [...filesOf('box')]],
    [{ projectRoot: at('link/part') }, {}, 'memory', [...filesOf('box/part')]],
    [
      { projectRoot: at('link'), computeMode: 'durable', definition: 'debug' },
      { QIV_RUNTIME_DEBUG: '1' },
      'durable',
      [...filesOf('box'), 'results box'],
    ],
  ] as const) {
    held = [];
    const resolution = resolveFork(context);
    assert.deepEqual(resolution.env, env);
    assert.equal(resolution.compute.mode, mode);
    // Rows that expect no entries are the ephemeral ones, which get no file port at all.
    assert.equal(resolution.fileSystemPort !== undefined, expected.length > 0);
    assert.deepEqual(held, expected);
    // Only the durable row has a `release`. After it the results are let go, while the entries of
    // the files stay.
    resolution.release?.();
    assert.equal(held.includes('results box'), false);
  }
});

test('a run works in its own folder, and shares the trust, the results and the decisions of its project', () => {
  const projectRoot = at('.qiv/checkouts/one/run');
  // The same path is refused until it is registered, since the registry admits only home and box.
  assert.throws(() => resolveFork({ projectRoot }), /untrusted/);
  registered[projectRoot] = at('box');
  resolveFork({ projectRoot, computeMode: 'durable' });
  const [files, bundler] = filesOf('.qiv/checkouts/one/run');
  assert.deepEqual(held, [files, `${bundler} of box`, 'results box']);
});

test('a host works where a link led when it started, also in a project that a page has opened', () => {
  // The link itself is registered as a run of box. Its real path is box too, so workspace and
  // project are the same and the bundler's entry names no project.
  registered[at('link')] = at('box');
  resolveFork({ projectRoot: at('link') });
  assert.deepEqual(held, [...filesOf('box')]);
});

const untrusted = (root: string) => `Desktop shell refused an untrusted project root: ${root}`;

test('what may not be is refused by its first fault, and nothing is opened for it', () => {
  // The relative path leads to a folder that is admitted and registered, and is refused all the
  // same.
  const fromHere = relative(process.cwd(), at('box'));
  registered[at('box')] = at('box');
  // Rows with two faults fix the order of the checks: with an odd purpose and an odd definition,
  // the purpose is named. The row `box-2` shows that a path which merely begins with the letters
  // of an admitted root isn't inside it.
  for (const [context, message] of [
    [{ purpose: 'fun', definition: 'odd' }, 'Desktop shell refused unknown runtime purpose: fun'],
    [{ definition: 'odd' }, 'Desktop shell refused unknown runtime definition: odd'],
    [
      { purpose: 'ephemeral', projectRoot: '/' },
      'Desktop shell refused a rooted ephemeral runtime.',
    ],
    [{ purpose: 'ephemeral', root: '' }, 'Desktop shell refused a rooted ephemeral runtime.'],
    [{ projectRoot: fromHere, computeMode: 'odd' }, untrusted(fromHere)],
    [{ projectRoot: `${at('box')}-2` }, untrusted(`${at('box')}-2`)],
    [{ projectRoot: at('box'), computeMode: 'odd' }, 'Desktop shell refused unknown compute mode.'],
    [
      { purpose: 'ephemeral', computeMode: 'durable' },
      'Desktop shell refused durable compute for an ephemeral runtime.',
    ],
  ] as const) {
    assert.throws(() => resolveFork(context), { message });
  }
  // No row resets `held`, so this one check covers them all.
  assert.deepEqual(held, []);
});
