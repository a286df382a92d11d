// What the project machine knows, hears and does.

import type { Decision, RunStep, StepEvent } from '@zorlen/core';
import type { ResolutionFacet, RevisionStatus } from '../channel/status.ts';
import type { ProjectEffects } from './effects.ts';
import type {
  CheckoutRecord,
  CheckoutStatusChanged,
  ConflictEntry,
  ListedBranch,
  RevisionFacets,
  RevisionFact,
  TurnAdmission,
  TurnCommand,
} from './facts.ts';
import type {
  BranchVerb,
  ChildKind,
  ChildMessages,
  ChildSubjects,
  ResolutionCommand,
  RestoreVerb,
} from './project-children.ts';
import type { ProjectTurn } from './project-turns.ts';
import type { PublishMessage } from './publish.ts';
import type { RemoteMessage } from './remote.ts';

export type ProjectEvent =
  | RevisionFact
  | StepEvent<ProjectEffects>
  /** Files of a checkout were written. Without paths, any of them may have been. */
  | {
      readonly type: 'changed';
      readonly checkoutId: string;
      readonly paths?: readonly string[];
      readonly generation: number;
    }
  // What the host of the agents asks for.
  | ({ readonly type: 'admitTurn' } & TurnAdmission)
  | TurnCommand
  // What the person asks for.
  | { readonly type: 'pinTo'; readonly checkoutId: string }
  | { readonly type: 'readBranches' }
  | { readonly type: 'switch'; readonly requestId: string; readonly branch: string }
  | { readonly type: 'branch'; readonly event: Exclude<BranchVerb, { readonly type: 'switch' }> }
  | { readonly type: 'restore'; readonly event: RestoreVerb }
  | {
      readonly type: 'remote';
      readonly event: Extract<RemoteMessage, { readonly type: 'connect' | 'disconnect' }>;
    }
  | {
      readonly type: 'publish';
      readonly event: Extract<PublishMessage, { readonly type: 'publish' }>;
    }
  | {
      readonly type: 'resolution';
      readonly revisionId: string;
      readonly event: ResolutionCommand;
    };

export type ProjectEffect =
  | RunStep<ProjectEffects>
  | {
      [Kind in ChildKind]: {
        readonly type: 'open';
        readonly child: Kind;
        readonly id: string;
        readonly subject: ChildSubjects[Kind];
      };
    }[ChildKind]
  | { readonly type: 'close'; readonly child: ChildKind; readonly id: string }
  /** Nothing happens where the child's machine doesn't stand yet. */
  | {
      [Kind in ChildKind]: {
        readonly type: 'send';
        readonly to: Kind;
        readonly id: string;
        readonly message: ChildMessages[Kind];
      };
    }[ChildKind]
  /** For the service, and for pages where it concerns them. */
  | { readonly type: 'emit'; readonly fact: EmittedFact }
  | { readonly type: 'show'; readonly status: RevisionStatus };

export type EmittedFact =
  | RevisionFact
  | {
      readonly type: 'switchResolved';
      readonly requestId: string;
      readonly branch: string;
      /** "reroot": the branch has a folder of its own, and no file moves. */
      readonly mode: 'reroot' | 'applyToLive';
      readonly checkoutId: string;
      readonly from?: string | undefined;
    }
  | {
      readonly type: 'switchRefused';
      readonly requestId: string;
      readonly branch: string;
      readonly reason: string;
    };

export interface ProjectState {
  readonly projectId: string;
  readonly checkouts: readonly CheckoutRecord[];
  /** What each checkout told last. */
  readonly reports: ReadonlyMap<string, CheckoutStatusChanged>;
  /** The checkout that the person looks at. Absent until they are known. */
  readonly selectedCheckoutId: string | undefined;
  readonly follow: RevisionStatus['follow'];
  /** The registry has answered for the first time. */
  readonly registrySettled: boolean;
  /** Where the last restore was begun. */
  readonly restoringCheckoutId: string | undefined;
  /** The agents' turns by attempt. */
  readonly turns: ReadonlyMap<string, ProjectTurn>;
  readonly branches: readonly ListedBranch[];
  readonly conflicts: readonly ConflictEntry[];
  /** How far decisions are, by the revision of the conflict. */
  readonly resolutions: ReadonlyMap<string, ResolutionFacet>;
  readonly facets: RevisionFacets;
  readonly listing: 'settled' | 'due' | 'running' | 'running and due';
}

export type ProjectDecision = Decision<ProjectState, ProjectEffect>;

export const stay = (
  state: ProjectState,
  ...effects: readonly ProjectEffect[]
): ProjectDecision => ({ state, effects });

/** Sends a message to one of the children that exist once. */
export const send = <Kind extends Exclude<ChildKind, 'checkout' | 'turn' | 'resolution'>>(
  to: Kind,
  message: ChildMessages[Kind],
) => ({ type: 'send', to, id: '', message }) as ProjectEffect;

export const emit = (fact: EmittedFact): ProjectEffect => ({ type: 'emit', fact });
