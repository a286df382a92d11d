import { sha256Hex } from '@zorlen/core';
import { defaultConfigDirectory } from '@zorlen/revisions/config-folder';
import {
  createDeploymentResolver,
  createNodeHostTelemetry,
  nodeTelemetryPreference,
  preparationEntry,
  settledState,
  type HostIdentity,
  type HostTelemetry,
} from '@zorlen/usage-reports';
import type { PreparationOutcome } from './main-requests.ts';
import type { AgentConfiguration } from './parts.ts';

/** What the maker learns of this host's work, as far as the person lets it. */
export function openReports(
  address: string | undefined,
  configuration: () => AgentConfiguration | undefined,
): HostTelemetry | undefined {
  if (address === undefined || !URL.canParse(address)) return undefined;
  const apiOrigin = new URL(address).origin;
  return createNodeHostTelemetry({
    apiOrigin,
    preference: nodeTelemetryPreference({
      configDir: defaultConfigDirectory(),
      apiOrigin,
      env: process.env,
    }),
    readIdentity: () => identityOf(configuration()),
    deployments: createDeploymentResolver(),
    route: 'desktop',
  });
}

/** The main process tells after its start who is signed in, also when nobody is. */
export function identityOf(configuration: AgentConfiguration | undefined): HostIdentity {
  if (!configuration) return { kind: 'unresolved', reason: 'not-configured' };
  const token = configuration.cloud?.token;
  if (token === undefined) return { kind: 'signed-out' };
  // The token doesn't say whose it is. Its digest tells accounts apart, and nobody can sign in with that.
  const principalId = sha256Hex(new TextEncoder().encode(token)).slice(0, 32);
  return { kind: 'signed-in', principalId, authorization: `Bearer ${token}` };
}

export async function reportPreparation(
  reports: HostTelemetry | undefined,
  preparation: Promise<PreparationOutcome>,
): Promise<PreparationOutcome> {
  const start = performance.now();
  const outcome = await preparation;
  const state = reports && settledState(outcome);
  const entry =
    state && preparationEntry(state, performance.now() - start, reports.context('agent'));
  if (entry) reports?.record(entry);
  return outcome;
}
