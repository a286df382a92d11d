import { signal } from '@preact/signals';
import { randomUuid } from '@zorlen/core';
import type {
  MachineDirectoryEntry,
  MachineHold,
  MachineOperations,
} from '@zorlen/runtime/machines';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';

type HoldRequest = Parameters<MachineOperations['beginHold']>[0];
type HeldControl = Omit<HoldRequest, 'operationId' | 'signal'>;

const COMES_TO_REST = 2000; // milliseconds after which a machine that was let go of stands still, and is seen to
const ASK_AGAIN = 50; // milliseconds

/** Controls that work for as long as the person keeps them pressed, one at a time. */
export class MachineHolds {
  /** What is pressed now, as its button names it. */
  readonly pressed = signal<string | undefined>(undefined);
  readonly #machines: Pick<MachineOperations, 'beginHold' | 'renewHold' | 'endHold'>;
  readonly #tell: (machineId: string, refusal: string | undefined) => void;
  #release: (() => void) | undefined;
  #last: Promise<void> = Promise.resolve();
  #releasedAt = -Infinity;

  constructor(
    machines: Pick<MachineOperations, 'beginHold' | 'renewHold' | 'endHold'>,
    scope: Scope,
    tell: (machineId: string, refusal: string | undefined) => void,
  ) {
    this.#machines = machines;
    this.#tell = tell;
    const { signal } = scope;
    // Nobody would see that the button isn't pressed any more.
    globalThis.addEventListener?.('blur', () => this.release(), { signal });
    globalThis.document?.addEventListener('visibilitychange', () => this.release(), { signal });
    scope.own(() => this.release());
  }

  press(
    name: string,
    { machineId }: MachineDirectoryEntry,
    { componentId, id, version }: MachineHold,
    parameters: HoldRequest['parameters'],
  ): void {
    this.release();
    const letGo = new AbortController();
    this.#release = () => letGo.abort();
    this.pressed.value = name;
    const hold = {
      machineId,
      componentId,
      hold: id,
      version,
      parameters,
      attended: true, // whoever presses it was asked before
    };
    this.#last = this.#holdUntil(letGo.signal, hold, this.#last);
  }

  /** Lets go of whatever is pressed, or only of the control that is named. */
  release(name = this.pressed.value): void {
    if (name !== this.pressed.value || !this.#release) return;
    this.#release();
    this.#release = undefined;
    this.pressed.value = undefined;
    this.#releasedAt = performance.now();
  }

  async #holdUntil(letGo: AbortSignal, hold: HeldControl, last: Promise<void>): Promise<void> {
    await last; // the machine takes one at a time
    this.#tell(hold.machineId, await this.#hold(hold, letGo));
    if (!letGo.aborted) this.release(); // it has ended by itself
  }

  /** Goes on until it is let go of, and gives why it ended earlier. */
  async #hold(hold: HeldControl, letGo: AbortSignal): Promise<string | undefined> {
    let holdId = randomUuid();
    try {
      let begun = await this.#machines.beginHold({ ...hold, operationId: holdId, signal: letGo });
      // Pressed right after another one, it waits for the machine to stand still.
      while (begun.status === 'ended' && this.#mayComeToRest()) {
        if (!(await isHeldFor(ASK_AGAIN, letGo))) return undefined;
        holdId = randomUuid();
        begun = await this.#machines.beginHold({ ...hold, operationId: holdId, signal: letGo });
      }
      if (begun.status === 'ended') {
        return begun.receipt.status === 'rejected' ? begun.receipt.message : undefined;
      }
      while (await isHeldFor(begun.lease / 3, letGo)) {
        const { status } = await this.#machines.renewHold({ holdId });
        if (status === 'ended') return letGo.aborted ? undefined : 'The machine has let go.';
      }
      return undefined;
    } catch (error) {
      return letGo.aborted ? undefined : reasonOf(error);
    } finally {
      // Also after a lost answer: the hold may have begun all the same.
      await this.#machines.endHold({ holdId }).catch(() => undefined);
    }
  }

  #mayComeToRest(): boolean {
    return performance.now() - this.#releasedAt < COMES_TO_REST;
  }
}

function isHeldFor(milliseconds: number, letGo: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    if (letGo.aborted) return resolve(false);
    const timer = setTimeout(() => resolve(true), milliseconds);
    letGo.addEventListener('abort', () => {
      clearTimeout(timer);
      resolve(false);
    });
  });
}
