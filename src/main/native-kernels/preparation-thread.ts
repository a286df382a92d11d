// The thread that prepares one kernel. The main process starts it with an order, and it ends by itself.

import { parentPort, workerData } from 'node:worker_threads';
import { loadDeployments } from './declared-kernels.ts';
import type { PreparationOrder, PreparationReport } from './native-kernels.ts';
import { failed } from './prepare-kernel.ts';
import { prepareDeclaredKernel } from './prepare-declared-kernel.ts';
import { composeDesktopNativeKernels } from './start-native-store.ts';

const order = workerData as PreparationOrder;
const tell = (report: PreparationReport) => parentPort!.postMessage(report, []);
const { signal } = new AbortController(); // the main process ends the whole thread

try {
  const { desktopNativeDeployments: declared } = await loadDeployments(order.deployments);
  const places = { ...order, environment: process.env, log: () => undefined };
  const { outcome, ...opened } = await prepareDeclaredKernel(declared, places, {
    kernel: order.kernel,
    signal,
    onProgress: (progress) => tell({ progress }),
  });
  if (outcome.status === 'ready') {
    tell({ outcome, frame: await composeDesktopNativeKernels(opened) });
  } else tell({ outcome });
  opened.host.dispose();
} catch (error) {
  tell({ outcome: failed(order.kernel, error) });
}
