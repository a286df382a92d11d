// What a person has decided about a project on this computer. A project's folder may come from somebody else, so
// whatever lets it run something, send something away or count as approved is kept here and never in the folder.

/** The decisions about one project. They survive restarts and stay with the folder where it is renamed, but never travel with a copy. */
export interface ProjectDecisions {
  /** Returns its details, or nothing where the person hasn't decided so. */
  find(kind: string, key: string): Promise<DecisionDetails | undefined>;
  /** Returns all decisions of a kind by their keys. */
  list(kind: string): Promise<ReadonlyMap<string, DecisionDetails>>;
  /** Settles once the decision is on the disk. It replaces an earlier one with the same kind and key. */
  record(kind: string, key: string, details?: DecisionDetails): Promise<void>;
  /** Forgets a decision, and returns its details. Of several callers one gets them, all others nothing. */
  take(kind: string, key: string): Promise<DecisionDetails | undefined>;
}

/**
 * The kinds of those that let the files of a project do something: which programs an agent may start that they name, and from
 * where their models load code. They don't hold for another folder that has taken the place of the first.
 */
export const trustingDecisions = {
  agentSettings: 'agent-settings',
  codeOrigin: 'code-origin',
} as const;

/** Plain data, as JSON keeps it. */
export type DecisionDetails = Readonly<Record<string, unknown>>;
