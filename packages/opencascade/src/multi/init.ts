import { createInstanceOf, sharedMemory, wasmExceptions } from '../fixed-variant.ts';
import type { Bindings, InstanceOptions } from '../instance.ts';

const createBindings = createInstanceOf({
  variant: 'multi',
  capabilities: [wasmExceptions, sharedMemory],
  load: () => import('replicad-opencascadejs/multi'),
});

/** Without a thread count, the build works with as many threads as there are processors. */
export async function createInstance(options: InstanceOptions = {}): Promise<Bindings> {
  const bindings = await createBindings(options);
  const { threadCount } = options;
  if (threadCount !== undefined) {
    using pool = bindings.OSD_ThreadPool.DefaultPool(threadCount);
    if (pool.NbThreads() !== threadCount) pool.Init(threadCount);
  }
  return bindings;
}
