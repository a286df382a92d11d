/*
 * Runs real shell commands through an opened provider and checks what they can see, change and
 * reach, and how they end. Tests that need just a command's output go through `run`, which
 * launches it, reads its result and settles its custody; the others call `launch` themselves, to
 * stop the process midway or to look at a refusal. Each test opens a provider of its own. The
 * suite is skipped where one of the programs it needs can't run.
 */
import { access, mkdir, readdir, symlink, writeFile } from 'node:fs/promises';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { ownedProcesses, readProcessTable } from '@zorlen/contained-processes';
import { canRun, eventually } from '@zorlen/core/testing';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { unavailableOf } from './agent/refusals.ts';
import type { ShellLaunch } from './contract.ts';
import { openProvider, readText, resultOf } from './fixtures/provider.ts';

type Provider = Awaited<ReturnType<typeof openProvider>>;

/**
 * Launches a command and waits for its result. A refusal is thrown as JSON, so that a failing test
 * shows why nothing started. Custody has to count the execution as stopped before it is released,
 * so each test that comes through here also checks that.
 */
async function run(
  { launch, provider }: Provider,
  command: string,
  changes?: Partial<ShellLaunch>,
) {
  const { outcome, executionId } = await launch(command, changes);
  if (outcome.status !== 'started') throw new Error(JSON.stringify(outcome));
  const result = await resultOf(outcome.process);
  expect(await provider.recover([executionId])).toMatchObject([{ status: 'stopped' }]);
  await provider.release(executionId);
  return result;
}

describe.runIf(canRun('bwrap', 'socat', 'rg', 'curl'))('a contained command', () => {
  test('sees and changes its project, and nothing else of the person', async () => {
    const opened = await openProvider();
    const { folder, project, sessions } = opened;
    await writeFile(join(project, 'a.txt'), 'hello');
    // Semicolons let the shell go on after each failure, so all these paths are tried and `exit 7`
    // is still reached.
    const others = `cat ${folder}/secret.txt; ls -A ${folder} ${sessions} ~/.. /work /root`;
    const { stdout, stderr, exitCode } = await run(
      opened,
      `cat a.txt; echo new > b.txt; ${others}; echo x > ${folder}/c.txt; env | grep -c QIV_; exit 7`,
    );
    expect(exitCode).toBe(7);
    expect(stdout).toMatch(/^hello/);
    expect(stdout).not.toMatch(/secret|nobody/);
    // `grep -c` prints 0 when no line matches, so no variable with QIV_ in its name or value has
    // reached the command.
    expect(stdout).toMatch(/\n0\n$/);
    expect(stderr).toContain('secret.txt: No such file');
    expect(await readText(join(project, 'b.txt'))).toBe('new\n');
    await expect(access(join(folder, 'c.txt'))).rejects.toThrow('ENOENT');
  });

  test('can neither read nor make what is denied, also where nothing is yet', async () => {
    const opened = await openProvider();
    const { project, journal } = opened;
    await mkdir(join(project, '.git'));
    await writeFile(join(project, '.git/config'), 'url = secret');
    // The link is a second way to the denied folder: the denial has to hold for the place, not for
    // one spelling of its path.
    await symlink(join(project, '.git'), join(project, 'way'));
    const denied = [join(project, '.git'), join(project, '.qiv/chats')];
    const { stdout } = await run(
      opened,
      'cat .git/config way/config; echo x > .git/config; mkdir -p .qiv/chats/c && echo x > .qiv/chats/c/log; mv .git g; mv .qiv q; echo done',
      {
        filesystem: {
          readable: [],
          writable: [project],
          readOnly: [],
          denied,
          directories: denied,
        },
      },
    );
    expect(stdout).toBe('done\n');
    expect(await readText(join(project, '.git/config'))).toBe('url = secret');
    // Neither `g` nor `q` is there, so both moves failed, and what stood in for `.qiv/chats` is
    // gone again. The journal must then hold nothing either.
    await eventually(async () => expect(await readdir(project)).toEqual(['.git', 'way']));
    expect(JSON.parse(await readText(journal))).toEqual([]);
  });

  test('changes no settings of the system, also where it runs as root', async () => {
    const setting = '/proc/sys/kernel/domainname';
    // Writes back the value it has just read, so even a write that succeeds would leave the system
    // as it was. The shell prints 1 when it can't open the file for writing.
    const { stdout, stderr } = await run(
      await openProvider(),
      `name=$(cat ${setting}) && echo "$name" > ${setting}; echo $?`,
    );
    expect(stdout).toBe('1\n');
    expect(stderr).toMatch(/Read-only file system|Permission denied/);
  });

  test('reaches no service of this computer and no host that was not granted', async () => {
    const server = createServer((socket) => socket.end('HTTP/1.1 200 OK\r\n\r\nreached'));
    onTestFinished(() => void server.close());
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const { port } = server.address() as AddressInfo;
    const opened = await openProvider();
    // Asks by the proxy of the environment, then past it, then by name. These three must print
    // nothing, since stdout has to be exactly the status that the last one prints for a host that
    // wasn't granted.
    const ask = `curl -sm 20 http://127.0.0.1:${port}; curl -sm 20 --noproxy '*' http://127.0.0.1:${port}; curl -sm 20 http://localhost:${port}; curl -sm 20 -o /dev/null -w '%{http_code}' http://example.com`;
    expect((await run(opened, ask)).stdout).toBe('403');
    // The granted name merely begins with "localhost". It must open neither this computer nor
    // example.com, so the answer stays the same.
    const granted = { network: { domains: ['localhost.example.com'] } };
    expect((await run(opened, ask, granted)).stdout).toBe('403');
  });

  test.each([
    ['ignores signals', `trap '' TERM INT HUP; echo up; while :; do sleep 0.05; done`],
    ['leaves its session', `setsid -f sleep 1000; echo up; sleep 1000`],
    ['forks without end', `hop() { (sleep 0.01; hop) & }; hop; hop; hop; echo up; sleep 1000`],
    ['never stops writing', 'echo up; yes'],
  ])('that %s ends with all that it started when it is stopped', async (_, command) => {
    const { launch } = await openProvider();
    const stop = new AbortController();
    const { outcome } = await launch(command, { signal: stop.signal });
    if (outcome.status !== 'started' || outcome.process.kind !== 'pipes') throw new Error('no');
    const reader = outcome.process.stdout[Symbol.asyncIterator]();
    // Waits for the first output, so that the abort meets a running command and not a launch that
    // is still being prepared.
    expect(Buffer.from((await reader.next()).value!).toString()).toMatch(/^up/);
    stop.abort();
    // The first command traps TERM, INT and HUP, but no process can trap KILL.
    expect(await outcome.process.exited).toEqual({ signal: 'SIGKILL' });
  });

  test('that exits while others still run ends those first', async () => {
    const { launch, project } = await openProvider();
    // The shell exits at once, while its background job would make `late` a second later. An empty
    // project afterwards shows that the job was ended, not waited for.
    const { outcome } = await launch('(sleep 1; touch late) & exit 3');
    if (outcome.status !== 'started') throw new Error('It did not start.');
    expect(await outcome.process.exited).toEqual({ exitCode: 3 });
    const children = ownedProcesses(await readProcessTable(), process.pid, 0);
    const table = (await readProcessTable()).filter(({ pid }) => children.has(pid));
    expect(table.every(({ pgid }) => pgid !== -1)).toBe(true);
    expect(await readdir(project)).toEqual([]);
  });

  test('starts also when the process that was kept ready for it has died', async () => {
    const opened = await openProvider();
    const children = async () => {
      const own = (await readProcessTable()).filter(({ ppid }) => ppid === process.pid);
      return new Set(own.map(({ pid }) => pid));
    };
    const others = await children(); // of the tests before
    opened.provider.warmUp!();
    // What is new among the children of this process is the supervisor that `warmUp` forked.
    const [ready] = (await children()).difference(others);
    process.kill(ready!, 'SIGKILL');
    // The launch comes only after the dead process has left the table. The provider then has to
    // notice that the one it kept has ended, and fork another.
    await eventually(async () => expect(await children()).not.toContain(ready));
    expect(await run(opened, 'echo up')).toMatchObject({ stdout: 'up\n' });
  });

  test('may be as long as the system allows, with quotes and a marker of its own', async () => {
    const opened = await openProvider();
    // The seven characters take 8 bytes, since "ü" takes two. Repeated 10,000 times they make
    // 80,000 bytes, and `wc` counts 80,001 with the newline that ends the here-document.
    const quotes = `'"$x\`\\ü`.repeat(10_000);
    // The command prints a launch marker itself, which has to arrive in stderr like any other
    // output. Quoting 'END' keeps the shell from expanding the dollar signs and backticks in the
    // text.
    const command = `printf '\\033]7771;qiv-launch;0\\007' >&2; cat <<'END' | wc -c\n${quotes}\nEND`;
    const { stdout, stderr } = await run(opened, command);
    expect(Number(stdout)).toBe(Buffer.byteLength(quotes) + 1);
    expect(stderr).toBe('\x1b]7771;qiv-launch;0\x07');
  });

  test('tells its errors among its output, where both are read as one', async () => {
    const command = 'for i in 1 2 3 4 5 6 7 8 9; do ls "/no-$i"; echo "$i"; done';
    const { stdout, stderr } = await run(await openProvider(), command, {
      stdio: { kind: 'pipes', isJoined: true },
    });
    expect(stderr).toBe('');
    // Each error has to stand right before the number echoed after it: "no 1", "1", "no 2", "2"
    // and so on. Reading two streams side by side wouldn't ensure this order.
    expect(stdout.replaceAll(/ls:.*no-(\d).*/g, 'no $1')).toBe(
      Array.from({ length: 9 }, (_, index) => `no ${index + 1}\n${index + 1}\n`).join(''),
    );
  });

  test('that misses a program names it with the command that helps, and starts once it is there', async () => {
    const opened = await openProvider();
    const programs = join(opened.folder, 'programs');
    await mkdir(programs);
    // Empty files are enough to be found by name. With bwrap there, only socat and ripgrep are
    // missing, and apt-get decides which command the recovery names.
    for (const name of ['bwrap', 'apt-get']) await writeFile(join(programs, name), '');
    vi.stubEnv('PATH', programs);
    onTestFinished(() => void vi.unstubAllEnvs());
    opened.provider.warmUp!(); // what is made ready now misses them, too
    const { outcome } = await opened.launch('echo never');
    if (outcome.status === 'started') throw new Error('It started.');
    expect(unavailableOf(outcome)).toEqual({
      status: 'unavailable',
      code: 'sandbox-unavailable',
      message: expect.stringMatching(/: it needs socat and ripgrep\.$/),
      recovery: 'Install them: sudo apt install socat ripgrep',
    });
    // The same provider has to work now. It does because the refused launch ended the supervisor
    // that was made ready under the poor PATH.
    vi.unstubAllEnvs();
    expect(await run(opened, 'echo up')).toMatchObject({ stdout: 'up\n' });
  });

  test('that the sandbox cannot start tells why', async () => {
    const { launch, folder } = await openProvider();
    const { outcome } = await launch('echo never', {
      environment: { PATH: '/usr/bin:/bin', LD_PRELOAD: '/x' },
    });
    expect(outcome).toMatchObject({ status: 'unsupported', requirement: 'environment' });
    // One folder is both writable and denied as a whole, which is refused as a matter of the
    // filesystem, not of the environment.
    const hidden = await launch('echo never', {
      filesystem: {
        readable: [],
        readOnly: [],
        directories: [],
        writable: [folder],
        denied: [folder],
      },
    });
    expect(hidden.outcome).toMatchObject({ requirement: 'filesystem-mask' });
  });
});
