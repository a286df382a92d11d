import { createNativeMetrovaRunner, type MetrovaRunner } from '@zorlen/metrova';
import { createBundlerModuleVm, type VmFileSystem } from '@zorlen/module-vm';
import type { RuntimeClient } from '@zorlen/runtime/client';
import { qivClientExporter } from '../exporter/qiv-client-exporter.ts';
import { openMetrovaSession } from './metrova-session.ts';

export interface HostRunnerOptions {
  readonly root: string;
  /** The project's files, as its tests may use them. */
  readonly files: VmFileSystem;
  /** Builds the models that the tests load. */
  readonly client: RuntimeClient;
}

let lastRunner: Promise<void> = Promise.resolve();

/** A process runs the tests of one runner at a time: the next one starts once the last one is closed. */
export async function createHostMetrovaRunner({
  root,
  files,
  client,
}: HostRunnerOptions): Promise<MetrovaRunner> {
  const { promise: closed, resolve: letNextStart } = Promise.withResolvers<void>();
  const earlier = lastRunner;
  lastRunner = closed;
  await earlier;
  try {
    const [{ carried }, exporter] = await Promise.all([
      openMetrovaSession(root),
      qivClientExporter({ client }),
    ]);
    const vm = createBundlerModuleVm({ filesystem: files });
    const runner = createNativeMetrovaRunner({ vm, exporter, carried });
    let closing: Promise<void> | undefined;
    return { ...runner, close: () => (closing ??= runner.close().finally(letNextStart)) };
  } catch (error) {
    letNextStart();
    throw error;
  }
}
