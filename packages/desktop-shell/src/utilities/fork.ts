import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { PassThrough } from 'node:stream';
import type { Readable, Writable } from 'node:stream';
import type { ForkOptions, ShellPort, Utility } from '../contract.ts';
import { TypedEmitter } from '../emitter.ts';
import { INVITATION_VARIABLE } from '../ports/invitation.ts';
import type { MainPorts } from '../ports/main-ports.ts';
import { confine } from './confine.ts';
import { encodeExchange } from './lifeline.ts';

export function forkUtility(ports: MainPorts, entry: string, options: ForkOptions): Utility {
  const { port, invitation, dismiss } = ports.invite({
    onlyListens: options.confinement !== undefined,
  });
  const confined = options.confinement && confine(options.confinement, invitation.folder);
  const child = spawn(
    process.execPath,
    [
      `--title=${options.serviceName}`,
      ...(confined?.execArgv ?? []),
      ...(options.execArgv ?? []),
      entry,
    ],
    {
      env: {
        ...(options.env ?? process.env),
        ...confined?.env,
        [INVITATION_VARIABLE]: JSON.stringify(invitation),
      },
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'], // the last one is the child's lifeline
      windowsHide: true, // after a restart there is no console that it could share
    },
  );
  child.stdio[3]?.on('error', () => {}); // it may have ended when something is written
  child.on('error', () => {}); // a missing process id tells the same, and at once
  if (child.pid === undefined) {
    dismiss();
    throw new Error(`The system could not start the process "${options.serviceName}".`);
  }
  child.once('exit', dismiss);
  if (confined) {
    child.once('exit', confined.tidy);
    offerMemoryOf(child.pid);
  }
  return new ForkedUtility(child, port, confined?.temporary);
}

/**
 * Where memory runs out, Linux counts three tenths of it on top for each page of a browser. It would end our window, or the
 * pages that the person has open elsewhere, before a model that has grown too large.
 */
function offerMemoryOf(pid: number): void {
  try {
    writeFileSync(`/proc/${pid}/oom_score_adj`, '400');
  } catch {
    // other systems choose by themselves
  }
}

class ForkedUtility extends TypedEmitter<{ exit: [code: number | null] }> implements Utility {
  readonly #child: ChildProcess;
  readonly pid: number;
  readonly temporaryFolder?: string;
  readonly port: ShellPort;
  readonly stdout: Readable;
  readonly stderr = new PassThrough();

  constructor(child: ChildProcess, port: ShellPort, temporaryFolder: string | undefined) {
    super();
    this.#child = child;
    this.pid = child.pid!;
    this.port = port;
    if (temporaryFolder !== undefined) this.temporaryFolder = temporaryFolder;
    this.stdout = child.stdout!;

    // The system may report the end of standard error before the exit.
    const stderr = child.stderr!.pipe(this.stderr, { end: false });
    child.once('exit', (code) => {
      this.emit('exit', code);
      if (child.stderr!.readableEnded) stderr.end();
      else child.stderr!.once('end', () => stderr.end());
    });

    // A pipe that nobody empties would stop the utility.
    setImmediate(() => {
      for (const output of [this.stdout, stderr]) {
        if (output.readableFlowing === null) output.resume();
      }
    });
  }

  exchangeWord(current: number, next: number): void {
    (this.#child.stdio[3] as Writable).write(encodeExchange(current, next));
  }

  kill(): boolean {
    return this.#child.kill('SIGKILL');
  }
}
