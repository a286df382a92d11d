import { endsOf } from './end-names.ts';
import type { Notice, Report } from './notices.ts';

/** A process, worker thread or page, as the registry sees it. */
export interface Holder {
  tell(notice: Notice): void;
  /** Where other processes and threads dial it; pages can only dial. */
  address?(): string;
  /** Where pages dial it. */
  pageAddress?(): Promise<string>;
}

/**
 * The main process's knowledge of every port end. It connects two holders once both use their ends,
 * and closes what a dead holder leaves behind. Messages never pass through it.
 */
export class PortRegistry {
  readonly #ends = new Map<string, End>();

  report(holder: Holder, report: Report): void {
    if (report.type === 'create') {
      this.#create(report.channel, holder);
      return;
    }
    const end = this.#ends.get(report.end);
    if (!end) {
      // Both ends were closed while this one travelled.
      if (report.type === 'hold') holder.tell({ type: 'gone', end: report.end });
      return;
    }
    switch (report.type) {
      case 'attach':
        end.attached = true;
        if (end.far.attached && !end.far.closed) void connect(end);
        break;
      case 'linked':
        end.linked = end.far.linked = true;
        break;
      case 'ship':
        this.#ship(end, this.#ends.get(report.via)?.far);
        break;
      case 'hold':
        this.give(end.name, holder);
        break;
      case 'drop':
        this.#drop(end);
    }
  }

  /** Hands an end to a holder that gets it without a message, or has received it. */
  give(name: string, holder: Holder): void {
    const end = this.#ends.get(name);
    end?.receiver?.arriving.delete(end);
    if (!end || end.closed || (end.far.closed && !end.linked)) {
      holder.tell({ type: 'gone', end: name });
    }
    if (end) Object.assign(end, { holder, receiver: undefined });
  }

  /** Closes an end that was handed over to nobody. */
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

  #create(channel: string, holder: Holder): void {
    const [name, farName] = endsOf(channel);
    const end = new End(name, holder);
    end.far = new End(farName, holder);
    end.far.far = end;
    this.#ends.set(name, end).set(farName, end.far);
  }

  #ship(end: End, receiver: End | undefined): void {
    end.holder = undefined;
    if (!receiver || receiver.closed) {
      this.#drop(end);
      return;
    }
    end.receiver = receiver;
    receiver.arriving.add(end);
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
  holder: Holder | undefined; // none while it travels
  receiver: End | undefined; // while it travels: the end that gets its message
  readonly arriving = new Set<End>(); // what travels to this end
  attached = false;
  linked = false;
  closed = false;

  constructor(name: string, holder: Holder) {
    this.name = name;
    this.holder = holder;
  }
}

/** The end that was used later dials the other one, but a page always dials. */
async function connect(end: End): Promise<void> {
  const dialler = end.far.holder?.address ? end : end.far;
  const target = dialler.far;
  const address = dialler.holder?.address
    ? target.holder?.address?.()
    : await target.holder?.pageAddress?.();
  if (end.closed || end.far.closed) return;
  if (address) dialler.holder?.tell({ type: 'dial', end: dialler.name, address });
  else for (const { name, holder } of [end, end.far]) holder?.tell({ type: 'gone', end: name });
}
