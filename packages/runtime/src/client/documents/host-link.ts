import { validateWireFrame, type ArgumentsOf, type CallName, type NotifyName } from '@zorlen/rpc';
import type { z } from 'zod';
import {
  runtimeDocumentProtocolSchemas,
  type RuntimeDocumentProtocol,
} from '../../contracts/document-protocol/protocol.ts';
import { leaveToTermination } from '../transports/leave-to-termination.ts';
import type { RuntimeChannel } from '../transports/runtime-transport.ts';

type Calls = RuntimeDocumentProtocol['calls'];
type Notifications = RuntimeDocumentProtocol['notifies'];

/** The way from the documents to their host. What is sent before the host is initialised waits for that. */
export class HostLink {
  #channel: RuntimeChannel | undefined;
  #held: ((channel: RuntimeChannel) => void)[] = [];

  connect(channel: RuntimeChannel): void {
    this.#channel = channel;
    for (const action of this.#held.splice(0)) action(channel);
  }

  /** Forgets what waits for a host that isn't coming. */
  clear(): void {
    this.#held = [];
  }

  whenConnected(action: (channel: RuntimeChannel) => void): void {
    if (this.#channel) action(this.#channel);
    else this.#held.push(action);
  }

  /**
   * Throws for what can't be sent, and for what the host would drop: nobody answers a notification, so its
   * caller would wait for ever.
   */
  tell<Name extends NotifyName<RuntimeDocumentProtocol>>(
    name: Name,
    args: z.input<Notifications[Name]>,
  ): void {
    const validator = runtimeDocumentProtocolSchemas.notifies[name];
    const site = 'server-notify-args';
    const notice = validateWireFrame({ validator, site, entry: name, payload: args });
    if (this.#channel) {
      this.#channel.notify(name, notice);
    } else {
      const copy = structuredClone(notice); // its caller may go on to change it
      this.#held.push((channel) => channel.notify(name, copy));
    }
  }

  call<Name extends CallName<RuntimeDocumentProtocol>>(
    name: Name,
    args: ArgumentsOf<Calls[Name]>,
  ): Promise<z.output<Calls[Name]['result']>> {
    return new Promise((resolve, reject) => {
      this.whenConnected((channel) => {
        channel.call(name, args).catch(leaveToTermination).then(resolve, reject);
      });
    });
  }
}
