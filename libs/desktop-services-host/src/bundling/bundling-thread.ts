// Bundles the models of one project for one kernel host. Whatever a model makes of that, it holds up nobody else.
import { workerData } from 'node:worker_threads';
import { createFileSystemBridgeProxy, qivPathPolicy, readAtOnce } from '@zorlen/filesystem';
import { serveBundler } from '@zorlen/module-vm/remote';
import { wrapMessagePort } from '@zorlen/rpc';

export interface BundlingThreadData {
  readonly workspaceRoot: string;
  readonly kernelHost: MessagePort;
  /** The way to write: only one thread of this process does so. */
  readonly files: MessagePort;
}

const { workspaceRoot, kernelHost, files } = workerData as BundlingThreadData;
const reads = readAtOnce(workspaceRoot, { consumer: 'executor', policy: qivPathPolicy });
const { writeFile } = createFileSystemBridgeProxy({ port: wrapMessagePort(files) });
serveBundler(wrapMessagePort(kernelHost), { ...reads, writeFile });
