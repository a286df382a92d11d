/*
 * Sends requests from a page through an in-memory shell to the real handlers, with small fakes for
 * the services behind them. Every test begins with a new temporary folder, shell, registry and
 * window, and registers only the handlers that it needs. The dialogs share module variables with
 * the tests: a test sets `choice` before it asks, and reads `startedIn` and `boxes` afterwards.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { createPageRequests } from '@zorlen/page-channels';
import type { PageRequests } from '@zorlen/page-channels';
import { afterEach, beforeEach, describe, test } from 'vitest';
import type { MessageBox } from '@zorlen/desktop-shell';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import type { MemoryShell, MemoryWindow } from '@zorlen/desktop-shell/memory';
import { createImportGrants } from '../admission/import-grants.ts';
import { createOpenFileQueue } from '../admission/open-files.ts';
import { createProjectRootRegistry } from '../admission/roots.ts';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import { ServicesQuiescingError } from '../brokers/services/services.ts';
import { answerAgentHostAttachments } from './agent-host-attachments.ts';
import { answerDirectoryRequests } from './choose-directory.ts';
import { answerComputeControl } from './compute-control.ts';
import { answerImportRequests } from './imports.ts';
import { answerMachineBindings } from './machine-binding.ts';
import { answerPermissionRequests } from './permissions.ts';
import { answerSaveRequests } from './save-files.ts';
import { answerServicesPorts } from './services-ports.ts';

let folder: string;
let shell: MemoryShell;
let registry: ProjectRootRegistry;
let window: MemoryWindow;
let page: PageRequests;
let events: string[];
const log = { log: (_level: string, event: string) => void events.push(event) };
const at = (name: string) => join(folder, name);
/**
 * A function, because `folder` is another one in every test.
 */
const project = () => ({ workspaceRoot: at('box'), projectId: 'one' });
/**
 * `change` is spread last, so a test can spoil a single field of a request that is otherwise
 * valid.
 */
const own = (attachmentId: string, change = {}) => ({ ...project(), attachmentId, ...change });
const context = () => ({ ...project(), computeMode: 'off' });

/** What the person chooses next, and what they are told. */
let choice: string | undefined;
/**
 * Set by the folder dialog to where it starts and by the save dialog to the path it suggests. The
 * file dialog leaves it alone.
 */
let startedIn: string | undefined;
let boxes: MessageBox[];

beforeEach(async () => {
  // The system's temporary folder can lie behind a symbolic link, as on macOS. Resolved here, the
  // paths from `at` equal those that a handler has resolved.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-requests-')));
  // `box` is the trusted project, `lid` a folder that nobody has admitted yet, and `data` stands
  // for the application's own data.
  for (const name of ['box', 'lid', 'data/locks']) mkdirSync(at(name), { recursive: true });
  [events, boxes, choice, startedIn] = [[], [], undefined, undefined];
  shell = createMemoryShell({
    page: (bridge) => void (page = createPageRequests(bridge)),
    dialogs: {
      async folder({ startIn }) {
        startedIn = startIn;
        return choice;
      },
      file: async () => choice,
      async save({ suggested }) {
        startedIn = suggested;
        return choice;
      },
      async message(box) {
        boxes.push(box);
        // Every box is answered with 0. The test of saving relies on this to have existing files
        // written again.
        return 0;
      },
    },
  });
  registry = createProjectRootRegistry();
  registry.admit(at('box'));
  window = await shell.openWindow({ route: '/', preload: '', arguments: [] });
});
afterEach(async () => {
  await shell.close();
  rmSync(folder, { recursive: true });
});

describe('a page that holds agent hosts', () => {
  let held: string[];
  beforeEach(() => {
    held = [];
    answerAgentHostAttachments({
      shell,
      log,
      registry,
      services: {
        retainAgentHost: ({ attachmentId }) => void held.push(attachmentId),
        releaseAgentHost: async ({ attachmentId }) =>
          void held.splice(held.indexOf(attachmentId), 1),
      },
    });
  });

  test('lets go of them when it is left, dies or is closed, and not when it stays', async () => {
    await page.attachAgentHost(own('a'));
    await page.attachAgentHost(own('b'));
    await page.detachAgentHost(own('a'));
    assert.deepEqual(held, ['b']);
    // Only the route changes and nothing is loaded anew, so `b` must still be held.
    window.route = '/machines'; // the page shows something else by itself
    await page.attachAgentHost(own('c'));
    assert.deepEqual(held, ['b', 'c']);
    // The first reload lets go of `b` and `c`, the crash of the `d` attached after it. The crashed
    // page is loaded again, so the second reload finds nothing held, and closing lets go of the
    // last `d`.
    for (const end of ['reload', 'crash', 'reload', 'close'] as const) {
      await window[end]();
      // The window's end doesn't wait for the releases, so the list is polled.
      await eventually(() => assert.deepEqual(held, []));
      if (end === 'reload') await page.attachAgentHost(own('d'));
      else if (end === 'crash') await window.reload();
    }
  });

  test('names a trusted folder, a project and a short id', async () => {
    // 256 characters is the longest id that is taken. One more is refused below.
    await page.attachAgentHost(own('x'.repeat(256)));
    for (const refused of [
      own('x'.repeat(257)),
      own(''),
      own('a', { projectId: '' }),
      own('a', { workspaceRoot: at('lid') }),
      undefined as never,
    ]) {
      const message = 'Desktop shell refused invalid agent-host session ownership.';
      await assert.rejects(page.attachAgentHost(refused), { message });
    }
    // Only the first request was retained, so none of the refused ones got as far as the services.
    assert.equal(held.length, 1);
  });
});

describe('a port to the services', () => {
  test('comes with what the concern needs', async () => {
    const served: unknown[] = [];
    // Notes its arguments as they come and returns a real port, which the handler needs to pass on
    // to the page.
    const connect = (...connection: unknown[]) => {
      served.push(connection);
      return shell.createChannel().port1;
    };
    const geometry = { connectMeasurement: () => connect('measurement') };
    answerServicesPorts({ shell, log, registry, services: { connect }, geometry });
    await page.connectService('agentHost', context());
    // The page claims another owner, but the services are told the id of the window that asked.
    await page.connectService('nodeFs', { importOwner: 'somebody else' });
    await page.connectService('machines');
    // This concern goes to `geometry` and not to `services`, which is why its entry has no
    // context.
    await page.connectService('exactMeasurement');
    assert.deepEqual(served, [
      ['agentHost', context()],
      ['nodeFs', { importOwner: String(window.id) }],
      ['machines', {}],
      ['measurement'],
    ]);
  });

  test('is refused with the reason', async () => {
    let failure = new Error('No memory.');
    const connect = () => {
      throw failure;
    };
    const geometry = { connectMeasurement: connect };
    answerServicesPorts({ shell, log, registry, services: { connect }, geometry });
    // `connect` throws at every call, so a code other than `services.connect-failed` comes from a
    // check and not from the connection. `box-2` begins with the same letters as the trusted
    // `box`, so comparing bare prefixes would wrongly let it through.
    for (const [concern, given, code] of [
      ['terminal' as never, {}, 'services.unknown-concern'],
      ['agentHost', { computeMode: 'off' }, 'services.untrusted-root'],
      ['agentHost', { ...context(), workspaceRoot: at('box-2') }, 'services.untrusted-root'],
      ['agentHost', { workspaceRoot: at('box') }, 'services.invalid-compute-mode'],
      ['nodeFs', { root: 1 as never }, 'services.connect-failed'],
      ['exactMeasurement', {}, 'services.connect-failed'],
      ['agentHost', context(), 'services.connect-failed'],
    ] as const) {
      await assert.rejects(page.connectService(concern, given), { code });
    }
    // The same kind of call now gets a code and a log event of its own, because the error's type
    // tells that the services are quiescing.
    failure = new ServicesQuiescingError();
    await assert.rejects(page.connectService('nodeFs'), { code: 'services.quiescing' });
    assert.equal(events.at(-1), 'services.connect-refused-quiescing');
  });
});

describe('choosing a folder', () => {
  let published: number;
  const answer = (seededPick?: string) =>
    answerDirectoryRequests({
      shell,
      log,
      registry,
      authorityDirectory: at('data'),
      publishRoots: () => void (published += 1),
      pages: () => [window],
      ...(seededPick && { seededPick }),
    });
  beforeEach(() => {
    published = 0;
  });

  test('has it trusted, told to everybody, and offered next time', async () => {
    answer();
    let told = 0;
    page.onFoldersGranted(() => void (told += 1));
    // `choice` is still undefined, as when the person cancels. Nothing is granted, so the counts
    // below come from the second call alone.
    assert.equal(await page.chooseFolder({ id: 'open' }), undefined);
    choice = at('lid');
    assert.equal(await page.chooseFolder({ id: 'open', defaultPath: at('box/new/part') }), choice);
    // `box/new/part` doesn't exist, so the dialog starts in the nearest folder above it that does.
    assert.equal(startedIn, at('box'));
    assert.equal(registry.isTrusted(at('lid')), true);
    // The page hears of the grant by a message of its own, which may come after the answer.
    await eventually(() => assert.deepEqual([published, told], [1, 1]));
    // A path with a NUL character can't be used, so the dialog falls back to the last folder
    // chosen under the id `open`, which is `lid`.
    await page.chooseFolder({ id: 'open', defaultPath: `${at('box')}\0` });
    assert.equal(startedIn, at('lid'));
    // Nothing was chosen under this id before and a relative path doesn't count, so no starting
    // folder is left.
    await page.chooseFolder({ id: 'other', defaultPath: 'relative' });
    assert.equal(startedIn, undefined);
  });

  test('keeps projects and the application’s own data apart', async () => {
    answer();
    // Refused are the data folder, a folder inside it and the folder around it, since trusting any
    // of them would mix a project with that data.
    for (const refused of [at('data'), at('data/locks'), folder]) {
      choice = refused;
      assert.equal(await page.chooseFolder(), undefined);
      assert.equal(registry.isTrusted(refused), false);
    }
    assert.deepEqual([published, boxes.length], [0, 3]);
    assert.equal(boxes[0]!.message, 'Qiv can’t use this folder');
  });

  test('needs nobody when the choice was made at the start', async () => {
    answer(at('lid'));
    // A dialog would return this folder, which is refused. Getting `lid` instead shows that none
    // was asked.
    choice = at('data');
    assert.equal(await page.chooseFolder(), at('lid'));
  });
});

test('what a person opened or chose can be imported by the page that asked, until it is closed', async () => {
  const importGrants = createImportGrants({ publish: () => {}, maxGrants: 10 });
  const openFiles = createOpenFileQueue({
    maxFiles: 10,
    extensions: ['.stl'],
    maxBytes: 10,
    // The grant belongs to the page that takes the file, so it can end with that page.
    grant: (path, owner) => importGrants.mint(path, 'file', owner),
  });
  let published = 0;
  const publishRoots = () => void (published += 1);
  const homeRoot = at('home/Qiv');
  mkdirSync(homeRoot, { recursive: true });
  answerImportRequests({ shell, importGrants, openFiles, registry, homeRoot, publishRoots });
  writeFileSync(at('gear.stl'), 'solid');
  openFiles.enqueue([at('gear.stl')]);
  const opened = await page.takeOpenedFiles(at('box'));
  const [gear] = opened!.files;
  // `gear.stl` gets a project folder named after it, `home/gear`, beside `home/Qiv` and not inside
  // it. The answer names that folder although the page passed `box`.
  assert.deepEqual(opened, { root: at('home/gear'), files: [{ ...gear, name: 'gear.stl' }] });
  assert.deepEqual([registry.isTrusted(at('home/gear')), published], [true, 1]);
  // Only the new folder was admitted. Trust in its parent would take in every project beside it.
  assert.equal(registry.isTrusted(at('home')), false);
  // The file was handed out once, so the queue is empty now.
  assert.equal(await page.takeOpenedFiles(), undefined);
  assert.equal(await page.chooseImport('file'), undefined);
  choice = at('lid');
  // `lid` is a folder, so it can't be granted as a file. The same choice passes as a directory.
  await assert.rejects(page.chooseImport('file'), /only the file that was chosen/);
  assert.equal((await page.chooseImport('directory'))!.name, 'lid');
  // The cancelled choice and the rejected one left no grant behind.
  assert.deepEqual(
    importGrants.list().map(({ owner, kind }) => [owner, kind]),
    [
      [String(window.id), 'file'],
      [String(window.id), 'directory'],
    ],
  );
  const rest = { authorityDirectory: at('data'), publishRoots: () => {}, pages: () => [] };
  answerDirectoryRequests({ shell, log, registry, importGrants, ...rest });
  // The page gives only the grant. The main process finds the file behind it and starts the dialog
  // in the folder around `gear.stl`.
  await page.chooseFolder({ besideImport: gear!.grant });
  assert.equal(startedIn, folder); // whose path the page doesn't know
  await page.releaseImports([gear!.grant]);
  assert.equal(importGrants.list().length, 1);
  // The grant for `lid` was never released by the page, so it has to go when the window closes.
  await window.close();
  assert.equal(importGrants.list().length, 0);
});

test('a machine is bound with bounded texts, and a failure comes with its code', async () => {
  const asked: unknown[] = [];
  // Notes what it was given and then fails, so one call shows both what reaches the services and
  // how a failure comes back.
  const completeMachineBinding = async (binding: unknown) => {
    asked.push(binding);
    throw Object.assign(new Error('Wrong code.'), { code: 'WRONG_CODE' });
  };
  answerMachineBindings({ shell, services: { completeMachineBinding } });
  const failed = { status: 'failed', code: 'WRONG_CODE', message: 'Wrong code.' };
  const binding = { ceremonyId: 'c', accessCode: 'x'.repeat(256) };
  assert.deepEqual(await page.completeMachineBinding({ ...binding, more: 1 } as never), failed);
  // The extra `more` was dropped by the schema before the services were asked.
  assert.deepEqual(asked, [binding]);
  // The address may be missing, as in `binding`, but not empty. These requests reject, whereas the
  // failure above came back as an answer.
  for (const change of [{ address: '' }, { ceremonyId: '' }, { accessCode: 'x'.repeat(257) }]) {
    await assert.rejects(page.completeMachineBinding({ ...binding, ...change }), /refused invalid/);
  }
});

test('the stored results of a trusted project can be cleared, and are let go of in any case', async () => {
  const held: string[] = [];
  const cleared: string[] = [];
  answerComputeControl({
    shell,
    registry,
    services: { computeProjectRoot: (root) => (root === at('box/run') ? at('box') : undefined) },
    computeStores: {
      holdComputeConnection(root) {
        held.push(root);
        const clear = async () => {
          // `push` returns the new length: 1 at the first call, which succeeds, and 2 at the
          // second, which fails.
          if (cleared.push(root) > 1) throw new Error('The disk is full.');
          return { entries: 3 };
        };
        return {
          connection: { control: { clear } } as never,
          release: () => void held.splice(held.indexOf(root), 1),
        };
      },
    },
  });
  const clear = { projectRoot: at('box/run'), operation: 'clear' } as const;
  assert.deepEqual(await page.controlComputeStore(clear), { entries: 3 });
  await assert.rejects(page.controlComputeStore(clear), /The disk is full/);
  // An untrusted root, a relative one and one that is no text are refused. So is `constructor`, a
  // name that every plain object inherits, so that looking the operation up by name alone would
  // find something.
  for (const change of [
    { projectRoot: at('lid') },
    { projectRoot: 'box' },
    { projectRoot: 1 },
    { operation: 'constructor' },
  ]) {
    const message = 'Desktop shell refused compute control.';
    await assert.rejects(page.controlComputeStore({ ...clear, ...change } as never), { message });
  }
  // Both calls were for `box/run` but reached the store of its project `box`. Nothing is held any
  // more, although the second call failed.
  assert.deepEqual([cleared, held], [[at('box'), at('box')], []]);
});

test('files go where the person chooses, with the rights of the person’s own', async () => {
  const noted: string[] = [];
  answerSaveRequests({ shell, services: { noteSaved: (paths) => void noted.push(...paths) } });
  const file = (name: string) => ({ name, bytes: new TextEncoder().encode(name) });
  // The person cancels, so nothing is written or noted, but the dialog was already given a name to
  // suggest.
  assert.equal(await page.saveFiles({ files: [file('arm.stl')], startIn: at('box') }), undefined);
  assert.equal(startedIn, at('box/arm.stl'));
  choice = at('lid/hand.stl');
  assert.deepEqual(await page.saveFiles({ files: [file('arm.stl')], startIn: at('box') }), [
    choice,
  ]);
  // `file` uses the name as the content, so this shows that the page's bytes went to the path that
  // the person chose.
  assert.equal(readFileSync(choice, 'utf8'), 'arm.stl');
  writeFileSync(at('by-hand'), '');
  // Compared with a file written the plain way, because the usual mode depends on the umask of
  // whoever runs the test.
  assert.equal(statSync(choice).mode, statSync(at('by-hand')).mode);

  // With several files the person chooses a folder, and the files keep the names that the page
  // gave them.
  choice = at('data');
  const scene = { files: [file('arm.gltf'), file('arm.bin')], startIn: at('box') };
  const paths = [at('data/arm.gltf'), at('data/arm.bin')];
  assert.deepEqual(await page.saveFiles(scene), paths);
  // The page asked for `box` again, but the folder of the last save goes first.
  assert.equal(startedIn, at('lid')); // where the last one went
  // Both files exist by now, so a message box comes up. The fake answers 0, and they are written
  // again.
  assert.deepEqual(await page.saveFiles(scene), paths);
  // The cancelled save adds nothing, and files that are written over are noted a second time.
  assert.deepEqual(noted, [at('lid/hand.stl'), ...paths, ...paths]);
  assert.match(boxes[0]!.detail!, /arm.gltf, arm.bin/); // they are there already

  // Refused are an empty list, a file without bytes and a name that leads out of the chosen
  // folder.
  for (const files of [[], [{ name: 'a' }], [file('../a')]]) {
    await assert.rejects(page.saveFiles({ files } as never));
  }
});

test('only what asks about permissions reaches the services host', async () => {
  const asked: unknown[] = [];
  answerPermissionRequests(shell, {
    async askPermissions(request) {
      asked.push(request);
      return 'ask';
    },
  });
  const request = { operation: 'chat-mode', projectRoot: at('box'), chatId: 'c' } as const;
  // It names no project and no chat and still passes, so which fields are needed depends on the
  // operation.
  const ofNewChats = { operation: 'set-default-mode', mode: 'ask' } as const;
  for (const one of [request, ofNewChats]) assert.equal(await page.askPermissions(one), 'ask');
  for (const change of [{ operation: 'allow' }, { projectRoot: '' }, { chatId: 'x'.repeat(257) }]) {
    const message = 'The permission request was refused.';
    await assert.rejects(page.askPermissions({ ...request, ...change } as never), { message });
  }
  // The list holds just the two valid requests, so the refused ones were stopped before the
  // services host was asked.
  assert.deepEqual(asked, [request, ofNewChats]);
});
