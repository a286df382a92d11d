import type { ActionConfirmation, MachineReceipt } from './session.ts';

const retainedOperations = 256; // an answer that was lost is asked for again within minutes

/** What became of the latest operations, for those that ask again. */
export class OperationReceipts {
  readonly #pending = new Map<string, Promise<MachineReceipt>>();
  readonly #receipts = new Map<string, MachineReceipt>();
  readonly #confirmations = new Map<string, () => ActionConfirmation>();

  /** Does the work once: a repeated operation gets the first receipt. */
  async once(
    operationId: string,
    operation: () => Promise<MachineReceipt>,
  ): Promise<MachineReceipt> {
    const known = this.#receipts.get(operationId) ?? this.#pending.get(operationId);
    if (known) return known;
    const pending = operation();
    this.#pending.set(operationId, pending);
    try {
      return this.remember(operationId, await pending);
    } finally {
      this.#pending.delete(operationId);
    }
  }

  remember(
    operationId: string,
    receipt: MachineReceipt,
    confirm?: () => ActionConfirmation,
  ): MachineReceipt {
    this.#receipts.set(operationId, receipt);
    if (confirm) this.#confirmations.set(operationId, confirm);
    if (this.#receipts.size > retainedOperations) {
      const [oldest] = this.#receipts.keys();
      this.#receipts.delete(oldest!);
      this.#confirmations.delete(oldest!);
    }
    return receipt;
  }

  get(operationId: string): MachineReceipt | undefined {
    return this.#receipts.get(operationId);
  }

  confirm(operationId: string): ActionConfirmation | undefined {
    const confirm = this.#confirmations.get(operationId);
    if (confirm) return confirm();
    return this.#receipts.get(operationId)?.status === 'accepted'
      ? { status: 'confirmed' }
      : undefined;
  }
}
