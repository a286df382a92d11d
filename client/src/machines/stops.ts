import { effect, signal, untracked, type ReadonlySignal, type Signal } from '@preact/signals';
import {
  isLiveRun,
  type MachineDirectoryEntries,
  type MachineDirectoryEntry,
  type MachineOperations,
} from '@zorlen/runtime/machines';
import type { Scope } from '../scope.ts';
import { isOutOfSight } from './words.ts';

const ANSWERS_WITHIN = 1000; // milliseconds, as all times here; longer, people believe that the machine stops
const REPEATED_WITHIN = 5 * 60_000; // by then somebody has settled it at the machine
const REPEATED_EVERY = 5000; // a machine that refuses to stop needn't be asked at each report
const ENDS_WITHIN = 20_000; // a printer that was told to stop still cleans up

/** A stop that isn't over yet: the machine still works, or nobody knows. */
export interface MachineStop {
  /** The name of the machine. */
  readonly name: string;
  /** The program that ran when the person asked, if it was known. */
  readonly program: string | undefined;
  readonly askedAt: number;
  readonly sentAt: number;
  /**
   * "sent" waits for the answer, "heard" for the machine's end. When a stop is "missed" the machine wasn't there, or didn't do
   * it, and has to be told again.
   */
  readonly state: 'sent' | 'heard' | 'missed';
  /** No answer came in time, so that people have to know. */
  readonly isLate: boolean;
  readonly isRepeated: boolean;
  /** Why the machine refuses to stop, if it says so. */
  readonly refusal: string | undefined;
}

const KEPT_AS = 'machine-stops';

/** What a window that was loaded anew still has to see to: it doesn't get the answers any more. */
function keptStops(storage: StopStorage): ReadonlyMap<string, MachineStop> {
  const kept = JSON.parse(storage.getItem(KEPT_AS) ?? '[]') as [string, MachineStop][];
  const unheard = kept.filter(([, { state }]) => state !== 'heard');
  return new Map(unheard.map(([id, stop]) => [id, { ...stop, state: 'missed', isLate: true }]));
}

type StopStorage = Pick<Storage, 'getItem' | 'setItem'>;

/** What follows from what a machine shows now. */
export function judgeStop(
  stop: MachineStop,
  entry: MachineDirectoryEntry | undefined,
  now: number,
): 'over' | 'missed' | 'again' | 'wait' {
  if (!entry) return 'over'; // it was removed
  const isHeard = stop.state === 'heard';
  if (isOutOfSight(entry)) return isHeard ? 'over' : 'missed';
  const { run, state, observedAt } = entry.snapshot;
  const isAtWork = isLiveRun(run) || state.status === 'active';
  const seenAfter = Date.parse(observedAt) - stop.sentAt;
  if (isHeard) return isAtWork && seenAfter < ENDS_WITHIN ? 'wait' : 'over';
  if (seenAfter <= 0 || state.status === 'unknown') return 'wait';
  const isMissed = stop.state === 'missed';
  // While an answer may come, what was on its way to the machine may still begin.
  if (!isAtWork) return isMissed || seenAfter > ANSWERS_WITHIN ? 'over' : 'wait';
  const program = run?.program?.name;
  const isOther = ![program, stop.program].includes(undefined) && program !== stop.program;
  if (isOther) return 'over'; // somebody has started it at the machine meanwhile
  const isTime = !stop.isRepeated || now - stop.sentAt > REPEATED_EVERY;
  return isMissed && isTime && now - stop.askedAt < REPEATED_WITHIN ? 'again' : 'wait';
}

/** Has machines stopped, and goes on trying until they have heard it. */
export class MachineStops {
  readonly open: Signal<ReadonlyMap<string, MachineStop>>;
  readonly #machines: Pick<MachineOperations, 'stop'>;
  readonly #entries: ReadonlySignal<MachineDirectoryEntries | undefined>;
  readonly #tellStopped: (name: string) => void;
  readonly #storage: StopStorage;

  /**
   * `tellStopped` hears of machines that were stopped only once they were heard again. `storage` outlasts the page when the
   * window is loaded anew.
   */
  constructor(
    machines: Pick<MachineOperations, 'stop'>,
    entries: ReadonlySignal<MachineDirectoryEntries | undefined>,
    {
      scope,
      storage,
      tellStopped,
    }: {
      readonly scope: Scope;
      readonly storage: StopStorage;
      readonly tellStopped: (name: string) => void;
    },
  ) {
    this.#machines = machines;
    this.#entries = entries;
    this.#tellStopped = tellStopped;
    this.#storage = storage;
    this.open = signal(keptStops(storage));
    const look = () => entries.value && untracked(() => this.#lookAtAll());
    scope.own(effect(() => void look()));
  }

  /** Settles with the answer, which may take long. */
  async stop({ machineId, name, snapshot }: MachineDirectoryEntry): Promise<void> {
    const program = snapshot.run?.program?.name;
    await this.#send(machineId, {
      name,
      program,
      askedAt: Date.now(),
      isLate: false,
      isRepeated: false,
    });
  }

  /** Forgets the stop: whoever says so has looked at the machine. */
  letRun(machineId: string): void {
    this.#change(machineId, undefined);
  }

  async #send(
    machineId: string,
    asked: Omit<MachineStop, 'sentAt' | 'state' | 'refusal'>,
  ): Promise<void> {
    const sent: MachineStop = { ...asked, sentAt: Date.now(), state: 'sent', refusal: undefined };
    this.#change(machineId, sent);
    const timer = setTimeout(() => this.#add(machineId, sent, { isLate: true }), ANSWERS_WITHIN);
    const receipt = await this.#machines.stop({ machineId }).catch(() => undefined);
    clearTimeout(timer);
    if (receipt?.status === 'accepted') {
      const stop = this.open.value.get(machineId);
      if (stop?.askedAt !== sent.askedAt) return;
      if (stop.isRepeated) this.#tellStopped(stop.name);
      this.#change(machineId, { ...stop, state: 'heard', isLate: false });
    } else {
      const entry = this.#entries.value?.get(machineId);
      const isRefused = receipt?.status === 'rejected' && entry && !isOutOfSight(entry);
      const refusal = isRefused ? receipt.message : undefined;
      this.#add(machineId, sent, { isLate: true, state: 'missed', refusal });
    }
    this.#look(machineId);
  }

  /** Adds what became of a stop that was sent, unless it was sent again meanwhile. */
  #add(machineId: string, { sentAt }: MachineStop, news: Partial<MachineStop>): void {
    const stop = this.open.value.get(machineId);
    if (stop?.sentAt === sentAt) this.#change(machineId, { ...stop, ...news });
  }

  #lookAtAll(): void {
    for (const machineId of this.open.value.keys()) this.#look(machineId);
  }

  #look(machineId: string): void {
    const stop = this.open.value.get(machineId);
    if (!stop) return;
    const outcome = judgeStop(stop, this.#entries.value?.get(machineId), Date.now());
    if (outcome === 'over') this.#change(machineId, undefined);
    else if (outcome === 'again') void this.#send(machineId, { ...stop, isRepeated: true });
    else if (outcome === 'missed' && stop.state !== 'missed') {
      this.#change(machineId, { ...stop, state: 'missed' });
    }
  }

  #change(machineId: string, stop: MachineStop | undefined): void {
    const open = new Map(this.open.value);
    if (stop) open.set(machineId, stop);
    else open.delete(machineId);
    this.open.value = open;
    this.#storage.setItem(KEPT_AS, JSON.stringify([...open]));
  }
}
