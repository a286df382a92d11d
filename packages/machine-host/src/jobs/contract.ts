// The seam between the machines' host and its jobs: what the host calls, and what it lends.

import type {
  MachineArtifactReference,
  MachineCalls,
  MachineDefinition,
  MachineDirectoryEntry,
  MachineJob,
  MachineOperationReceipt,
  MachineProvider,
  MachineRequester,
  MachineSession,
  MachineStreams,
  PreparedJobRecord,
} from '@zorlen/runtime/machines';
import type { Admitted } from '../admission/authority.ts';
import type { MachineOperation } from '../operations/operation.ts';
import type { RunOperation } from '../operations/run.ts';

type Ask<Name extends keyof MachineCalls> = (
  input: MachineCalls[Name]['input'],
  caller: Admitted,
) => Promise<MachineCalls[Name]['result']>;

/** The jobs of all machines. */
export interface MachineJobs {
  readonly checkJob: Ask<'checkJob'>;
  readonly requestJob: Ask<'requestJob'>;
  readonly listJobs: Ask<'listJobs'>;
  readonly resolveJob: Ask<'resolveJob'>;
  readonly withdrawJob: Ask<'withdrawJob'>;
  watchJobs(
    input: MachineStreams['watchJobs']['input'],
    caller: Admitted,
  ): AsyncIterable<MachineJob>;
  /** Called once, when the logs of all machines are read: tells what became of jobs that were under way. */
  recover(): Promise<void>;
  /** An operation has a result. The jobs look for themselves whether it is one of theirs. */
  operationChanged(operation: MachineOperation): void;
  /** Machines reported something. */
  observe(): void;
  /** A stop is about to be sent. What was accepted before it must not start after it. */
  stopping(machineId: string): void;
  /** The connection to the machine was lost. */
  interrupt(machineId: string): void;
  /** Whether the machine can't be removed now. */
  isBusy(machineId: string): boolean;
  /** Whether a job's program is being fed to the machine. */
  isStreaming(machineId: string): boolean;
  /** The machine was removed. */
  forget(machineId: string): void;
  close(): Promise<void>;
}

/** What jobs have of the host. */
export interface JobsHost {
  /** The current time as ISO 8601 text. */
  readonly now: () => string;
  readonly onError: (error: Error) => void;
  /** One task at a time for each key, such as "job:…". The keys of operations and machines are the host's. */
  readonly queue: <Result>(key: string, task: () => Promise<Result> | Result) => Promise<Result>;
  /** Every bound machine as it is shown. */
  entries(): readonly MachineDirectoryEntry[];
  entry(machineId: string): MachineDirectoryEntry | undefined;
  /** Undefined while the machine isn't connected. */
  session(machineId: string): MachineSession | undefined;
  /** The driver of a bound machine. */
  driver(
    machineId: string,
  ): Promise<{ readonly provider: MachineProvider; readonly definition: MachineDefinition }>;
  /** Fails with the reason why a program can't be had as the job names it. */
  readProgram(artifact: MachineArtifactReference, signal: AbortSignal): Promise<void>;
  /** The machine's own identity, as it was bound. */
  physicalId(machineId: string): string;
  readonly records: {
    /** What the machine's folder held when the host opened. */
    jobs(): readonly MachineJob[];
    preparations(): readonly PreparedJobRecord[];
    writeJob(job: MachineJob): Promise<void>;
    writePreparation(record: PreparedJobRecord): Promise<void>;
  };
  readonly operations: {
    get(operationId: string): MachineOperation | undefined;
    run(request: RunOperation): Promise<MachineOperationReceipt>;
  };
  /** Who asks, as an admission tells; the input may add which one of its kind. */
  requesterOf(caller: Admitted, claimed?: MachineRequester): MachineRequester;
  /** Counts a start that quitting has to wait for. Fails while the application is about to quit. */
  whileStarting<Result>(start: () => Promise<Result>): Promise<Result>;
}
