import { after, messageOf } from '@zorlen/core';
import { createChannelServer, type ChannelPort } from '@zorlen/rpc';
import { machinesHello } from '@zorlen/runtime/machines';

const LAST_ANSWERS = 1000; // milliseconds that others of the same page have to ask as well

/** Tells whoever asks why there are no machines. */
export function serveRefusal(port: ChannelPort, reason: unknown): void {
  let isRefused = false;
  const refuse = (): never => {
    if (!isRefused) {
      isRefused = true;
      after(LAST_ANSWERS, () => {
        channel.dispose(messageOf(reason));
        port.close();
      });
    }
    throw reason;
  };
  const channel = createChannelServer({
    port,
    sessionKey: 'machines-refused',
    hello: machinesHello,
    impl: { call: refuse, listen: refuse },
  });
}
