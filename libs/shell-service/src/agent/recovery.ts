// What earlier commands have left: those that may still run, and those that have stopped and whose project isn't open
// yet, so that nobody can let go of its files.

import { after, messageOf } from '@zorlen/core';
import type { HeldExecution, ShellProvider } from '../contract.ts';
import { removePrivateRoot } from '../session-roots.ts';

export interface HoldAnswer {
  readonly status: 'applied' | 'replayed' | 'refused';
  readonly message?: string;
}

/** What an open project knows of the commands that hold its files. */
export interface ProjectExecutions {
  owns(root: string): boolean | Promise<boolean>;
  /** The commands that hold files by their execution ids, with the way to let go of each. */
  held(): Promise<ReadonlyMap<string, () => Promise<HoldAnswer>>>;
}

/** What is needed to finish a command. */
export interface ShellExecution {
  readonly executionId: string;
  readonly sessionBase: string;
  readonly privateRoot: string;
  /** Absent when it holds no files. */
  readonly holds?: { release(executionId: string): Promise<HoldAnswer> };
}

type Custody = Pick<ShellProvider, 'inventory' | 'recover' | 'release'>;

/** Gives up what a command had. "retained" means that the next start has to go on with it. */
export async function finishExecution(
  provider: Custody,
  { executionId, sessionBase, privateRoot, holds }: ShellExecution,
): Promise<'released' | 'retained'> {
  const [found] = await provider.recover([executionId]).catch(() => []);
  if (found?.status !== 'stopped') return 'retained';
  if (!(await removePrivateRoot(sessionBase, privateRoot))) return 'retained';
  const answer = await holds?.release(executionId).catch(refusalOf);
  if (answer?.status === 'refused') return 'retained';
  await provider.release(executionId).catch(() => undefined);
  return 'released';
}

export interface ShellRecoveryOptions {
  readonly provider: Custody;
  readonly sessionBase: string;
  /** The commands of the projects that are open now. */
  readonly projectExecutions?: () => Iterable<ProjectExecutions>;
  readonly log?: (event: string, detail: unknown) => void;
}

const retryMilliseconds = 10_000;

export class ShellRecovery {
  readonly #options: ShellRecoveryOptions;
  /** Stopped executions that wait for their projects. */
  readonly #pending = new Map<string, HeldExecution>();
  /** The executions that may still write somewhere, by the folder. */
  readonly #blocking = new Map<string, Set<string>>();

  constructor(options: ShellRecoveryOptions) {
    this.#options = options;
  }

  /** To be called once at the start, before any command runs. */
  async recovered(): Promise<void> {
    const { provider, log } = this.#options;
    let rows: readonly HeldExecution[];
    try {
      rows = await provider.inventory();
    } catch (error) {
      log?.('shell.inventory-failed', { message: messageOf(error) });
      return;
    }
    for (const row of rows) await this.#recover(row);
    await this.reconcileOnce();
  }

  /** Lets go of what stopped executions had, as far as their projects are open. */
  async reconcileOnce(): Promise<void> {
    const { provider, sessionBase } = this.#options;
    for (const [executionId, { privateRoot, resource }] of this.#pending) {
      const project = await this.#ownerOf(resource!.root);
      const held = await project?.held().catch(() => undefined);
      if (!held) continue;
      if (!(await removePrivateRoot(sessionBase, privateRoot))) continue;
      const answer = await held.get(executionId)?.().catch(refusalOf);
      if (answer?.status === 'refused') continue;
      try {
        await provider.release(executionId);
      } catch {
        continue;
      }
      this.#pending.delete(executionId);
      this.#unblock(resource!.root, executionId);
    }
  }

  /** Whether an earlier command may still write in a folder. Tries once more to end it. */
  async isBlocked(root: string): Promise<boolean> {
    for (const executionId of this.#blocking.get(root) ?? []) {
      if (!this.#pending.has(executionId)) await this.#recover({ executionId, root });
    }
    await this.reconcileOnce();
    return Array.from(this.#blocking.get(root) ?? []).some((id) => !this.#pending.has(id));
  }

  /** Goes on finishing a command of this process. Until then, what the agent did in the folder isn't saved. */
  retain(executionId: string, root: string): void {
    this.#block(root, executionId);
    after(retryMilliseconds, async () => {
      await this.isBlocked(root);
      if (this.#blocking.get(root)?.has(executionId)) this.retain(executionId, root);
    });
  }

  async #recover(row: HeldExecution | { executionId: string; root: string }): Promise<void> {
    const { provider, sessionBase } = this.#options;
    const { executionId } = row;
    const [found] = await provider.recover([executionId]).catch(() => []);
    const resource = found?.resource ?? ('resource' in row ? row.resource : undefined);
    const root = 'root' in row ? row.root : (resource?.root ?? '');
    if (found?.status !== 'stopped') return this.#block(root, executionId);
    const privateRoot = found.privateRoot ?? ('privateRoot' in row ? row.privateRoot : undefined);
    if (resource && privateRoot !== undefined) {
      this.#pending.set(executionId, { executionId, privateRoot, resource });
      return this.#block(resource.root, executionId);
    }
    this.#unblock(root, executionId);
    if (privateRoot === undefined || !(await removePrivateRoot(sessionBase, privateRoot))) return;
    await provider.release(executionId).catch(() => undefined);
  }

  async #ownerOf(root: string): Promise<ProjectExecutions | undefined> {
    for (const project of this.#options.projectExecutions?.() ?? []) {
      const owns = await Promise.try(() => project.owns(root)).catch(() => false);
      if (owns) return project;
    }
    return undefined;
  }

  #block(root: string, executionId: string): void {
    this.#blocking.getOrInsertComputed(root, () => new Set()).add(executionId);
  }

  #unblock(root: string, executionId: string): void {
    this.#blocking.get(root)?.delete(executionId);
  }
}

function refusalOf(error: unknown): HoldAnswer {
  return { status: 'refused', message: messageOf(error) };
}
