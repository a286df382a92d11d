/*
 * Turns the fork context of a page into the environment, ports and compute store of a kernel host,
 * or throws. Purpose, definition and root are checked first, then the compute mode, then the
 * compute project root. Ports are opened only after all of these, so a refusal leaves nothing to
 * close. An ephemeral host gets just its environment and mode. Only durable compute takes a hold
 * on a stored connection, and the caller gives it back through `release`.
 */
import { isAbsolute, resolve } from 'node:path';
import { realPathOf } from '@zorlen/filesystem/location';
import type { ComputeMode, ForkContext } from '@zorlen/types';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import type { ComputeStores } from './compute-hold.ts';
import type { ForkResolution } from './kernel-hosts.ts';
import type { ServicesBroker } from './services/services.ts';

export interface ForkResolutionOptions {
  readonly registry: Pick<ProjectRootRegistry, 'canonical'>;
  readonly homeRoot: string;
  readonly services: Pick<ServicesBroker, 'computeProjectRoot' | 'connect'>;
  readonly computeStores: Pick<ComputeStores, 'holdComputeConnection'>;
}

/** Decides what the kernel host of a request may touch. What it throws is the refusal. */
export function createForkResolution({
  registry,
  homeRoot,
  services,
  computeStores,
}: ForkResolutionOptions): (context: ForkContext) => ForkResolution {
  const resolveKernelFork = createKernelForkResolver({ registry, defaultRoot: homeRoot });

  return function resolveFork(context) {
    const { projectRoot, computeMode = 'memory' } = context;
    // The folder of a run lies beside its project, and is trusted as the project is.
    const registeredRoot =
      projectRoot !== undefined && isAbsolute(projectRoot)
        ? services.computeProjectRoot(projectRoot)
        : undefined;
    // For a registered run the check is made on the root of its project, which must itself be
    // admitted. Being registered doesn't replace the registry's word.
    const { env, projectRoot: admittedRoot } = resolveKernelFork(
      registeredRoot === undefined ? context : { ...context, projectRoot: registeredRoot },
    );
    // Comes after the resolver, so a bad purpose, definition or root is reported before a bad
    // mode.
    if (!isComputeMode(computeMode)) throw new Error('Desktop shell refused unknown compute mode.');
    // The resolver leaves out the root for ephemeral hosts only; any other host gets one, if need
    // be the default.
    const isEphemeral = admittedRoot === undefined;
    if (isEphemeral && computeMode === 'durable') {
      throw new Error('Desktop shell refused durable compute for an ephemeral runtime.');
    }
    // For the default root this is the first look into the registry, as the resolver returns it
    // unchecked. Ephemeral hosts are measured by the home root here, and are refused too if it
    // isn't admitted.
    const computeProjectRoot = registry.canonical(admittedRoot ?? homeRoot);
    if (computeProjectRoot === undefined) {
      throw new Error('Desktop shell refused unadmitted compute project root.');
    }
    // The cast holds because unknown modes and 'durable' have thrown above.
    if (isEphemeral) return { env, compute: { mode: computeMode as 'off' | 'memory' } };

    // A link may lead elsewhere later, and the services host knows the folders of runs by their real paths.
    const workspaceRoot =
      registeredRoot === undefined ? computeProjectRoot : realPathOf(projectRoot!);
    // For a run of box, files are served from the folder of the run, while the bundler is told
    // both that folder and box.
    const fileSystemPort = services.connect('runtimeFileSystem', { workspaceRoot });
    const bundlerPort = services.connect('modelBundler', {
      workspaceRoot,
      projectRoot: computeProjectRoot,
    });
    const bambuStudioPort = services.connect('bambuStudio', {});
    // Connects only when called, so there is no port of it to close in the `catch` below.
    const connectNativeWorkers = (temporaryFolder: string) =>
      services.connect('nativeWorkers', { temporaryFolder });
    const project = {
      env,
      fileSystemPort,
      bundlerPort,
      bambuStudioPort,
      connectNativeWorkers,
    };
    if (computeMode !== 'durable') return { ...project, compute: { mode: computeMode } };
    // When the hold throws, the caller gets no resolution and so never sees the three open ports.
    // They are closed here, and the error goes on unchanged.
    try {
      const { connection, release } = computeStores.holdComputeConnection(computeProjectRoot);
      return { ...project, compute: { mode: computeMode, store: connection.store() }, release };
    } catch (error) {
      fileSystemPort.close();
      bundlerPort.close();
      bambuStudioPort.close();
      throw error;
    }
  };
}

interface KernelForkResolverOptions {
  readonly registry: Pick<ProjectRootRegistry, 'canonical'>;
  /** The project for whoever names none. */
  readonly defaultRoot: string;
}

/** Checks what a page asks for. Without a project root the host is one for models without files. */
function createKernelForkResolver({ registry, defaultRoot }: KernelForkResolverOptions) {
  return ({
    purpose,
    definition,
    projectRoot,
    root,
  }: ForkContext): Pick<ForkResolution, 'env'> & { readonly projectRoot?: string } => {
    if (purpose !== undefined && purpose !== 'ephemeral') {
      throw new Error(`Desktop shell refused unknown runtime purpose: ${purpose}`);
    }
    if (definition !== undefined && definition !== 'default' && definition !== 'debug') {
      throw new Error(`Desktop shell refused unknown runtime definition: ${definition}`);
    }
    const env = definition === 'debug' ? { QIV_RUNTIME_DEBUG: '1' } : {};
    // The debug variable is kept: an ephemeral request with definition 'debug' gets both
    // variables.
    if (purpose === 'ephemeral') {
      // Compared with `undefined`, so even an empty `root` counts as given and is refused.
      if (projectRoot !== undefined || root !== undefined) {
        throw new Error('Desktop shell refused a rooted ephemeral runtime.');
      }
      return { env: { QIV_RUNTIME_EPHEMERAL: '1', ...env } };
    }
    // Only made absolute here; `resolveFork` looks it up in the registry.
    if (projectRoot === undefined) return { env, projectRoot: resolve(defaultRoot) };
    const canonical = registry.canonical(projectRoot);
    if (canonical === undefined) {
      throw new Error(`Desktop shell refused an untrusted project root: ${projectRoot}`);
    }
    return { env, projectRoot: canonical };
  };
}

/**
 * The mode comes from a page and can be any text at run time, whatever its type says.
 */
function isComputeMode(mode: string): mode is ComputeMode {
  return mode === 'off' || mode === 'memory' || mode === 'durable';
}
