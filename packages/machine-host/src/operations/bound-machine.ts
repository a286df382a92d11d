import type { MachineDescriptor, MachineProvider, MachineSession } from '@zorlen/runtime/machines';
import type { MachineRecord } from '../store/machine-record.ts';
import type { MachineJournal } from './journal.ts';

export interface ConnectedSession {
  readonly session: MachineSession;
  readonly descriptor: MachineDescriptor;
}

/** A machine that a person bound, as the host has it in work. */
export interface BoundMachine {
  record: MachineRecord;
  /** Undefined when this version has no driver for the machine. */
  readonly provider: MachineProvider | undefined;
  readonly journal: MachineJournal;
  connected?: ConnectedSession | undefined;
  /** What its record tells of it, or will as soon as it is written. */
  remembered?: MachineDescriptor;
  /** When a picture was asked for last, in milliseconds since the epoch. */
  lastStillAt?: number;
}
