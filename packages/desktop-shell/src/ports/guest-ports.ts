import type { Channel, ShellPort } from '../contract.ts';
import { refuseOtherPrograms } from './refuse-other-programs.ts';
import { encodeFrame } from '../wire/frames.ts';
import { LateLink } from '../wire/links.ts';
import type { Invitation } from './invitation.ts';
import { LocalPorts } from './local-ports.ts';
import type { FromGuest, ToGuest } from './main-ports.ts';
import { listenForPages } from './page-listener.ts';
import {
  dialSocket,
  listenOnSocket,
  newSocketAddress,
  socketAddressStart,
} from './process-sockets.ts';

/** Makes this process or worker thread one that the main process invited. */
export function joinMainProcess({ mainAddress, folder, key, parentTicket }: Invitation): {
  parentPort: ShellPort;
  createChannel(): Channel;
  refuseOtherPrograms(): void;
} {
  const toMain = new LateLink();
  const tell = (message: FromGuest) => toMain.send(encodeFrame(message));
  const ports = new LocalPorts({
    report: tell,
    dial: (address, end, receiver) => dialSocket(address, { end }, receiver),
  });

  const address = newSocketAddress(folder);
  const server = listenOnSocket(address, (hello, linkTo) => {
    if ('end' in hello) ports.accept(hello.end, linkTo);
  });
  const receiver = {
    receive: ({ data }: { data: unknown }) => void obey(data as ToGuest),
    closed: () => {}, // the main process has ended, and its watch ends this one
  };
  void dialSocket(mainAddress, { key, address }, receiver).then((link) => toMain.connected(link));

  return {
    parentPort: ports.adopt(parentTicket),
    createChannel: () => ports.createChannel(),
    refuseOtherPrograms: () => refuseOtherPrograms(server, socketAddressStart(folder)),
  };

  async function obey(message: ToGuest): Promise<void> {
    if (message.type !== 'listen') {
      ports.obey(message);
      return;
    }
    tell({ type: 'listening', address: await listenForPages(message.origin, ports) });
  }
}
