// The thread that prepares one kernel. The main process starts it with an order, and it ends by itself.

import { parentPort, workerData } from 'node:worker_threads';
import { loadDeployments, readPlugins } from './native-kernels.ts';
import type { PreparationOrder, PreparationReport } from './native-kernels.ts';
import { failed, prepareKernel } from './prepare-kernel.ts';
import { composeDesktopNativeKernels, openNativeStore } from './start-native-store.ts';

const order = workerData as PreparationOrder;
const tell = (report: PreparationReport) => parentPort!.postMessage(report, []);
const { signal } = new AbortController(); // the main process ends the whole thread

try {
  const { desktopNativeDeployments } = await loadDeployments(order.deployments);
  const plugins = await readPlugins(desktopNativeDeployments, { log: () => undefined });
  const { host, store } = await openNativeStore({ ...order, plugins, environment: process.env });
  const { kernel } = order;
  const onProgress = (progress: Extract<PreparationReport, { progress: unknown }>['progress']) =>
    tell({ progress });
  const outcome = await prepareKernel(host, plugins, { kernel, signal, onProgress });
  if (outcome.status === 'ready') {
    tell({ outcome, frame: await composeDesktopNativeKernels({ host, store, plugins }) });
  } else tell({ outcome });
  host.dispose();
} catch (error) {
  tell({ outcome: failed(order.kernel, error) });
}
