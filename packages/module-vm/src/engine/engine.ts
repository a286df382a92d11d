export type BundlerEngine = typeof import('esbuild');

let initialization: Promise<BundlerEngine> | undefined;

/** The process's one engine. It starts at the first use; after a failed start the next use tries again. */
export function initializeBundlerEngine(): Promise<BundlerEngine> {
  initialization ??= startEngine().catch((error: unknown) => {
    initialization = undefined;
    throw error;
  });
  return initialization;
}

/** Drops an engine that failed by itself, for example because its process was killed: the next use starts a new one. */
export async function discardBundlerEngine(): Promise<void> {
  const engine = await initialization?.catch(() => undefined);
  initialization = undefined;
  await engine?.stop();
}

async function startEngine(): Promise<BundlerEngine> {
  if (refusesChildProcesses()) {
    const { initializeInThreadBundlerEngine } = await import('./in-thread-engine.ts');
    return initializeInThreadBundlerEngine();
  }
  // The native build, a process of its own. A page serves a build for pages under the same name.
  const engine = await import('esbuild');
  await engine.initialize({});
  return engine;
}

function refusesChildProcesses(): boolean {
  return globalThis.process?.permission?.has('child') === false;
}
