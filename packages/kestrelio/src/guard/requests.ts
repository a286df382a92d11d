import type { MessagePort } from 'node:worker_threads';
import type { RoundRequest } from '@zorlen/nurbs-kernel';
import type { Mark } from './bundle.ts';

/** What each kind of guarded step is told beside its bodies. `steps.ts` runs them. */
export interface ProbeSteps {
  boolean: {
    /** A number of the kernel's `BooleanOp`. */
    readonly operation: number;
    /** Whether the result is made of cells that share faces. */
    readonly nonManifold: boolean;
  };
  round_edges: {
    /** The edges' numbers in the body. */
    readonly edges: readonly number[];
    readonly request: RoundRequest;
  };
  fillet_preview: {
    /** The edges' numbers in the body. */
    readonly edges: readonly number[];
    readonly distance: number;
  };
  shell_brep: {
    /** Numbers of faces in the body. */
    readonly openings: readonly number[];
    readonly thickness: number;
    readonly outward: boolean;
    readonly sharp: boolean;
  };
  thicken_sheet: {
    readonly distance: number;
    readonly sharp: boolean;
  };
  offset_brep: {
    readonly distance: number;
  };
  /** A round between the single faces of two bodies. */
  surface_fillet: {
    readonly radius: number;
    readonly sides: readonly [number, number];
  };
  defeature: {
    /** The numbers of each feature's faces in the body. */
    readonly groups: readonly (readonly number[])[];
    readonly rebuild: 'extend' | 'planar_cap';
  };
}

export type ProbeRequest = {
  [Op in keyof ProbeSteps]: {
    readonly op: Op;
    /** Files of the bodies: the one that is worked on first, then the tools. */
    readonly bodies: readonly Uint8Array[];
    /** What each of them carries. */
    readonly tags: readonly Mark[];
  } & ProbeSteps[Op];
}[keyof ProbeSteps];

/** How a guarded step ended in the probe worker. */
export type ProbeAnswer =
  | { readonly type: 'done'; readonly bundle: Uint8Array<ArrayBuffer> }
  /** The kernel refused, as it would have here. */
  | { readonly type: 'refused'; readonly name: string; readonly message: string }
  /** The step crashed, or didn't come to an end. */
  | { readonly type: 'fault'; readonly reason: string };

/** What the caller tells the supervisor. */
export type GuardMessage =
  | {
      readonly type: 'run';
      readonly id: number;
      readonly seconds: number;
      readonly request: ProbeRequest;
    }
  /** Nobody waits for an answer any more. */
  | { readonly type: 'stop' };

/** What the supervisor answers the caller. The number tells a late answer from the one that is waited for. */
export interface GuardAnswer {
  readonly id: number;
  readonly answer: ProbeAnswer;
}

/** Words of the memory that a caller waits on. */
export const ANSWERS = 0;
/** The supervisor goes on counting here for as long as it lives. */
export const BEATS = 1;

export interface SupervisorData {
  readonly port: MessagePort;
  readonly signal: Int32Array<SharedArrayBuffer>;
  readonly wasmModule: WebAssembly.Module | undefined;
}
