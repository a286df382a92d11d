import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { Readable, Transform, Writable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { ndJsonStream, type Stream } from '@agentclientprotocol/sdk';
import {
  readProcessTable,
  terminateOwnedProcesses,
  trackDescendants,
} from '@zorlen/contained-processes';
import { waitAtMost } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import { acpLocateContext, locateAcpCli } from '../agents/locate.ts';

export interface SpawnOptions {
  readonly adapter: AcpAdapter;
  readonly environment?: NodeJS.ProcessEnv | undefined;
  readonly cwd: string;
  readonly onFrame?: FrameTap | undefined;
}

/** Sees each line of the protocol. */
export type FrameTap = (event: {
  readonly direction: 'client->agent' | 'agent->client';
  readonly frame: string;
}) => void;

export interface AdapterProcess {
  readonly child: ChildProcess;
  readonly stream: Stream;
  /** The end of what it wrote to its error output. */
  stderr(): string;
  /** Settles when the process has ended, or could not be started. */
  readonly exited: Promise<void>;
  /** Asks it to end. */
  close(): void;
  signal(signal: NodeJS.Signals): void;
  /** Ends it with all that it has started, also what left its group. */
  end(): Promise<void>;
}

const STDERR_CHARACTERS = 8192;
const GRACE_MILLISECONDS = 3000; // agents save their session at the end
const KILL_MILLISECONDS = 5000;

export function spawnAcpAdapter({
  adapter,
  environment = process.env,
  cwd,
  onFrame,
}: SpawnOptions): AdapterProcess {
  const { command, args } = commandOf(adapter, environment);
  const isGroupLeader = process.platform !== 'win32';
  const child = spawn(command, args, {
    cwd,
    env: agentEnvironment(adapter, environment),
    stdio: 'pipe',
    detached: isGroupLeader,
  });
  const { stdin, stdout, stderr: errorOutput } = child;

  let tail = '';
  const decoder = new StringDecoder('utf8');
  errorOutput.on('data', (chunk: Buffer) => {
    tail = (tail + decoder.write(chunk)).slice(-STDERR_CHARACTERS);
  });
  stdin.on('error', () => undefined); // the end of the output tells that it is gone
  const inbound = tapped('agent->client', onFrame);
  const outbound = tapped('client->agent', onFrame);
  inbound.on('error', () => undefined); // its reader hears of it too
  const { promise: exited, resolve: markExited } = Promise.withResolvers<void>();
  child.once('error', (error) => {
    tail = error.message;
    inbound.destroy(error);
    markExited();
  });
  child.once('exit', () => markExited());
  stdout.pipe(inbound);
  outbound.pipe(stdin);

  const signal = (name: NodeJS.Signals): void => {
    const { pid } = child;
    if (pid === undefined) return;
    if (isGroupLeader) {
      try {
        process.kill(-pid, name);
      } catch {
        // The group has ended.
      }
    } else if (child.exitCode === null && child.signalCode === null) {
      if (name === 'SIGKILL') {
        spawnSync('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore' });
      } else child.kill(name);
    }
  };
  let ending: Promise<void> | undefined;
  const end = async (): Promise<void> => {
    const { pid } = child;
    if (pid === undefined) return;
    if (!isGroupLeader) {
      signal('SIGTERM');
      await waitAtMost(GRACE_MILLISECONDS, exited);
      return signal('SIGKILL');
    }
    const hasExited = child.exitCode !== null || child.signalCode !== null;
    // What the agent started in groups of its own is known only as long as the agent lives.
    const tracker = trackDescendants(pid, readProcessTable);
    try {
      if (!hasExited) {
        await tracker.table().catch(() => undefined);
        signal('SIGTERM');
        await waitAtMost(GRACE_MILLISECONDS, exited);
      }
      await terminateOwnedProcesses({
        root: pid,
        group: pid,
        deadlineMilliseconds: KILL_MILLISECONDS,
        table: tracker.table,
      });
    } catch {
      signal('SIGKILL'); // where nobody tells which processes there are
    } finally {
      await tracker.stop();
    }
  };
  return {
    child,
    stream: ndJsonStream(
      Writable.toWeb(outbound) as WritableStream<Uint8Array>,
      Readable.toWeb(inbound) as unknown as ReadableStream<Uint8Array>,
    ),
    stderr: () => tail,
    exited,
    close: () => signal('SIGTERM'),
    signal,
    end: () => (ending ??= end()),
  };
}

/** The program may have moved since it was found, as with an update. */
function commandOf(
  adapter: AcpAdapter,
  environment: NodeJS.ProcessEnv,
): { readonly command: string; readonly args: readonly string[] } {
  const { modulePath, cli, args = [] } = adapter;
  if (modulePath !== undefined) return { command: process.execPath, args: [modulePath] };
  return { command: programOf(adapter, environment) ?? cli!, args: [...args] };
}

export function programOf(adapter: AcpAdapter, environment: NodeJS.ProcessEnv): string | undefined {
  const context = acpLocateContext({ environment });
  const { executablePath } = adapter;
  if (executablePath !== undefined && context.isExecutableFile(executablePath)) {
    return executablePath;
  }
  const located = locateAcpCli(adapter, context);
  return located?.found ? located.executablePath : executablePath;
}

/** Agents run with all that the person has set, but without what is meant for Qiv. */
export function agentEnvironment(
  adapter: AcpAdapter,
  environment: NodeJS.ProcessEnv,
): NodeJS.ProcessEnv {
  const own = Object.entries(environment).filter(([name]) => !/^(?:QIV_|NODE_COMPILE)/.test(name));
  const { cliVariable, modulePath, variables } = adapter;
  const program = modulePath === undefined ? undefined : programOf(adapter, environment);
  return {
    ...Object.fromEntries(own),
    ...variables,
    ...(cliVariable !== undefined && program !== undefined && { [cliVariable]: program }),
  };
}

/** Passes the bytes on as they are. */
function tapped(
  direction: Parameters<FrameTap>[0]['direction'],
  onFrame: FrameTap | undefined,
): Transform {
  const decoder = new StringDecoder('utf8');
  let rest = '';
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      if (onFrame) {
        const lines = (rest + decoder.write(chunk)).split('\n');
        rest = lines.pop()!;
        for (const frame of lines) if (frame.trim()) onFrame({ direction, frame });
      }
      done(null, chunk);
    },
  });
}
