import { createKeyedQueue } from '@zorlen/core';

/** Exact moves, which people ask for faster than a machine takes them: one after the other. */
export class MachineSteps {
  readonly #queue = createKeyedQueue();
  #callings = 0;

  /** `take` returns the reason why the machine didn't move. Those that wait behind it are dropped then. */
  async add(machineId: string, take: () => Promise<string | undefined>): Promise<void> {
    const before = this.#callings;
    await this.#queue(machineId, async () => {
      if (this.#callings !== before) return;
      if ((await take()) !== undefined) this.callOff();
    });
  }

  /** Nothing that was asked for before moves a machine any more, such as after a stop. */
  callOff(): void {
    this.#callings += 1;
  }
}
