// Runs a module in a thread as if the kernel host had started it, whose connection takes the place of that to the thread
// that really did.
import { syncBuiltinESMExports } from 'node:module';
import threads, { receiveMessageOnPort, type MessagePort } from 'node:worker_threads';

export interface StartedThreadData {
  readonly entry: string;
  readonly port: MessagePort;
}

process.permission?.drop('net'); // a model that has this thread started chooses what it is sent

const { entry, port } = threads.workerData as StartedThreadData;
const first = receiveMessageOnPort(port) as { readonly message: unknown };
Object.assign(threads, { parentPort: port, workerData: first.message });
syncBuiltinESMExports();
await import(entry);
