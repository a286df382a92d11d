// The machines that the project machine keeps, and what it tells them. Each is a machine of its own (`machine.ts`)
// whose events are these messages and the answers to its own steps; whatever it tells goes to the project machine.

import type { CheckoutEvent } from './checkout.ts';
import type { RegistryEvent } from './checkouts.ts';
import type { PublishMessage } from './publish.ts';
import type { RemoteMessage } from './remote.ts';
import type { SyncMessage } from './sync.ts';
import type { ConflictSide } from './effects.ts';
import type {
  ConflictEntry,
  CutAnswer,
  RegistryFact,
  TurnAdmission,
  TurnCommand,
} from './facts.ts';

export interface ChildMessages {
  /** The registry of checkouts. */
  checkouts: RegistryEvent;
  /** One for each checkout, by its id. */
  checkout: CheckoutEvent;
  branch: BranchMessage;
  restore: RestoreMessage;
  sync: SyncMessage;
  remote: RemoteMessage;
  publish: PublishMessage;
  /** One for each conflict that waits for a decision, by its revision. */
  resolution: ResolutionMessage;
  /** One for each attempt of an agent's turn. */
  turn: TurnMessage;
}

export type ChildKind = keyof ChildMessages;

/** What a person does with branches. The project machine adds where the person stands. */
export type BranchVerb =
  | {
      readonly type: 'create';
      readonly requestId: string;
      readonly branch: string;
      /** The selected checkout. */
      readonly checkoutId?: string | undefined;
      /** The project folder is on no branch, and nothing is saved there until it is on this one. */
      readonly isDetached?: boolean | undefined;
    }
  | {
      readonly type: 'merge';
      readonly requestId: string;
      readonly branch: string;
      readonly into?: string | undefined;
      readonly checkoutId?: string | undefined;
    }
  | { readonly type: 'discard'; readonly requestId: string; readonly branch: string }
  | {
      readonly type: 'rename';
      readonly requestId: string;
      readonly branch: string;
      readonly name: string;
    }
  /** The files of the project folder become those of the branch. */
  | {
      readonly type: 'switch';
      readonly requestId: string;
      readonly branch: string;
      readonly checkoutId: string;
      readonly from?: string | undefined;
    };

/** Each child takes only the answers to what it asked itself, and knows them by their ids. */
export type BranchMessage =
  | BranchVerb
  | CutAnswer
  | Exclude<RegistryFact, { readonly type: 'checkoutFailed' | 'registryChanged' }>
  | {
      readonly type: 'operationFailed';
      readonly requestId?: string | undefined;
      readonly reason: string;
      readonly code?: string | undefined;
    };

export type RestoreVerb =
  | {
      readonly type: 'restore';
      readonly target: string;
      /** Only these files come back. */
      readonly paths?: readonly string[] | undefined;
    }
  | { readonly type: 'undoRestore' }
  | { readonly type: 'undo' }
  /** Returns to what stood before a merge, if that is still the head. */
  | { readonly type: 'undoMerge'; readonly target: string; readonly expectHead: string };

export type RestoreMessage =
  | RestoreVerb
  | CutAnswer
  /** Where the next verb acts. Told at the start too. */
  | {
      readonly type: 'selected';
      readonly checkoutId?: string | undefined;
      readonly branch?: string | undefined;
    }
  /** The selected checkout's branch has a new head, which may be the restore's own revision. */
  | { readonly type: 'lineMinted'; readonly revisionId: string };

export type ResolutionCommand =
  | { readonly type: 'load' }
  | {
      readonly type: 'choose';
      readonly path: string;
      readonly side: ConflictSide;
      readonly content?: string | undefined;
    }
  | { readonly type: 'openPath'; readonly path: string }
  | { readonly type: 'askAgent' }
  | { readonly type: 'finish' };

export type ResolutionMessage =
  | ResolutionCommand
  /** The branch moved that the conflict goes into. */
  | { readonly type: 'reload' };

export type TurnMessage = Pick<TurnCommand, 'type'> | CutAnswer;

/** What a child begins with. */
export interface ChildSubjects {
  checkouts: undefined;
  checkout: { readonly checkoutId: string };
  branch: undefined;
  restore: undefined;
  sync: undefined;
  remote: undefined;
  publish: undefined;
  resolution: ConflictEntry;
  turn: TurnAdmission;
}
