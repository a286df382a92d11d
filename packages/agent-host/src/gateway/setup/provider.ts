import type { ModelLimits } from '../../contract/run-configuration.ts';

/** Who answers model calls, as a person names them. */
export interface Provider {
  readonly providerKind: string;
  /** With or without the path below which calls go. */
  readonly address: string;
  readonly key?: string | undefined;
}

export interface OfferedModel extends ModelLimits {
  readonly modelId: string;
}

/** What a person has to change before a model can answer. */
export interface ProviderProblem {
  readonly at: 'address' | 'key' | 'model';
  readonly message: string;
}
