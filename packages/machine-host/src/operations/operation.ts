import type { MachineOperationReceipt, MachineOperationState } from '@zorlen/runtime/machines';
import type { PlannedEvent } from './journal-events.ts';

/** Something that was sent to a machine, or is about to be. */
export interface MachineOperation {
  readonly planned: PlannedEvent;
  state: MachineOperationState;
  updatedAt: string;
  receipt?: MachineOperationReceipt;
  /** When its effect began to be waited for. */
  confirmingSince?: string;
}
