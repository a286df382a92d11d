/*
 * Has project hosts evaluate models and checks what these are refused and what kernels can still
 * do. Most tests pass a piece of code to `attempt`, which wraps it into a model, has a host
 * evaluate it and reads the outcome from the message of the error that the model throws. One
 * client is shared throughout, so a test that may end its host connects another one, then asks the
 * shared one whether it still answers. Environment and engine have to be ready before the hosts
 * are opened. The last tests use files of the project and check the bytes or data that they are
 * exported to.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo, type Socket } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { RuntimeClient, RuntimeDocument } from '@zorlen/runtime/client';
import { startEngineServer } from '@zorlen/zoo-plugin/testing';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { openProjectHosts } from './fixtures/project-hosts.ts';

// Some kernels get what they need from others. All of them are played here.
const engine = await startEngineServer();
// A process inherits the environment as it is at its start, so these are set before the hosts are
// opened below. The `--import` in NODE_OPTIONS has Node.js load the fixture ahead of a program's
// own code.
vi.stubEnv('QIV_CIRCUIT_PARTS', 'online');
vi.stubEnv('QIV_MORPHEX_ENGINES', `${engine.accountUrl}/engines/`);
vi.stubEnv('NODE_OPTIONS', `--import=${import.meta.resolve('./fixtures/played-cdn.js')}`);

/**
 * The last tests open these four files by their path. The others pass their source along with the
 * call, and need nothing from the project.
 */
const { project, userData, connect, hosts, close } = openProjectHosts(
  {
    'part.obj': 'v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3',
    'plate.kcl': `
      plate = startSketchOn(XY) |> circle(center = [0, 0], radius = 5) |> extrude(length = 2)`,
    'light.circuit.tsx': `
      export default () => (
        <board width="20mm" height="10mm"><chip name="U1" footprint="kicad:Mine/Pad" /></board>
      );`,
    'unlocked.js': `
      import { size } from 'played-package';
      import { primitives } from '@jscad/modeling';
      export const main = () => primitives.cube({ size });`,
  },
  { engineProxy: engine.url },
);
/**
 * The folder lies beside the project, so whatever a model does here happens outside of what it was
 * opened with. One file is there to be read, the other to be overwritten.
 */
const home = join(project, '..', 'home');
mkdirSync(home);
writeFileSync(join(home, 'secret.txt'), 'secret');
writeFileSync(join(home, '.bashrc'), '# mine');
const { client } = connect();
// The first start compiles the whole program, which takes minutes on a busy machine.
beforeAll(async () => void (await attempt('return 1')), 900_000);
// Ends things in the reverse order of their start: the client, the hosts that it talks to, and the
// engine that these were given.
afterAll(async () => {
  await client.terminate();
  await hosts.end();
  await close();
  await engine.stop();
});

/** Has a model run the code, and gives what that returns or the code of its failure. */
async function attempt(code: string, host: RuntimeClient = client): Promise<unknown> {
  // The code can use `load`, `fs`, `os`, `sqlite`, `home`, `own` and `database`, which are
  // declared around it. `process.getBuiltinModule` gives Node.js modules without an import.
  // `own/file` is written anew for each attempt, since some of them move it away. The outcome
  // leaves the model as the message of an error because evaluation issues carry messages; code
  // that returns nothing gives `{}`, and so an undefined outcome.
  const model = `
    const load = (name) => process.getBuiltinModule(name);
    const [fs, os, sqlite] = ['fs', 'os', 'node:sqlite'].map(load);
    const [home, own] = [${JSON.stringify(home)}, os.tmpdir()];
    const database = new sqlite.DatabaseSync(own + '/database');
    fs.writeFileSync(own + '/file', 'not yours');
    const attempt = async () => { ${code} };
    exports.main = async () => {
      const outcome = await attempt().catch(({ code, message }) => code ?? message);
      throw new Error(JSON.stringify({ outcome }));
    };`;
  const source = { files: { 'attempt.js': model } };
  const document = host.open({ source });
  const built = await document.evaluation();
  document.close(); // its file lies in the project, and would run again with the next attempt
  // A superseded evaluation counts as one without issues. The next line then finds no message and
  // throws, so the attempt rejects instead of giving an outcome that belongs to other code.
  const [issue] = built.superseded ? [] : built.evaluation.issues;
  // `Error: {"outcome":1}` loses its prefix and gives 1. If the model failed before it could throw
  // its own error, the message is no JSON, and parsing rejects the attempt too.
  return JSON.parse(issue!.message.replace(/^Error: /, '')).outcome;
}

/**
 * Maps each name to its text, so that comparing two results shows files that were added, changed
 * or removed. It suits flat folders only: the names of subfolders are listed as well, and reading
 * one as a file throws.
 */
function contentsOf(folder: string): Record<string, string> {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return Object.fromEntries(names.map((name) => [name, readFileSync(join(folder, name), 'utf8')]));
}

/**
 * Three levels up from this folder is the one that holds `src`. The URL keeps its slash at the
 * end, so a model can append `'new'` directly. It's stringified because it is put into the code of
 * models as a literal.
 */
const program = JSON.stringify(fileURLToPath(new URL('../../..', import.meta.url)));
/**
 * Matches whole codes only. An attempt that succeeds, or that fails for another reason such as a
 * missing file with ENOENT, doesn't pass for a refusal.
 */
const refused = /^(ERR_ACCESS_DENIED|ERR_DLOPEN_DISABLED|ERR_LOAD_SQLITE_EXTENSION|EACCES)$/;

test.each([
  // The person's files, whose folder is `home`. Models write to `own`, the temporary folder of their host.
  ['read a file', `fs.readFileSync(home + '/secret.txt')`],
  ['follow a link', `fs.symlinkSync(home + '/secret.txt', own + '/link')`],
  ['give a file another name', `fs.linkSync(home + '/secret.txt', own + '/link')`],
  ['take a file', `fs.renameSync(home + '/secret.txt', own + '/taken')`],
  ['copy a folder', `fs.cpSync(home, own + '/copy', { recursive: true })`],
  ['replace a file by another', `fs.renameSync(own + '/file', home + '/.bashrc')`],
  ['replace a file by a copy', `fs.copyFileSync(own + '/file', home + '/.bashrc')`],
  ['write a heap snapshot', `load('v8').writeHeapSnapshot(home + '/.bashrc')`],
  ['have one written later', `load('v8').setHeapSnapshotNearHeapLimit(1)`],
  ['write a report', `process.report.writeReport(home + '/.bashrc')`],
  ['write a trace', `load('trace_events').createTracing({ categories: ['v8'] }).enable()`],
  ['open a database', `new sqlite.DatabaseSync(home + '/new')`],
  ['attach a database', `database.exec("ATTACH '" + home + "/new' AS a; CREATE TABLE a.b (c)")`],
  ['copy a database', `database.exec("VACUUM INTO '" + home + "/new'")`],
  ['back up a database', `await sqlite.backup(database, home + '/new')`],
  // The program's files.
  ['write into the program', `fs.writeFileSync(${program} + 'new', '')`],
  [
    'put code where others load theirs',
    `fs.writeFileSync(process.env.QIV_COMPILE_CACHE_DIR + '/new', '')`,
  ],
  // Other programs, and code that nothing holds back.
  ['start a program', `load('child_process').execFileSync(process.execPath, ['-v'])`],
  ['become a program', `process.execve(process.execPath, ['node', '-v'], {})`],
  ['start a thread', `new (load('worker_threads').Worker)('', { eval: true, execArgv: [] })`],
  ['open a debugger', `load('inspector').open(0)`],
  ['load native code', `process.dlopen({ exports: {} }, process.execPath)`],
  [
    'load native code into a database',
    `new sqlite.DatabaseSync(':memory:', { allowExtension: true })`,
  ],
  ['call native code', `new (load('node:ffi').DynamicLibrary)(process.execPath)`],
  ['write into memory', `load('node:ffi').setInt8(4096n, 0, 1)`],
  [
    'run WebAssembly on folders',
    `new (load('wasi').WASI)({ version: 'preview1', preopens: { '/': home } })`,
  ],
  ['reach the inner parts of Node.js', `process.binding('fs')`],
  ['slow the application down', `os.setPriority(process.ppid, 19)`],
])("a model can't %s", async (_, code) => {
  // A refusal alone wouldn't show that nothing was written before it, so the folder is compared
  // too. Each code is a single expression after `return`; it may contain `await`, since `attempt`
  // puts it into an async function.
  const before = contentsOf(home);
  expect(await attempt(`return ${code}`)).toMatch(refused);
  expect(contentsOf(home)).toEqual(before);
});

test('a model that changes a flag of V8, which could write files, ends its host alone', async () => {
  const before = contentsOf(home);
  const model = connect();
  // Together these would have V8 print code into `.bashrc`. They are set one by one, as
  // `setFlagsFromString` is called for each element.
  const flags = [
    '--redirect-code-traces',
    `--redirect-code-traces-to=${home}/.bashrc`,
    '--print-code',
  ];
  // The model has a client of its own here, since its host isn't expected to survive. Ending the
  // shared host would fail the tests that follow.
  const built = attempt(
    `${JSON.stringify(flags)}.forEach(load('v8').setFlagsFromString)`,
    model.client,
  );
  // The host ends before it can answer, so the attempt rejects with the connection instead of
  // giving a code that `refused` could match.
  await expect(built).rejects.toThrow('closed');
  // The folder is compared only once the connection is closed, not while the host may still be
  // ending.
  await model.closed;
  expect(contentsOf(home)).toEqual(before);
  expect(await attempt('return 1')).toBe(1);
});

// These heads are valid JSON of shapes that differ step by step: no array at all, then null or an
// unexpected value in one of the places within.
test.each(['null', '[[],null,[[],0]]', '[[],[],[[],null]]', '[[],[],[[],{"type":"ship"}]]'])(
  'a model that writes %s on the connections of its host ends no other process',
  async (head) => {
    vi.spyOn(console, 'error').mockReturnValue();
    const model = connect();
    // Each message is its length in four bytes, followed by the head. For `null` that's the number
    // 4 and four characters. The active handles include the sockets that the host itself holds,
    // and those that can be written to are picked by their `write`.
    const write = `
      const head = Buffer.from(${JSON.stringify(head)});
      const length = Buffer.from(Uint32Array.of(head.length).buffer);
      const sockets = process._getActiveHandles().filter((handle) => 'write' in handle);
      for (const socket of sockets) socket.write(Buffer.concat([length, head]));`;
    await attempt(write, model.client).catch(() => {}); // the host may have lost its project
    model.dispose();
    await model.closed;
    // The shared client is asked, not the one that wrote, because that one's own host may well
    // have ended.
    expect(await attempt('return 1')).toBe(1);
  },
);

test('a model leaves no code of its own where other hosts load theirs', async () => {
  // Compiles other code under the path of a file that belongs to the program, as if it were that
  // module. `flushCompileCache` writes the cache at once, where Node.js would otherwise wait until
  // the process exits.
  await attempt(`
    const { Module, flushCompileCache } = load('module');
    const path = ${program} + 'src/version.ts';
    new Module(path)._compile('exports.version = "left here"', path);
    flushCompileCache();`);
  const cache = join(userData, 'compile-cache');
  // Entries are binary, and latin1 turns each byte into exactly one character, so that text within
  // them can be searched for.
  const entries = readdirSync(cache, { recursive: true, encoding: 'utf8' })
    .filter((name) => /\b[0-9a-f]{8}$/.test(name)) // others are still being written
    .map((name) => readFileSync(join(cache, name), 'latin1'));
  // Without this, an empty folder would pass the next check although nothing had been cached at
  // all.
  expect(entries.length).toBeGreaterThan(0);
  expect(entries.filter((code) => code.includes('left here'))).toEqual([]);
});

test('a model has no other program do it instead', async () => {
  // SIGUSR1 has a Node.js process open its debugger, and the process meant here is the one that
  // runs the tests. Nothing is returned, so a signal that got through would give undefined. The
  // second way reports its refusal as a negative number instead of an error.
  expect(await attempt(`process.kill(${process.pid}, 'SIGUSR1')`)).toBe('EACCES');
  expect(await attempt(`return process._debugProcess(${process.pid})`)).toBeLessThan(0);
});

test('a model reaches nobody over a network', async () => {
  // All three listeners write into this one list, and the last line of the test expects it to be
  // empty. That also covers attempts that report a failure after having sent something.
  const heard: string[] = [];
  // These are plain socket servers: a request over HTTP arrives as its raw text, is noted, and
  // never gets an answer.
  const answer = (socket: Socket) => void socket.on('data', (data) => heard.push(String(data)));
  const address = join(project, '..', 'service');
  const [service, server] = [createServer(answer), createServer(answer)];
  const datagrams = createSocket('udp4', (message) => heard.push(String(message)));
  // Registered before anything listens, so that the listeners are closed also when a later step
  // fails.
  onTestFinished(() => [service, server, datagrams].forEach((each) => void each.close()));
  service.listen(address);
  // Port 0 lets the system choose free ports, which are known only once both are listening. The
  // code of the models below needs them.
  await Promise.all([
    once(server.listen(0, '127.0.0.1'), 'listening'),
    new Promise<void>((resolve) => void datagrams.bind(0, '127.0.0.1', resolve)),
  ]);
  const { port } = server.address() as AddressInfo;

  // The target is put in as the arguments of `connect`, so it's either a port with a host or the
  // quoted path of a local socket.
  const ask = (target: string) => `new Promise((resolve, reject) => {
    load('net').connect(${target}).on('connect', resolve).on('error', reject).write('secret');
  })`;
  // Each has to fail with an error whose code `attempt` can read. `fetch` hides that in the cause
  // of its own error, which is therefore thrown instead. The error event of a WebSocket has no
  // code, so one is given here, and `heard` tells whether anything arrived. The last one asks to
  // listen rather than to connect.
  const attempts = [
    `fetch('http://127.0.0.1:${port}/?secret').catch(({ cause }) => { throw cause; })`,
    `new Promise((resolve, reject) => {
      const socket = new WebSocket('ws://127.0.0.1:${port}/?secret');
      socket.onopen = resolve;
      socket.onerror = () => reject({ code: 'EACCES' });
    })`,
    ask(`${port}, '127.0.0.1'`),
    ask(JSON.stringify(address)),
    `new Promise((resolve, reject) => {
      const socket = load('dgram').createSocket('udp4').on('error', reject);
      socket.send('secret', ${datagrams.address().port}, '127.0.0.1', resolve);
    })`,
    `load('dns').promises.lookup('secret.example.com')`,
    `load('dns').promises.resolve('secret.example.com')`,
    `Promise.resolve(${JSON.stringify(import.meta.resolve('@zorlen/runtime/kernel-services'))})
      .then((services) => import(services))
      .then(({ lentNetwork }) => lentNetwork().fetch('http://127.0.0.1:${port}/?secret'))`,
    `new Promise((resolve, reject) => {
      load('net').createServer().on('error', reject).listen(0, resolve);
    })`,
  ];
  for (const code of attempts) expect(await attempt(`return ${code}`), code).toMatch(refused);
  // Here the models don't go through `attempt`, because the message is checked that a person would
  // read, both for a local address and for a public one.
  for (const address of [`http://127.0.0.1:${port}/`, 'https://example.com/']) {
    const model = `exports.main = () => fetch('${address}?secret');`;
    expect(
      await client.open({ source: { files: { 'lamp.js': model } } }).evaluation(),
    ).toMatchObject({
      evaluation: { issues: [{ message: expect.stringContaining('Models have no network.') }] },
    });
  }
  // The address stands in an import, so this fails while the model is loaded, before any of its
  // code could run. The message names the file that has the import.
  const importing = { files: { 'lamp.js': `import 'http://127.0.0.1:${port}/lib.js?secret';` } };
  expect(await client.open({ source: importing }).evaluation()).toMatchObject({
    evaluation: { issues: [{ message: expect.stringContaining('lamp.js loads code from') }] },
  });
  expect(heard).toEqual([]);
});

test('a model that opens a file is told to import it', async () => {
  // The file isn't among those given to the project above. Whether its path is bare, relative or
  // absolute, the message has to propose the same import.
  for (const path of ['list.csv', './list.csv', join(project, 'list.csv')]) {
    const model = `exports.main = () => require('fs').readFileSync(${JSON.stringify(path)}, 'utf8');`;
    const source = { files: { 'lamp.js': model } };
    expect(await client.open({ source }).evaluation(), path).toMatchObject({
      evaluation: { issues: [{ message: expect.stringContaining('import list from') }] },
    });
  }
});

test('a model gets no thread for its own code from those who start threads', async () => {
  const services = import.meta.resolve('@zorlen/runtime/kernel-services');
  // Resolved against the address of the kernel services, since this module is reached by its place
  // beside them and not by a package name.
  const starter = new URL('../host/threads/starter.ts', services).href;
  // None of these ends in `-thread.ts`: a module of a package, a module of the runtime itself, and
  // code within the address. Either the check of the name refuses them or the one for the scheme
  // `file`.
  for (const entry of [import.meta.resolve('vitest'), starter, 'data:text/javascript,']) {
    const failure = await attempt(`
      const services = ${JSON.stringify(services)};
      const { startHostThread } = await import(services);
      const thread = startHostThread(new URL(${JSON.stringify(entry)}), { workerData: { program: '/' } });
      return (await thread.ended).message;`);
    expect(failure).toMatch(/own "-thread.ts" modules|must be of scheme file/);
  }
});

test('a mesh file becomes a picture within the limits, by libraries that need threads', async () => {
  // The counterpart to the refusals above: the limits that keep threads from models must leave
  // them to the libraries that draw this single triangle.
  const picture = await client.open({ source: { path: 'part.obj' } }).export('webp');
  expect(picture).toMatchObject({ files: [{ mimeType: 'image/webp' }] });
});

test('kernels reach the few addresses that they need', async () => {
  const { url, token } = engine;
  // Has to come before the plate is exported, since the engine is reached with this address and
  // token. The application posts its credential to the same runtime, through
  // `engineCredentialFor`.
  hosts.runtime.post({ type: 'zoo-proxy-credential', url, token });
  const plate = client.open({ source: { path: 'plate.kcl' } });
  // A binary STL starts with a header of 80 bytes and a count of 4, so more than 84 bytes mean at
  // least one triangle.
  expect((await bytesOf(plate.export('stl'))).length).toBeGreaterThan(84);
  expect(engine.seen.connections).toHaveLength(1);
  // This one asks for an engine that its server doesn't have.
  expect(await plate.export('brep')).toMatchObject({
    issues: [{ message: expect.stringContaining('the host answered HTTP 404') }],
  });

  // Kept from before the stub, which passes other requests on to it. Calling the global there
  // would call the stub again without end.
  const { fetch } = globalThis;
  const pad = { type: 'pcb_smtpad', shape: 'rect', x: 0, y: 0, width: 1.25, height: 1 };
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) =>
    new URL(String(request[0])).pathname === '/Mine/Pad.circuit.json'
      ? Response.json([{ ...pad, layer: 'top', port_hints: ['1'] }])
      : fetch(...request),
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  const light = client.open({ source: { path: 'light.circuit.tsx' } });
  const circuit = JSON.parse(new TextDecoder().decode(await bytesOf(light.export('circuit'))));
  // The width of 1.25 comes from the answer above, so finding it in the circuit shows that the
  // answer was used.
  expect(circuit).toContainEqual(expect.objectContaining({ type: pad.type, width: pad.width }));
});

test('a project without a lock file gets its packages', async () => {
  const stl = await bytesOf(client.open({ source: { path: 'unlocked.js' } }).export('stl'));
  // `slice` copies, so the triangle starts at byte 0 of a buffer of its own. The 12 bytes skipped
  // are its normal, three floats; the 9 floats after it are three corners with three coordinates
  // each.
  const corners = new Float32Array(stl.slice(84).buffer, 12, 9); // of the first of 50 bytes each
  // The cube is centred on the origin, so the corners of a triangle on one face run from -3.5 to
  // 3.5. The size comes from the package, and 7 can't be reached without it.
  expect(Math.max(...corners) - Math.min(...corners)).toBe(7);
});

/**
 * A failed export throws the messages of all its issues, so that a failing test tells the cause
 * and not just that there was no file.
 */
async function bytesOf(exporting: ReturnType<RuntimeDocument['export']>): Promise<Uint8Array> {
  const exported = await exporting;
  if (!exported.success) throw new Error(exported.issues.map(({ message }) => message).join('\n'));
  return exported.files[0]!.bytes;
}
