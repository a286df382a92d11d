import { writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { openProjectHosts } from './fixtures/project-hosts.ts';

const { project, connect, hosts, close } = openProjectHosts({
  'part.obj': 'v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3',
});
writeFileSync(join(project, '..', 'secret.txt'), 'secret');
const { client } = connect();
afterAll(async () => {
  await client.terminate();
  await hosts.end();
  await close();
});

/** Has a model run the code, and gives what that returns or the code of its failure. */
async function attempt(code: string): Promise<unknown> {
  const model = `
    const load = (name) => process.getBuiltinModule(name);
    const os = load('os');
    const attempt = async () => { ${code} };
    exports.main = async () => {
      const outcome = await attempt().catch(({ code, message }) => code ?? message);
      throw new Error(JSON.stringify({ outcome }));
    };`;
  const source = { files: { 'attempt.js': model } };
  const built = await client.open({ source }).evaluation();
  const [issue] = built.superseded ? [] : built.evaluation.issues;
  return JSON.parse(issue!.message.replace(/^Error: /, '')).outcome;
}

const inFolder = (name: string) => JSON.stringify(join(project, '..', name));
const program = JSON.stringify(fileURLToPath(new URL('../../..', import.meta.url)));

test.each([
  ['reads no file of the person', `load('fs').readFileSync(${inFolder('secret.txt')})`],
  [
    'follows no link to one',
    `load('fs').symlinkSync(${inFolder('secret.txt')}, os.tmpdir() + '/link')`,
  ],
  ['writes nothing into the program', `load('fs').writeFileSync(${program} + 'new', '')`],
  [
    'puts no code where others load theirs',
    `load('fs').writeFileSync(process.env.QIV_COMPILE_CACHE_DIR + '/new', '')`,
  ],
  ['starts no program', `load('child_process').execFileSync(process.execPath, ['-v'])`],
  ['starts no thread', `new (load('worker_threads').Worker)('', { eval: true, execArgv: [] })`],
  ['opens no debugger', `load('inspector').open(0)`],
])('a model %s', async (_, code) => {
  expect(await attempt(`return ${code}`)).toEqual('ERR_ACCESS_DENIED');
});

test('a model has no other program do it instead', async () => {
  const address = join(project, '..', 'service');
  const service = createServer((socket) => socket.end('at your service')).listen(address);
  onTestFinished(() => void service.close());
  const asked = `new Promise((resolve, reject) => {
    load('net').connect(${JSON.stringify(address)}).on('data', resolve).on('error', reject);
  })`;
  expect(await attempt(`return ${asked}`)).toBe('EACCES');

  expect(await attempt(`process.kill(${process.pid}, 'SIGUSR1')`)).toBe('EACCES');
  expect(await attempt(`return process._debugProcess(${process.pid})`)).toBeLessThan(0);
});

test('a model gets no thread for its own code from those who start threads', async () => {
  const services = import.meta.resolve('@zorlen/runtime/kernel-services');
  const starter = new URL('../host/threads/starter.ts', services).href;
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
  const picture = await client.open({ source: { path: 'part.obj' } }).export('webp');
  expect(picture).toMatchObject({ files: [{ mimeType: 'image/webp' }] });
});
