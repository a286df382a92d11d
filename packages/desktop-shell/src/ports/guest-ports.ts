/*
 * Connects a process or worker thread to the main process and gives it its ports. Reports from
 * `LocalPorts` go out over one link, and the notices that come back are obeyed here. Other guests
 * dial the socket opened here, while pages get a listener that starts only when needed.
 */
import type { Channel, ShellPort } from '../contract.ts';
import { encodeFrame } from '../wire/frames.ts';
import { LateLink } from '../wire/links.ts';
import type { Invitation } from './invitation.ts';
import { isolate } from './isolate.ts';
import { LocalPorts } from './local-ports.ts';
import type { FromGuest, ToGuest } from './main-ports.ts';
import { listenForPages } from './page-listener.ts';
import type { PageListener } from './page-listener.ts';
import { dialSocket, listenOnSocket, newSocketAddress } from './process-sockets.ts';

/** Makes this process or worker thread one that the main process invited. */
export function joinMainProcess({ mainAddress, folder, key, parentTicket }: Invitation): {
  parentPort: ShellPort;
  createChannel(): Channel;
  isolate(): Promise<void>;
} {
  // `adopt` below reports its ticket at once, while the main process is still being dialled, so
  // the link must exist before its connection does.
  const toMain = new LateLink();
  const tell = (message: FromGuest) => toMain.send(encodeFrame(message));
  const ports = new LocalPorts({
    report: tell,
    dial: (address, end, receiver) => dialSocket(address, { end }, receiver),
  });

  // Shared by `isolate` and `obey`, so that whichever comes first starts the one listener and the
  // other awaits it.
  let pages: Promise<PageListener> | undefined;
  const address = newSocketAddress(folder);
  listenOnSocket(address, (hello, linkTo) => {
    if ('end' in hello) ports.accept(hello.end, linkTo);
  });
  const receiver = {
    receive: ({ data }: { data: unknown }) => void obey(data as ToGuest),
    closed: () => {}, // the main process has ended, and its watch ends this one
  };
  const joined = dialSocket(mainAddress, { key, address }, receiver).then((link) =>
    toMain.connected(link),
  );

  return {
    parentPort: ports.adopt(parentTicket),
    createChannel: () => ports.createChannel(),
    async isolate() {
      // Both must stand before the network is dropped: servers that listen already keep working,
      // but no new one could be opened.
      await Promise.all([joined, (pages ??= listenForPages(ports))]);
      isolate();
    },
  };

  async function obey(message: ToGuest): Promise<void> {
    if (message.type !== 'listen') {
      ports.obey(message);
      return;
    }
    const listener = await (pages ??= listenForPages(ports));
    const { origin } = message;
    // The origin is admitted before the address is told, so no page can arrive too early.
    listener.admit(origin);
    tell({ type: 'listening', origin, address: listener.address });
  }
}
