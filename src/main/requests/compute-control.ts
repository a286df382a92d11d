/*
 * Runs one of three operations on the stored results of a project when a page asks. The root in
 * the payload is first resolved through the registry and the services broker, and the operation is
 * checked by name. Only then is a compute connection held, for as long as the operation takes.
 */
import { isPlainRecord } from '@zorlen/core';
import type { Shell } from '@zorlen/desktop-shell';
import { computeControlChannel } from '@zorlen/page-channels';
import type { ComputeControlRequest } from '@zorlen/page-channels';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import type { ComputeStores } from '../brokers/compute-hold.ts';
import type { ServicesBroker } from '../brokers/services/services.ts';

export interface ComputeControlOptions {
  readonly shell: Pick<Shell, 'handle'>;
  readonly registry: Pick<ProjectRootRegistry, 'canonical'>;
  readonly services: Pick<ServicesBroker, 'computeProjectRoot'>;
  readonly computeStores: Pick<ComputeStores, 'holdComputeConnection'>;
}

/** Lets pages look at the stored results of a project, and clear them. */
export function answerComputeControl(options: ComputeControlOptions): void {
  options.shell.handle(computeControlChannel, async (_page, payload) => {
    const { projectRoot, operation } = isPlainRecord(payload) ? payload : {};
    const root = trustedComputeRoot(projectRoot, options);
    if (root === undefined || !isOperation(operation)) {
      throw new Error('Desktop shell refused compute control.');
    }
    const { connection, release } = options.computeStores.holdComputeConnection(root);
    try {
      // The await matters: without it, the finally block would release the connection while the
      // operation is still running.
      return await connection.control[operation]();
    } finally {
      release();
    }
  });
}

/** The root whose results a page means: those of a run are its project's. */
function trustedComputeRoot(
  projectRoot: unknown,
  { registry, services }: ComputeControlOptions,
): string | undefined {
  const canonical = typeof projectRoot === 'string' ? registry.canonical(projectRoot) : undefined;
  // A root the broker maps to a project goes through the registry a second time, so the result is
  // always one that the registry knows. Without a mapping, the canonical root itself is used.
  return canonical && registry.canonical(services.computeProjectRoot(canonical) ?? canonical);
}

/**
 * The name picks a method on the control object, so no other text may get that far.
 */
function isOperation(value: unknown): value is ComputeControlRequest['operation'] {
  return value === 'clear' || value === 'collect' || value === 'inspect';
}
