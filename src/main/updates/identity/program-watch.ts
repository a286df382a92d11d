import { MessageChannel, type MessagePort } from 'node:worker_threads';
import { recordDigestOf, type ContentDigest } from '@zorlen/core';
import { startThread } from '@zorlen/filesystem/start-thread';
import { readDesktopHostBuild } from './host-build.ts';

/** The files that this copy of Qiv runs. Much is loaded only when it is needed, and may be another version's by then. */
export interface ProgramWatch {
  /** Names what the kernels run. A copy that was built has a name for it, any other one is read. */
  readonly digest: Promise<ContentDigest>;
  /** Settles once the files aren't those of the start any more, even if they come back. */
  readonly changed: Promise<void>;
  isUnchanged(): Promise<boolean>;
  /** A port that answers each message with whether the files are still those of the start. */
  connect(): MessagePort;
  close(): Promise<unknown>;
}

type Told =
  | { readonly digest: ContentDigest }
  | { readonly unread: unknown }
  | { readonly hasChanged: true };

const entry = new URL('program-watch-thread.ts', import.meta.url);

export function watchProgram(folder: string): ProgramWatch {
  const build = readDesktopHostBuild(folder);
  const digest = Promise.withResolvers<ContentDigest>();
  const changed = Promise.withResolvers<void>();
  const thread = startThread(entry, {
    workerData: { folder, isNamed: build !== '' },
    execArgv: [],
  });
  thread.on('message', (told: Told) => {
    if ('digest' in told) digest.resolve(told.digest);
    else if ('unread' in told) digest.reject(told.unread);
    else changed.resolve();
  });
  thread.on('error', digest.reject);
  let hasEnded = false;
  const lost = new Promise<false>((resolve) => thread.once('exit', () => resolve(false)));
  void lost.then(() => (hasEnded = true));
  thread.unref();
  const connect = () => {
    const { port1, port2 } = new MessageChannel();
    // A thread that has ended takes no port, and whoever asks at the other end would wait for ever.
    if (hasEnded) port1.close();
    else thread.postMessage(port1, [port1]);
    return port2;
  };
  return {
    digest: build ? Promise.resolve(recordDigestOf({ build })) : digest.promise,
    changed: changed.promise,
    async isUnchanged() {
      const port = connect();
      const answered = new Promise<boolean>((resolve) => port.once('message', resolve));
      port.postMessage('unchanged?');
      return Promise.race([answered, lost]).finally(() => port.close());
    },
    connect,
    close: () => thread.terminate(),
  };
}
