/*
 * Searches for external agents on demand and keeps the result between calls. A call to list either
 * returns the known descriptors, joins a search under way or starts one; a search merges what it
 * finds into the current result and hands the agents to configure. Later searches are limited to
 * the agents refused last time, and stop once none is refused.
 */
import { messageOf } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { ExternalAgentDescriptor } from '@zorlen/external-agents/descriptors';
import type { AcpAdapter, AcpDiscovery, DiscoverOptions } from '@zorlen/external-agents/discovery';

export interface ExternalAgentDiscoveryOptions {
  /** The module from which the adapters of agents are resolved. */
  readonly resolveFrom: string;
  readonly discover?: (options: DiscoverOptions) => Promise<AcpDiscovery>;
  /** Gets the agents that can be started, or nothing when nobody knows. */
  readonly configure: (agents: readonly AcpAdapter[] | undefined) => void;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly now?: () => number;
  readonly environment?: NodeJS.ProcessEnv;
}

export interface ExternalAgentDiscovery {
  /** Never fails: what was known stays. */
  list(): Promise<readonly ExternalAgentDescriptor[]>;
  adapterOf(agentId: string): AcpAdapter | undefined;
}

const RETRY_MILLISECONDS = 30_000; // the person may install an agent meanwhile
const refusalMessageCharacters = 300;

/** Looks for coding agents of other makers once somebody asks, and again only for those that weren't found. */
export function createExternalAgentDiscovery({
  resolveFrom,
  discover,
  configure,
  log,
  now = Date.now,
  environment = process.env,
}: ExternalAgentDiscoveryOptions): ExternalAgentDiscovery {
  let current: AcpDiscovery | undefined;
  let descriptors: readonly ExternalAgentDescriptor[] = [];
  // Set after failures too, so that a broken search also waits before the next try.
  let settledAt: number | undefined;
  let inFlight: Promise<readonly ExternalAgentDescriptor[]> | undefined;

  const run = async (): Promise<readonly ExternalAgentDescriptor[]> => {
    try {
      // Loaded inside the try, so a module that fails to load counts as a failed search and
      // doesn't reject the list.
      const { acpAgentProfiles, discoverAcpAgents, externalAgentDescriptors } =
        await import('@zorlen/external-agents/discovery');
      const refusedBefore = new Set(current?.refused.map(({ id }) => id));
      const found = await (discover ?? discoverAcpAgents)({
        resolveFrom,
        environment,
        ...(current && { pins: acpAgentProfiles.filter(({ id }) => refusedBefore.has(id)) }),
      });
      log.log('info', 'agent-host.external-agents', {
        agents: found.agents.map(({ id, models = [] }) => `${id}:${models.length}`),
        refused: found.refused.map(
          ({ id, code, message }) =>
            `${id}: ${code}: ${message.slice(0, refusalMessageCharacters)}`,
        ),
      });
      // Appending makes no duplicates as long as a search keeps to its pins, which leave out the
      // agents found before. The refusals are replaced, as each of them was looked at again.
      current = { agents: [...(current?.agents ?? []), ...found.agents], refused: found.refused };
      configure(current.agents);
      descriptors = externalAgentDescriptors(current);
    } catch (error) {
      log.log('error', 'agent-host.external-agents-failed', { message: messageOf(error) });
      // After an earlier success the agents found then stay configured; only without one is it
      // said that nothing is known.
      if (!current) configure(undefined);
    }
    settledAt = now();
    inFlight = undefined;
    return descriptors;
  };

  return {
    async list() {
      const isOpen = !current || current.refused.length > 0;
      // Counted from the end of the last search: one that settled at 0 is due again at 30,000, not
      // at 29,999.
      const isDue = settledAt === undefined || now() - settledAt >= RETRY_MILLISECONDS;
      if (!inFlight && !(isOpen && isDue)) return descriptors;
      // The run awaits its import before it clears this field, so the assignment here comes first
      // and callers meanwhile get the same promise.
      return (inFlight ??= run());
    },
    adapterOf: (agentId) => current?.agents.find(({ id }) => id === agentId),
  };
}
