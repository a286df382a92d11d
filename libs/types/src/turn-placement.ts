// Where an agent's turn works, and how its files are kept. The revisions of a project offer the port; the agent
// host asks it.

/** One attempt of a turn. Its files are saved or dropped as a whole. */
export interface TurnKey {
  readonly chatId: string;
  readonly turnId: string;
  readonly runId: string;
  /** Attempts count from 1. In a lease, 0 stands for the run's current attempt. */
  readonly attempt: number;
}

export interface TurnPlacement<Tools = unknown> {
  readonly checkoutId: string;
  readonly branch?: string;
  readonly baseRevisionId?: string;
  /** "direct" works in the project folder itself, "candidate" in a folder of its own. */
  readonly mode: 'direct' | 'candidate';
  /** The checkout's folder. */
  readonly root: string;
  /** The agent's tools on a view of these files that the port can revoke. */
  readonly tools: Tools;
  /**
   * Hears which files an agent has changed by other means than these tools, as paths from the root, so that turns of
   * others leave them to it, and how their texts have changed where it tells that, too. Absent where nothing is saved.
   */
  readonly noteChanges?: (paths: readonly string[], edits?: readonly ToldEdit[]) => Promise<void>;
}

/** What an agent says to have put in the place of a part of a text. */
export interface ToldEdit {
  readonly path: string;
  /** Null where it has made the file. */
  readonly before: string | null;
  readonly after: string;
}

/** A placement as it is written into the chat: neither folder nor tools outlive the attempt. */
export type RecordedPlacement = Omit<TurnPlacement, 'root' | 'tools' | 'noteChanges'>;

export interface HeldTurn {
  readonly key: TurnKey;
  readonly checkoutId: string;
}

interface PlacementRequest {
  /** Repetitions of a request have the same id. */
  readonly requestId: string;
}

interface AttemptRequest extends PlacementRequest {
  readonly key: TurnKey;
}

export interface PlacementRefusal {
  readonly requestId: string;
  readonly status: 'refused';
  readonly code: string;
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

/** "replayed" tells that the port had done it before. */
export type PlacementAnswer<Result = unknown> =
  | ({ readonly requestId: string; readonly status: 'applied' | 'replayed' } & Result)
  | PlacementRefusal;

/** Operations may also throw: then nobody can tell what the port did. */
export interface TurnPlacementPort<Tools = unknown> {
  admit(
    request: AttemptRequest & {
      /** Absent: the checkout that is recorded for the chat, if any. */
      readonly checkoutId?: string;
      /** What the person asked for: it titles the revision. */
      readonly request?: string;
      /** Another maker's agent, which may write files without telling anybody. */
      readonly isOutside?: boolean;
    },
  ): Promise<PlacementAnswer<{ readonly placement: TurnPlacement<Tools> }>>;
  /** Revokes the tools, saves the files as a revision or drops them, and announces the settlement. */
  complete(request: AttemptRequest & { readonly cut: boolean }): Promise<PlacementAnswer>;
  /** Revokes the tools. */
  abandon(request: AttemptRequest): Promise<PlacementAnswer>;
  /** Retires the lease of a settled attempt. */
  acknowledge(request: AttemptRequest): Promise<PlacementAnswer>;
  reconcile(
    request: PlacementRequest & { readonly chatId?: string },
  ): Promise<PlacementAnswer<{ readonly held: readonly HeldTurn[] }>>;
  /** Begins with what already holds: changed files and announced settlements. */
  settlements(options: { readonly signal: AbortSignal }): AsyncIterable<SettlementFact>;
  /** Fetches the chat's copies of other devices. */
  pull?(request: PlacementRequest & { readonly chatId: string }): Promise<PlacementAnswer>;
  /** Gives this device's copy of the chat to the others. */
  publish?(request: PlacementRequest & { readonly chatId: string }): Promise<PlacementAnswer>;
}

export type SettlementFact =
  | (HeldTurn & { readonly kind: 'changed' })
  | { readonly kind: 'settled'; readonly key: TurnKey; readonly row: TurnSettlementRow }
  /** Another project root let go of the attempt. */
  | (HeldTurn & { readonly kind: 'leaseHeld' });

/** How the files of an attempt ended, as it is written into the chat. */
export type TurnSettlementRow =
  | (TurnKey & {
      readonly type: 'turn.finalized';
      readonly projectId: string;
      readonly checkoutId: string;
      readonly revisionId?: string;
      readonly branch?: string;
      readonly changedPaths: readonly string[];
      readonly treeId?: string;
      readonly trigger: 'turn';
      readonly runIds: readonly string[];
    })
  | (TurnKey & {
      readonly type: 'turn.failed';
      readonly checkoutId?: string;
      readonly reason: string;
      readonly code: string;
      readonly revisionId?: string;
    })
  | (TurnKey & { readonly type: 'turn.conflicted'; readonly checkoutId: string });
