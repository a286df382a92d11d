// What a kernel host is told as it starts. The rest is loaded when a model needs a native kernel.

import type { ChannelPort } from '@zorlen/rpc';
import { setNativeWorkerHosting, type NativeWorkerHosting } from './session/hosting.ts';

export { installNativeKernels } from './binding/closure-resolver.ts';

/** Has the process at the port's other end start the workers of this one, which may start none. */
export function connectNativeWorkers(port: ChannelPort): void {
  let connected: Promise<Required<NativeWorkerHosting>> | undefined;
  const connect = () =>
    (connected ??= import('./hosting/remote-workers.ts').then(({ createRemoteWorkers }) =>
      createRemoteWorkers(port),
    ));
  setNativeWorkerHosting({
    launch: async (...launch) => (await connect()).launch(...launch),
    verify: async (...runtime) => (await connect()).verify(...runtime),
  });
}
