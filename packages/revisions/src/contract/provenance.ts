// Who made a revision, why and from what. All of this travels in the revision's commit message.

export interface Person {
  readonly kind: 'person';
  readonly id: string;
  readonly name: string;
  readonly email?: string;
}

export interface AgentActor {
  readonly kind: 'agent';
  readonly id: string;
  readonly runId: string;
  readonly onBehalfOf: Person;
}

export type RevisionActor = Person | AgentActor;

/** Why the files of a checkout are saved. "idle", "hidden" and "close" are saves that nobody asked for. */
export type CutTrigger =
  | 'save'
  | 'idle'
  | 'hidden'
  | 'close'
  | 'switch'
  | 'turn'
  | 'restore'
  | 'merge';

/** An agent's turn is saved twice: what the person had changed before it, and what the turn made of it. */
export type TurnCut = 'base' | 'result';

export interface RevisionProvenance {
  readonly source: 'user' | 'agent' | 'merge' | 'restore' | 'import';
  readonly actor: RevisionActor;
  /** A `CutTrigger`; of a project's first revision, what began the project. Later versions may know others. */
  readonly capture: string;
  /** What the person worked with, as the host's identity service names it. */
  readonly via: string;
  readonly runId?: string;
  readonly attempt?: number;
  readonly turnId?: string;
  readonly turnCut?: TurnCut;
  /** The other agent runs that worked in these files at that time. */
  readonly heldRunIds?: readonly string[];
  readonly restoredFrom?: string;
  /** Milliseconds since 1970. */
  readonly createdAt: number;
}

/** What is known of a commit that another program made. */
export interface ImportProvenance {
  readonly source: 'import';
  readonly actor?: never;
  readonly capture?: never;
  readonly createdAt: number;
}

export interface RevisionSummary {
  readonly generated: string;
  /** The title that a person gave in its place. */
  readonly edited?: string;
}

/** The part of a commit message that the application reads back. */
export interface RevisionTrailer {
  readonly parents: readonly string[];
  readonly provenance: RevisionProvenance;
  readonly summary: RevisionSummary;
}

/** A name and an address as commits carry them. */
export interface CommitAuthor {
  readonly name: string;
  readonly email: string;
}

/** A revision that a person gave a number and a name. Number 1 stands for the first revision and is never stored. */
export interface VersionTag {
  /** 32 lower-case hexadecimal digits. */
  readonly id: string;
  readonly number: number;
  readonly name: string;
  readonly revisionId: string;
  readonly note?: string;
  readonly actor: RevisionActor;
  /** Milliseconds since 1970; whole seconds once it was stored. */
  readonly createdAt: number;
}
