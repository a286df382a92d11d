/*
 * Stands in for separate processes with one `LocalPorts` each, found by address. What they report
 * goes to one shared registry, whose notices come back in a later turn. To connect two ports,
 * `dial` looks up the other process and joins both by a link in memory.
 */
import { LocalPorts } from '../ports/local-ports.ts';
import { PortRegistry } from '../ports/registry.ts';
import type { Holder } from '../ports/registry.ts';
import type { Link, LinkReceiver } from '../wire/links.ts';
import { linkInMemory } from './memory-link.ts';

export interface MemoryProcess {
  ports: LocalPorts;
  holder: Holder;
  /** Ends the process as if the system had killed it. */
  end(): void;
}

/** Plays several processes, each with ports of its own, inside this one. */
export class MemoryProcesses {
  readonly registry = new PortRegistry();
  readonly #ports = new Map<string, LocalPorts>(); // by address
  #started = 0;

  start(): MemoryProcess {
    const address = `process ${++this.#started}`;
    // Refers to `ports` before it is declared, which works because the callback runs in a later
    // turn.
    const holder: Holder = {
      tell: (notice) => setImmediate(() => ports.obey(notice)),
      address: () => address,
      pageAddress: async () => address,
    };
    const ports = new LocalPorts({
      report: (report) => this.registry.report(holder, report),
      dial: (target, end, receiver) => this.dial(target, end, receiver),
    });
    this.#ports.set(address, ports);
    return {
      ports,
      holder,
      // The address goes first, so nobody can dial the process while its ports close. The registry
      // hears of it last.
      end: () => {
        this.#ports.delete(address);
        ports.closeAll();
        this.registry.holderGone(holder);
      },
    };
  }

  async dial(address: string, end: string, receiver: LinkReceiver): Promise<Link> {
    const target = this.#ports.get(address);
    if (!target) throw new Error('Nobody listens there.');
    // Settled once the target supplies its receiver: the caller gets the near end of the link and
    // the target the far one.
    const { promise, resolve } = Promise.withResolvers<Link>();
    target.accept(end, (farReceiver) => {
      const [link, farLink] = linkInMemory(receiver, farReceiver);
      resolve(link);
      return farLink;
    });
    return promise;
  }
}
