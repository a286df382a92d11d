/*
 * Bundles small models that import from local servers and checks what is loaded, what is refused
 * and how it is told. The servers run in the test's own process, so a test can count what they
 * wrote or list what they were asked for. Most checks read the issues of the bundle; two also
 * execute it, to see the exported values and where an error points.
 */
import { createModelIssue } from '@zorlen/runtime/kernel-services';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveModules } from '../fixtures/module-server.ts';
import { projectOf } from '../fixtures/project-of.ts';
import { createBundlerModuleVm } from '../module-vm.ts';

const { signal } = new AbortController();

/**
 * Admits each origin unless a test passes its own rule, so the other tests aren't stopped by the
 * question of consent.
 */
async function bundleOf(source: string, admits = (_origin: string) => true) {
  const vm = createBundlerModuleVm({
    filesystem: await projectOf({ 'main.js': source }),
    admitsOrigin: async (origin) => admits(origin),
  });
  const bundle = await vm.bundle({ entryPath: 'main.js' }, signal);
  return { vm, bundle, messages: bundle.issues.map(({ message }) => message) };
}

test('remote modules bring their own imports, also after a redirect', async () => {
  const served: Record<string, string> = {
    '/gears/2.1.0/index.js': `import teeth from './teeth.json'; import { r } from '/r.ts'; export { teeth, r };`,
    '/gears/2.1.0/teeth.json': '[12, 24]',
    '/r.ts': 'export const r: number = 5;',
  };
  const origin = await serveModules(({ url = '' }, response) => {
    // The import './teeth.json' tells whether the redirect counts: from the new address it leads
    // to /gears/2.1.0/teeth.json, from /gears it would lead to /teeth.json, which isn't served.
    if (url === '/gears') response.writeHead(302, { location: '/gears/2.1.0/index.js' });
    response.end(served[url]);
  });
  const { vm, bundle } = await bundleOf(`export * from '${origin}/gears';`);
  const result = bundle.success && (await vm.execute(bundle.code, signal));
  expect(result).toMatchObject({ success: true, value: { teeth: [12, 24], r: 5 } });
});

test('only hosts that the person has allowed hear of a model', async () => {
  const heard: string[] = [];
  const stranger = await serveModules(({ url = '' }, response) => {
    heard.push(url);
    response.end();
  });
  const friend = await serveModules(({ url }, response) => {
    if (url === '/sends-on') response.writeHead(302, { location: `${stranger}/?secret` });
    response.end(url === '/imports' ? `import '${stranger}/lib.js?secret';` : '');
  });
  // Three ways to the stranger: from the model itself, from a module of the admitted friend, and
  // by the friend's redirect.
  const source = `
    import '${stranger}/?secret';
    import '${friend}/imports';
    import '${friend}/sends-on';`;
  const { bundle } = await bundleOf(source, (origin) => origin === friend);
  // For the redirect, the importer is the address that sent it, not main.js.
  const importers = ['main.js', `${friend}/imports`, `${friend}/sends-on`];
  expect(bundle.issues).toHaveLength(importers.length);
  for (const importer of importers) {
    expect(bundle.issues).toContainEqual(
      expect.objectContaining({
        message: expect.stringContaining(`${importer} loads code from ${new URL(stranger).host}.`),
        details: { foreignCode: { importer, origin: stranger } },
      }),
    );
  }
  // The refusal alone wouldn't do: a request sent before the check would already have delivered
  // the query.
  expect(heard).toEqual([]);
});

test('a throw in a remote module points at the line that called it', async () => {
  const origin = await serveModules((_, response) => {
    response.end('export const check = () => { throw new Error("Too small"); };');
  });
  const source = `import { check } from '${origin}/check.js';\n\nexport const main = () => check();`;
  const { vm, bundle } = await bundleOf(source);
  if (!bundle.success) throw new Error(bundle.issues[0]?.message);
  const run = await vm.execute(bundle.code, signal);
  if (!run.success) throw new Error(run.issues[0]?.message);

  // main throws synchronously; Promise.try makes a rejection of it, so that catch can hand over
  // the error as a value.
  const error = await Promise.try(run.value['main'] as () => never).catch(
    (error: unknown) => error,
  );
  const issue = createModelIssue(error, { kernelId: 'lattice', ...bundle, ...run });
  expect(issue.location).toMatchObject({ fileName: 'main.js', startLineNumber: 3 });
  expect(issue.stackFrames?.[0]).toMatchObject({
    fileName: `${origin}/check.js`,
    context: 'framework',
  });
});

test('a remote module that is longer than allowed is not read to its end', async () => {
  let written = 0;
  const origin = await serveModules(({ url }, response) => {
    // Declares 1 TiB. The other path declares no length, so there the limit can only be noticed by
    // counting what arrives.
    if (url === '/declared') response.setHeader('content-length', 2 ** 40);
    const chunk = Buffer.alloc(1024 * 1024, ' ');
    const write = (): void => {
      if (response.destroyed) return;
      written += chunk.length;
      // Waiting for setImmediate lets the client, which shares this event loop, read and hang up;
      // otherwise the server might write on without a pause.
      response.write(chunk, () => setImmediate(write));
    };
    write();
  });
  for (const path of ['endless', 'declared']) {
    const url = `${origin}/${path}`;
    const { messages } = await bundleOf(`import '${url}';`);
    expect(messages).toEqual([
      `Failed to load '${url}': Remote module '${url}' exceeds 16777216 bytes.`,
    ]);
  }
  // Two downloads of up to 16 MiB make 32 MiB; the rest is room for chunks that were written ahead
  // into buffers.
  expect(written).toBeLessThan(64 * 1024 * 1024);
});

test('what is not there or could be changed on its way is refused', async () => {
  const origin = await serveModules(({ url }, response) => {
    if (url === '/broken') response.destroy();
    else response.writeHead(404, 'Gone away').end();
  });
  const { messages } = await bundleOf(
    `import '${origin}/a'; import 'http://example.com/b.js'; import '${origin}/broken';`,
  );
  // Sorted, so that the test doesn't depend on which import fails first.
  expect(messages.toSorted()).toEqual([
    `Failed to load '${origin}/a': Failed to fetch '${origin}/a': 404 Gone away`,
    `Failed to load '${origin}/broken': ${new URL(origin).host} can’t be reached: other side closed`,
    "Failed to resolve 'http://example.com/b.js': Modules are loaded over HTTPS only, not from 'http://example.com/b.js'.",
  ]);
});

// A failed name lookup is told without its technical message; of several errors, the first one's
// message is told.
test.each([
  [
    Object.assign(new Error('getaddrinfo ENOTFOUND example.com'), { syscall: 'getaddrinfo' }),
    'example.com can’t be reached.',
  ],
  [
    new AggregateError([new Error('certificate has expired'), new Error('too')]), // one for each address
    'example.com can’t be reached: certificate has expired',
  ],
])('a server that can’t be reached is named (%s)', async (cause, told) => {
  // Replaces fetch for the whole process, so it has to be put back for later tests.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed', { cause })));
  onTestFinished(() => void vi.unstubAllGlobals());
  const { messages } = await bundleOf(`import 'https://example.com/a.js';`);
  expect(messages).toEqual([`Failed to load 'https://example.com/a.js': ${told}`]);
});
