/*
 * Sets up what the kernel keeps from one model to the next. Each time the language utilities ask
 * for an engine, the current access decides: with it they get a remote connection, without it an
 * offline engine on OpenCascade. The sign-in and the hold on OpenCascade live in variables that
 * the callbacks share, so they outlast a single connection.
 */
import { chooseOcctBuild, guardNativeCalls, startOcctForKernel } from '@zorlen/opencascade';
import type { KernelRuntime, RealmHold } from '@zorlen/runtime';
import { FileSystemManager } from './language/project-files.ts';
import { KclUtilities } from './language/utilities.ts';
import type { ZooOptions } from './options.ts';
import { currentEngineAccess } from './remote/access.ts';
import { NativeHeap, type OfflineOcct } from './offline/native-heap.ts';

export interface ZooContext {
  readonly kclUtils: KclUtilities;
  /** How many evaluations have begun. The engine has the scene of the last one. */
  generation: number;
  /** Whether the last program that was evaluated exports anything to other models. */
  hasExports: boolean;
  releaseEngine(): void;
}

export function initialize({ closeErrors }: ZooOptions = {}, runtime: KernelRuntime): ZooContext {
  const fileSystemManager = new FileSystemManager(runtime.filesystem);
  let hold: RealmHold<OfflineOcct> | undefined;
  let signIn: object | undefined;
  const kclUtils = new KclUtilities({
    fileSystemManager,
    runtime,
    async createEngineManager(library) {
      const access = currentEngineAccess();
      // Noted before anything is awaited, and also when there is no access, so that
      // isEngineCurrent compares with what this choice was based on.
      signIn = access?.signIn;
      if (access) {
        const { RemoteEngineConnection } = await import('./remote/connection.ts');
        const { url: baseUrl, token } = access;
        const { logger } = runtime;
        return new RemoteEngineConnection({
          baseUrl,
          token,
          closeErrors,
          logger,
          library,
          fileSystemManager,
        });
      }
      const { CommandEngine, OfflineEngineConnection } = await import('./offline/index.ts');
      // Handed over as a function, so that choosing the offline engine doesn't yet start
      // OpenCascade. Later engines reuse the hold.
      const createEngine = async () => {
        hold ??= await holdOcct(runtime); // when that fails, the next model tries again
        return new CommandEngine(hold.value);
      };
      return new OfflineEngineConnection({ library, fileSystemManager, createEngine });
    },
    // Compares identities: a new sign-in, or its end, makes the engine outdated. Offline before
    // and after is undefined on both sides and counts as current.
    isEngineCurrent: () => currentEngineAccess()?.signIn === signIn,
  });
  return {
    kclUtils,
    generation: 0,
    hasExports: false,
    // Does nothing where no offline engine has taken a hold.
    releaseEngine: () => hold?.release(),
  };
}

const kclOcct = { name: 'kclOcct' };

/** An instance of its own: other kernels hand theirs to model code. */
async function holdOcct(runtime: KernelRuntime): Promise<RealmHold<OfflineOcct>> {
  const { logger } = runtime;
  const build = await chooseOcctBuild('auto', {
    kernelTitle: 'KCL',
    singleVariant: 'single',
    logger,
  });
  return runtime.realm.hold({
    group: kclOcct,
    key: build.variant,
    async create() {
      const oc = await startOcctForKernel(build, runtime);
      const heap = new NativeHeap();
      guardNativeCalls(oc, heap.note);
      return { oc, heap };
    },
  });
}
