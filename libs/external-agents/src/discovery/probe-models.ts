/*
 * Starts each agent briefly to learn its models, its thought level and its modes. Each probe has a
 * temporary folder and a connection of its own, opens a session there, reads the configuration
 * options, and merges them into the adapter. The probes run side by side, and one that fails
 * leaves its agent as it was and adds a refusal. Process and folder are cleared away whether the
 * probe succeeds or not.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { InitializeResponse, NewSessionResponse } from '@agentclientprotocol/sdk';
import { after, messageOf } from '@zorlen/core';
import type { AcpAdapter, AcpDiscovery, AcpRefusal } from '../agents/adapters.ts';
import { discoveredModeOptions, optionOfCategory, valuesOf } from '../agents/options.ts';
import { connectToAgent, type AgentConnection } from '../connection/connection.ts';

/** In milliseconds, for each agent. */
export const acpModelProbeTimeout = 15_000;

/** Asks the agents for their models and settings. Those that don't tell keep what their profiles say. */
export async function probeAcpAgentModels(
  { agents, refused }: AcpDiscovery,
  {
    modelProbeTimeout = acpModelProbeTimeout,
    environment,
  }: {
    /**
     * Callers may pass undefined outright; the default of 15_000 then applies.
     */
    readonly modelProbeTimeout?: number | undefined;
    readonly environment?: NodeJS.ProcessEnv | undefined;
  } = {},
): Promise<AcpDiscovery> {
  const refusals: AcpRefusal[] = [];
  const probed = agents.map(async (agent) => {
    try {
      return await probe(agent, { budget: modelProbeTimeout, environment });
    } catch (error) {
      const message = `${agent.displayName} did not tell its models: ${messageOf(error)}`;
      refusals.push({ id: agent.id, code: 'EXTERNAL_AGENT_UNAVAILABLE', message });
      // The agent stays in the list with its profile's values, so it can appear among both the
      // agents and the refusals.
      return agent;
    }
  });
  // The order of these members matters: agents is awaited first, and by then each failed probe has
  // pushed its refusal. Spread earlier, refusals would still lack the late ones.
  return { agents: await Promise.all(probed), refused: [...refused, ...refusals] };
}

async function probe(
  adapter: AcpAdapter,
  {
    budget,
    environment,
  }: { readonly budget: number; readonly environment: NodeJS.ProcessEnv | undefined },
): Promise<AcpAdapter> {
  const cwd = await mkdtemp(join(tmpdir(), 'qiv-agent-'));
  let connection: AgentConnection | undefined;
  const late = Promise.withResolvers<never>();
  const callOff = after(budget, () => late.reject(new Error(`no answer within ${budget} ms`)));
  try {
    connection = await connectToAgent({
      adapter,
      cwd,
      environment,
      onNotification: () => undefined,
      // The probe serves no requests of the agent; the error answers them, so that the agent isn't
      // left waiting.
      onRequest: async (method) => {
        throw new Error(`"${method}" is not answered here`);
      },
    });
    // If the timer wins, the rejection leads to the finally block, which ends the process although
    // ask still waits.
    return await Promise.race([ask(connection, adapter, cwd), late.promise]);
  } finally {
    // The process has to end before its folder is removed, because it works in that folder.
    callOff();
    await connection?.process.end();
    await rm(cwd, { recursive: true, force: true });
  }
}

async function ask(
  { request }: AgentConnection,
  adapter: AcpAdapter,
  cwd: string,
): Promise<AcpAdapter> {
  const clientInfo = { name: 'qiv-host', version: '1' };
  // The handshake comes before the session, and its capabilities decide below how the session may
  // be ended.
  const { agentCapabilities } = await request<InitializeResponse>('initialize', {
    protocolVersion: 1,
    clientCapabilities: {},
    clientInfo,
  });
  const session = { cwd, mcpServers: [] };
  const { sessionId, configOptions } = await request<NewSessionResponse>('session/new', session);
  const { sessionCapabilities } = agentCapabilities ?? {};
  // Closing and deleting are requested just from agents that announce them, as others could answer
  // with an error and lose the whole probe.
  if (sessionCapabilities?.close) await request('session/close', { sessionId });
  if (sessionCapabilities?.delete) await request('session/delete', { sessionId });
  if (!configOptions) return adapter;
  const model = optionOfCategory(configOptions, 'model');
  const thought = optionOfCategory(configOptions, 'thought_level');
  // What the agent told overrides the profile, because it is spread after the adapter. A missing
  // model or thought option leaves the profile's value.
  return {
    ...adapter,
    ...(model && {
      models: valuesOf(model).map(({ value, name, description }) => ({
        id: value,
        name,
        ...(description && { description }),
      })),
      defaultModel: model.currentValue,
    }),
    ...(thought && { thoughtLevel: thought.currentValue }),
    configOptions: discoveredModeOptions(configOptions, adapter),
  };
}
