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

  /** Most notifications only spare the host some work, so it doesn't matter when one can't be sent. */
  tell<Name extends NotifyName<RuntimeDocumentProtocol>>(
    name: Name,
    args: z.input<Notifications[Name]>,
    onFailure: (error: unknown) => void = () => undefined,
  ): void {
    this.whenConnected((channel) => {
      try {
        // The host would drop a request of another form, and its caller would wait for ever.
        const validator = runtimeDocumentProtocolSchemas.notifies[name];
        channel.notify(
          name,
          validateWireFrame({ validator, site: 'server-notify-args', entry: name, payload: args }),
        );
      } catch (error) {
        onFailure(error);
      }
    });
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
