// The contract of a connected machine. A driver makes a session, and the host alone calls it.

import type { JsonValue } from '@zorlen/core';
import type { MachineCandidate } from './discovery.ts';
import type { JobPreparation, MachineArtifactReference } from './jobs.ts';
import type { MachineDescriptor, MachineObservation } from './observations.ts';
import type { MachineOperationKind } from './operations.ts';
import type { ServiceTrust } from './services.ts';
import type { MachineStill } from './still.ts';

export interface MachineConnectInput {
  readonly candidate: MachineCandidate;
  /** The checked values of the provider's binding configuration. */
  readonly configuration: JsonValue;
  readonly connection: {
    /** Names the machine's access code, or is "none". */
    readonly secretRef: string;
    /** What each TLS service may present, by the ids of the manifest's network services. */
    readonly serviceTrust: Readonly<Record<string, ServiceTrust>>;
  };
  /** Aborts when the machine isn't wanted any more: also ends a session that is open. */
  readonly signal: AbortSignal;
}

export interface MachineSession {
  getDescriptor(): Promise<MachineDescriptor>;
  /**
   * Yields a whole snapshot first, and whenever anything but the components changed. When the stream ends, the
   * host closes the session and connects again.
   */
  observe(input: { readonly signal: AbortSignal }): AsyncIterable<MachineObservation>;
  readonly actions: MachineActionsFacet;
  readonly holds: MachineHoldsFacet;
  readonly jobs: MachineJobsFacet;
  readonly stillCapture: MachineStillFacet;
  /** Brings the machine to rest. A repeated operation id gives the first receipt again. */
  stop(input: {
    readonly operationId: string;
    readonly signal: AbortSignal;
  }): Promise<MachineReceipt>;
  /** What the session knows of an operation whose answer was lost. It sends nothing again. */
  reconcile(input: {
    readonly operationId: string;
    readonly kind: MachineOperationKind;
    readonly transferId?: string;
  }): Promise<MachineReceipt>;
  /** Releases what the session holds; safe to repeat. */
  close(): Promise<void>;
}

/** How the machine answered. "unknown" is for whatever may have reached it without an answer. */
export type MachineReceipt =
  | {
      readonly status: 'accepted';
      readonly observedAt: string;
      /** The procedure that the action started. */
      readonly activityId?: string;
      /** The program that the transfer stored. */
      readonly transferId?: string;
      /** The run that the start began. */
      readonly runId?: string;
    }
  | {
      readonly status: 'rejected';
      readonly observedAt: string;
      /** One of `machineFailureCodes`; another one is shown as the machine's refusal. */
      readonly code: string;
      readonly message: string;
    }
  | { readonly status: 'unknown'; readonly observedAt: string; readonly reason: string };

export interface AdmittedAction {
  readonly operationId: string;
  readonly componentId: string;
  /** The action's id. */
  readonly action: string;
  readonly version: number;
  readonly expectedRunId: string | null;
  /** Checked with the action's schema. */
  readonly parameters: JsonValue;
  readonly requestedBy: { readonly kind: 'user' | 'agent' };
  readonly signal: AbortSignal;
}

/** Whether the machine has shown the effect of an accepted action. */
export type ActionConfirmation =
  | { readonly status: 'pending' }
  | { readonly status: 'confirmed' }
  | { readonly status: 'refuted'; readonly code: string; readonly message: string };

export type MachineActionsFacet =
  | { readonly type: 'unsupported' }
  | {
      readonly type: 'supported';
      apply(action: AdmittedAction): Promise<MachineReceipt>;
      /**
       * Asked after each report while an action that confirms by observation is open. Nothing: the session
       * doesn't know the operation.
       */
      confirm(input: { readonly operationId: string }): ActionConfirmation | undefined;
    };

export interface AdmittedHold {
  readonly operationId: string;
  readonly componentId: string;
  /** The hold's id. */
  readonly hold: string;
  readonly parameters: JsonValue;
  /** The longest time, in milliseconds, that the machine may act on one renewal. */
  readonly bound: number;
  readonly signal: AbortSignal;
}

export interface RunningHold {
  /** Called at the beginning by the session itself, then by the host with every renewal. */
  extend(): Promise<void>;
  release(): Promise<MachineReceipt>;
}

export type MachineHoldsFacet =
  | { readonly type: 'unsupported' }
  | {
      readonly type: 'supported';
      begin(
        hold: AdmittedHold,
      ): Promise<RunningHold | { readonly code: string; readonly message: string }>;
    };

export interface JobInput {
  readonly artifact: MachineArtifactReference;
  /** The values of the form for starting a job. */
  readonly configuration: JsonValue;
  readonly signal: AbortSignal;
}

export interface JobStart {
  readonly operationId: string;
  readonly artifact: MachineArtifactReference;
  readonly submission: JsonValue;
  /** What `prepare` gave. */
  readonly providerData: JsonValue;
  readonly remoteName?: string;
  /** What `transfer` gave. */
  readonly transferId?: string;
  readonly signal: AbortSignal;
}

interface JobOperations {
  /** Completes the values with what follows from the program, such as the slot of each filament. */
  completeConfiguration?(job: JobInput): Promise<JsonValue>;
  prepare(job: JobInput): Promise<JobPreparation>;
  start(start: JobStart): Promise<MachineReceipt>;
}

export type MachineJobsFacet =
  | { readonly type: 'unsupported' }
  | ({ readonly type: 'supported'; readonly delivery: 'streamed' } & JobOperations)
  | ({
      readonly type: 'supported';
      readonly delivery: 'stored';
      transfer(input: {
        readonly operationId: string;
        readonly artifact: MachineArtifactReference;
        readonly remoteName: string;
        readonly signal: AbortSignal;
      }): Promise<MachineReceipt>;
    } & JobOperations);

export type MachineStillFacet =
  | { readonly type: 'unsupported' }
  | {
      readonly type: 'supported';
      capture(input: { readonly signal: AbortSignal }): Promise<MachineStill>;
    };
