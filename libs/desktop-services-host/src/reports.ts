import { messageOf } from '@zorlen/core';
import { offeredModelExtensions } from '@zorlen/desktop-runtime/offered-kernels';
import { defaultConfigDirectory } from '@zorlen/revisions/config-folder';
import {
  createDeploymentResolver,
  createNodeHostTelemetry,
  nodeTelemetryPreference,
  preparationEntry,
  serverOriginOf,
  settledState,
  type HostIdentity,
  type HostTelemetry,
} from '@zorlen/usage-reports';
import type { AgentReports } from '@zorlen/usage-reports/agent-reports';
import type { HostLog } from './log.ts';
import type { PreparationOutcome } from './main-requests.ts';
import type { AgentConfiguration } from './parts.ts';

/** One for the whole process, so that each server is asked as seldom as it wants. */
export const deployments = createDeploymentResolver();

export interface ReportsOptions {
  /** The address of the maker's services. */
  readonly address: string | undefined;
  readonly configuration: () => AgentConfiguration | undefined;
  /** The folder in which reports on agents wait. Without it there are none. */
  readonly evidenceDirectory: string | undefined;
  readonly release: string;
  readonly log: HostLog;
}

export interface HostReports {
  readonly telemetry: HostTelemetry;
  /** Gives the reports on agents, which are loaded for the first project that is opened. */
  agents(): Promise<AgentReports | undefined>;
  /** Sends what can be sent in a moment. */
  close(): Promise<void>;
}

/** What the maker learns of this host's work, as far as the person lets it. */
export function openReports({
  address,
  configuration,
  evidenceDirectory,
  release,
  log,
}: ReportsOptions): HostReports | undefined {
  const apiOrigin = serverOriginOf(address);
  if (apiOrigin === undefined) return undefined;
  const preference = nodeTelemetryPreference({
    configDir: defaultConfigDirectory(),
    apiOrigin,
    env: process.env,
  });
  const identity = () => identityOf(configuration());
  const telemetry = createNodeHostTelemetry({
    apiOrigin,
    preference,
    readIdentity: identity,
    deployments,
    route: 'desktop',
    modelEndings: offeredModelExtensions,
  });
  const openAgentReports = async () => {
    if (evidenceDirectory === undefined) return undefined;
    const { AgentReports } = await import('@zorlen/usage-reports/agent-reports');
    return new AgentReports({
      apiOrigin,
      directory: evidenceDirectory,
      preference,
      identity,
      release,
      onError: (error) => log('agent-reports.failed', { message: messageOf(error) }, 'warn'),
    });
  };
  let agents: ReturnType<typeof openAgentReports> | undefined;
  return {
    telemetry,
    agents: () => (agents ??= openAgentReports()),
    async close() {
      await Promise.all([telemetry.shutdown(), agents?.then((opened) => opened?.close())]);
    },
  };
}

/** The main process tells after its start who is signed in, also when nobody is. */
export function identityOf(configuration: AgentConfiguration | undefined): HostIdentity {
  if (!configuration) return { kind: 'unresolved', reason: 'not-configured' };
  const { token, account } = configuration.cloud ?? {};
  if (token === undefined || account === undefined) return { kind: 'signed-out' };
  return { kind: 'signed-in', principalId: account, authorization: `Bearer ${token}` };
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
