// One call of a model, as a session asks for it and before any provider's form.

import type { History } from '../contract/history.ts';
import type { ModelSelection, OwnAgentConfiguration } from '../contract/run-configuration.ts';
import type { ModelFunding } from './billing.ts';
import type { Deployment } from './deployment.ts';
import type { DocumentSentinels, RequestDocuments } from '../context/documents.ts';

export interface ModelRequest extends ModelSelection {
  readonly systemPrompt: string;
  /** Further system texts, behind the prompt. */
  readonly systemPromptBlocks?: readonly { readonly text: string }[];
  readonly messages: History;
  readonly tools: readonly ToolDeclaration[];
  readonly toolChoice?: OwnAgentConfiguration['toolChoice'];
  /** The model's server refuses what its template doesn't expect. */
  readonly hasStrictTemplate?: boolean;
  readonly documents: RequestDocuments;
  /** The texts that stand for the documents in the messages. */
  readonly sentinels: DocumentSentinels;
}

export interface ToolDeclaration {
  readonly name: string;
  readonly description: string;
  /** JSON Schema of an object. */
  readonly inputSchema: object;
}

/** Where model calls go, and who pays. */
export interface ModelGatewayTransport {
  /**
   * The address of the gateway, or of a provider's server. Calls go right below its path, and below "/v1" where it
   * has none.
   */
  readonly baseUrl: string;
  /** Calls go right below an address without a path, too. */
  readonly callsAtRoot?: true | undefined;
  readonly auth?: GatewayCredential | undefined;
  /** Who pays. Nobody keeps accounts where it is absent. */
  readonly funding?: ModelFunding;
  /** Tells who pays, where it depends on the deployment. */
  readonly deployment?: Deployment;
  /** The model's limits, for requests that don't name them. */
  readonly model?: Pick<ModelSelection, 'maxTokens' | 'contextWindow'> & {
    readonly cost?: ModelSelection['modelCost'];
  };
}

export interface GatewayCredential {
  /** An account's token for the gateway, or a key of the person's own. */
  readonly type: 'token' | 'key';
  readonly value: string;
}
