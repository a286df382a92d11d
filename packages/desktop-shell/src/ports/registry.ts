import { endsOf, farEndOf, readTicket, ticketFor } from './end-names.ts';
import type { Notice, Report } from './notices.ts';

/** A process, worker thread or page, as the registry sees it. */
export interface Holder {
  tell(notice: Notice): void;
  /** Where other processes and threads dial it; pages can only dial. */
  address?(): string;
  /** Where pages of this origin dial it. */
  pageAddress?(origin: string): Promise<string>;
  /** The origin of a page. */
  readonly origin?: string;
  /** Whether it has no network to dial others. */
  readonly onlyListens?: boolean;
}

/** Connects two ends by their names and addresses, and tells whether both were reached. */
export type Relay = (...ends: readonly [RelayedEnd, RelayedEnd]) => Promise<boolean>;

export interface RelayedEnd {
  readonly end: string;
  readonly address: string;
}

/**
 * The main process's knowledge of every port end. It connects two holders once both use their ends,
 * and closes what a dead holder leaves behind. Messages never pass through it.
 *
 * Holders report on connections of their own, so a receiver may speak before the sender does. The
 * number of an end's moves tells which of them knows better.
 */
export class PortRegistry {
  readonly #ends = new Map<string, End>();
  readonly #relay: Relay;

  /** The relay is for holders of which neither can dial the other. */
  constructor(relay: Relay = async () => false) {
    this.#relay = relay;
  }

  report(holder: Holder, report: Report): void {
    switch (report.type) {
      case 'create':
        for (const end of endsOf(report.channel)) this.give(ticketFor(end, 0), holder);
        break;
      case 'attach':
        this.#attach(report.end);
        break;
      case 'linked': {
        const end = this.#ends.get(report.end);
        if (end) end.linked = end.far.linked = true;
        break;
      }
      case 'ship':
        this.#ship(report.ticket, this.#ends.get(farEndOf(report.via)));
        break;
      case 'hold':
        this.give(report.ticket, holder);
        break;
      case 'drop':
        this.discard(report.end);
    }
  }

  /** An end has come to a holder. */
  give(ticket: string, holder: Holder): void {
    const { end: name, moves } = readTicket(ticket);
    const end = this.#endOf(name);
    if (moves < end.moves) return;
    end.receiver?.arriving.delete(end);
    Object.assign(end, { moves, holder, receiver: undefined });
    if (end.far.closed && !end.linked) holder.tell({ type: 'gone', end: name });
  }

  discard(name: string): void {
    const end = this.#ends.get(name);
    if (end) this.#drop(end);
  }

  isHeldBy(holder: Holder, name: string): boolean {
    return this.#ends.get(name)?.holder === holder;
  }

  /** Closes what a process, thread or page held when it ended. */
  holderGone(holder: Holder): void {
    for (const end of this.#ends.values()) if (end.holder === holder) this.#drop(end);
  }

  #attach(name: string): void {
    const end = this.#ends.get(name);
    if (!end) return;
    end.attached = true;
    if (end.far.attached && !end.far.closed) void connect(end, this.#relay);
  }

  #ship(ticket: string, receiver: End | undefined): void {
    const { end: name, moves } = readTicket(ticket);
    const end = this.#ends.get(name);
    if (!end || moves <= end.moves) return;
    Object.assign(end, { moves, holder: undefined });
    if (!receiver || receiver.closed) {
      this.#drop(end);
      return;
    }
    end.receiver = receiver;
    receiver.arriving.add(end);
  }

  #endOf(name: string): End {
    const known = this.#ends.get(name);
    if (known) return known;
    const end = new End(name);
    end.far = new End(farEndOf(name));
    end.far.far = end;
    this.#ends.set(end.name, end).set(end.far.name, end.far);
    return end;
  }

  #drop(end: End): void {
    if (end.closed) return;
    end.closed = true;
    end.receiver?.arriving.delete(end);
    for (const lost of end.arriving) this.#drop(lost); // nobody will read their messages
    if (end.far.closed) {
      this.#ends.delete(end.name);
      this.#ends.delete(end.far.name);
    } else if (!end.linked) {
      end.far.holder?.tell({ type: 'gone', end: end.far.name });
    }
  }
}

class End {
  readonly name: string;
  far!: End;
  moves = 0;
  holder: Holder | undefined; // none while it travels
  receiver: End | undefined; // while it travels: the end that gets its message
  readonly arriving = new Set<End>(); // what travels to this end
  attached = false;
  linked = false;
  closed = false;

  constructor(name: string) {
    this.name = name;
  }
}

/** The end that was used later dials the other one, but a page always dials, and whoever only listens never does. */
async function connect(end: End, relay: Relay): Promise<void> {
  const [holder, farHolder] = [end.holder, end.far.holder];
  if (holder?.onlyListens && farHolder?.onlyListens) return connectByRelay(end, relay);
  const dialler = !farHolder?.address || holder?.onlyListens ? end.far : end;
  const target = dialler.far;
  const address = dialler.holder?.address
    ? target.holder?.address?.()
    : await target.holder?.pageAddress?.(dialler.holder?.origin ?? '');
  if (end.closed || end.far.closed) return undefined;
  if (address) dialler.holder?.tell({ type: 'dial', end: dialler.name, address });
  else tellGone(end);
  return undefined;
}

async function connectByRelay(end: End, relay: Relay): Promise<void> {
  const ends = [end, end.far].map(({ name, holder }) => ({
    end: name,
    address: holder?.address?.() ?? '',
  }));
  // From the first message on the connection tells each end of the other one's death.
  end.linked = end.far.linked = true;
  if (!(await relay(ends[0]!, ends[1]!))) tellGone(end);
}

function tellGone(end: End): void {
  for (const { name, holder } of [end, end.far]) holder?.tell({ type: 'gone', end: name });
}
