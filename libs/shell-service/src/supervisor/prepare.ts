import { readdirSync, readFileSync } from 'node:fs';
import {
  isSandboxVector,
  refuseSystemSettings,
  seatbeltMarker,
  startSandboxRuntime,
  type SandboxRuntime,
} from '@zorlen/contained-processes';
import { startGuardProxy, type GuardProxy } from './guard-proxy.ts';
import type { SandboxProfile, ShellSupervisorJob, SupervisorAnswer } from './protocol.ts';

/** Drives the sandbox runtime, of which a process has only one, with one policy at a time. */
export class SandboxPreparation {
  #ready: Promise<{ readonly runtime: SandboxRuntime } | { readonly message: string }> | undefined;
  #guard: GuardProxy | undefined;

  /** Does all that takes long and doesn't depend on the command. */
  async warmUp({ profile, guard }: Pick<ShellSupervisorJob, 'profile' | 'guard'>): Promise<void> {
    const ready = await this.#initialize(profile, guard);
    // The first command has the runtime look at the system's own programs.
    if ('runtime' in ready) await ready.runtime.wrapWithSandboxArgv(':', '/bin/sh');
  }

  async prepare(job: ShellSupervisorJob): Promise<SupervisorAnswer> {
    const { command, workingDirectory, commandId, profile, guard } = job;
    const ready = await this.#initialize(profile, guard);
    if ('message' in ready) return { status: 'unavailable', message: ready.message };
    const { runtime } = ready;
    runtime.updateConfig(this.#guarded(profile));
    const options = [undefined, undefined, workingDirectory, { commandId }] as const;
    const { argv } = await runtime.wrapWithSandboxArgv(command, '/bin/sh', ...options);
    const message = sandboxMarker(argv, profile.bwrapPath);
    if (message !== undefined) return { status: 'unavailable', message };
    return {
      status: 'ready',
      argv: refuseSystemSettings(argv),
      helpers: childrenOfThisProcess(),
    };
  }

  async close(): Promise<void> {
    const ready = await this.#ready?.catch(() => undefined);
    if (ready && 'runtime' in ready) await ready.runtime.reset();
    this.#guard?.close();
  }

  #initialize(profile: SandboxProfile, guard: boolean) {
    this.#ready ??= (async () => {
      if (guard) this.#guard = await startGuardProxy();
      return startSandboxRuntime(this.#guarded(profile));
    })();
    return this.#ready;
  }

  #guarded(profile: SandboxProfile): SandboxProfile {
    if (!this.#guard) return profile;
    const { address } = this.#guard;
    const parentProxy = { http: address, https: address };
    return { ...profile, network: { ...profile.network, parentProxy } };
  }
}

/** What is wrong with a command that should start a sandbox, if anything. */
export function sandboxMarker(
  argv: readonly string[],
  bwrapPath = 'bwrap',
  platform = process.platform,
): string | undefined {
  if (!isSandboxVector(argv)) {
    return 'the sandbox runtime returned a vector Qiv does not recognise.';
  }
  const [, , line] = argv;
  if (platform === 'linux' && !line.startsWith(`${bwrapPath} --new-session --die-with-parent `)) {
    return 'the sandbox runtime did not start bwrap.';
  }
  if (platform === 'darwin' && !line.includes(` ${seatbeltMarker}`)) {
    return 'the sandbox runtime did not start sandbox-exec with one profile.';
  }
  return undefined;
}

/** The relays of the network proxy, which would outlive this process if it were killed. */
function childrenOfThisProcess(): number[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc/self/task').flatMap((thread) =>
    readFileSync(`/proc/self/task/${thread}/children`, 'utf8')
      .split(' ')
      .flatMap(Number)
      .filter(Boolean),
  );
}
