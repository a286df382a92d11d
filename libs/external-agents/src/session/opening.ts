// How a session with an agent begins: the greeting, and going on in an earlier session where the agent can.

import type { InitializeResponse, McpServer, NewSessionResponse } from '@agentclientprotocol/sdk';
import { CodedError, type PlainRecord } from '@zorlen/core';
import type { Configuration } from '../agents/options.ts';
import type { AgentConnection } from '../connection/connection.ts';
import type { Dialect } from '../dialects/dialect.ts';
import type { AcpSessionRecord } from './record.ts';

/** What the agent has told of itself. */
export interface AgentFacts {
  readonly protocolVersion: number;
  readonly capabilities: NonNullable<InitializeResponse['agentCapabilities']>;
  readonly authMethods: readonly PlainRecord[];
}

const OPEN_MILLISECONDS = 120_000; // the agent may have to start tool servers of the person's own

/**
 * Makes the first call on a new connection. The facts it returns decide later which ways of
 * opening a session are tried and what is refused.
 */
export async function greet(connection: AgentConnection, dialect: Dialect): Promise<AgentFacts> {
  // A dialect with files of its own has both file methods announced as unavailable, so its agent
  // isn't told to read or write through this side.
  const asksForFiles = !dialect.hasOwnFiles;
  const answer = await connection.call<InitializeResponse>(
    'initialize',
    {
      protocolVersion: 1,
      clientCapabilities: {
        fs: { readTextFile: asksForFiles, writeTextFile: asksForFiles },
        elicitation: { form: {}, url: {} },
        ...(dialect.capabilities && { _meta: dialect.capabilities }),
      },
      clientInfo: { name: 'qiv-host', version: '1' },
      ...(dialect.greeting && { _meta: dialect.greeting }),
    },
    OPEN_MILLISECONDS,
  );
  // The dialect sees the answer as it came, before absent fields get their defaults below.
  dialect.greeted?.(answer);
  const { protocolVersion, agentCapabilities = {}, authMethods = [] } = answer;
  return {
    protocolVersion,
    capabilities: agentCapabilities,
    authMethods: authMethods as unknown as readonly PlainRecord[],
  };
}

export interface OpeningOptions {
  readonly agentId: string;
  readonly cwd: string;
  readonly mcpServers: readonly McpServer[];
  /** Folders with published skills. */
  readonly skillRoots: readonly string[];
  readonly obeysProject: boolean;
  readonly configuration: Configuration;
  /** The chat's last session with this agent. */
  readonly record: AcpSessionRecord | undefined;
}

export interface OpenedSession {
  readonly sessionId: string;
  /** Whether it knows nothing of the chat. */
  readonly isNew: boolean;
  /** Why it doesn't, when an earlier session did. */
  readonly notice?: string | undefined;
  /**
   * Partial, because an agent may answer a resumed or loaded session with null, which openSession
   * turns into an empty object.
   */
  readonly answer: Partial<NewSessionResponse>;
}

/** Goes on in the chat's earlier session where the agent can: resumes it, else loads it, else opens a new one. */
export async function openSession(
  connection: AgentConnection,
  dialect: Dialect,
  facts: AgentFacts,
  options: OpeningOptions,
): Promise<OpenedSession> {
  const { agentId, cwd, mcpServers, skillRoots, configuration, record, obeysProject } = options;
  // Runs before any session call, so an agent that doesn't fit leaves no session behind.
  refuseUnfit(dialect, facts, options);
  const { sessionCapabilities, loadSession } = facts.capabilities;
  const metadata = dialect.opening?.({ configuration, skillRoots, obeysProject });
  // The same parameters go to all three methods. Folders are named only if the agent has announced
  // that it takes them and there are some.
  const shared = {
    cwd,
    mcpServers,
    ...(sessionCapabilities?.additionalDirectories &&
      skillRoots.length > 0 && { additionalDirectories: skillRoots }),
    ...(metadata && { _meta: metadata }),
  };
  // An empty id means that there is no session to go on in, and becomes undefined like an absent
  // record.
  const earlier = record?.acpSessionId || undefined;
  // The folders are compared as plain text, so any difference in spelling counts as a move.
  const isMoved = earlier !== undefined && record!.cwd !== cwd;
  // The order is the preference: resuming is tried first, loading second. An agent that announces
  // neither goes straight to a new session.
  const ways = [
    ...(sessionCapabilities?.resume ? ['session/resume'] : []),
    ...(loadSession ? ['session/load'] : []),
  ];
  for (const method of earlier === undefined || isMoved ? [] : ways) {
    try {
      const params = { sessionId: earlier, ...shared };
      const answer = await connection.call<NewSessionResponse | null>(
        method,
        params,
        OPEN_MILLISECONDS,
      );
      return { sessionId: earlier!, isNew: false, answer: answer ?? {} };
    } catch (error) {
      // Only a lost session lets the next way be tried. Any other error, or a closed connection,
      // ends the opening, so that a passing fault such as a timeout doesn't quietly cost the chat
      // its earlier session.
      if (!isLostSession(error) || connection.closed.aborted) throw error;
    }
  }
  // Three cases: a session from another folder, no earlier session and so nothing to explain, and
  // an earlier one that couldn't be restored or that the agent has no way to restore.
  const notice = isMoved
    ? `${agentId} moved to a different Qiv checkout, so it is starting a new session in that tree. Its earlier conversation remains in this chat but is not in the new agent session.`
    : earlier === undefined
      ? undefined
      : `${agentId} could not restore this chat's earlier session, so it is starting a new one. Everything before this point is missing from its own context.`;
  const answer = await connection.call<NewSessionResponse>(
    'session/new',
    shared,
    OPEN_MILLISECONDS,
  );
  return { sessionId: answer.sessionId, isNew: true, notice, answer };
}

function refuseUnfit(
  { takesPlugins }: Dialect,
  { protocolVersion, capabilities }: AgentFacts,
  { agentId, skillRoots, mcpServers }: OpeningOptions,
): void {
  const refuse = (message: string): never => {
    throw new CodedError('EXTERNAL_AGENT_UNAVAILABLE', message);
  };
  if (protocolVersion !== 1) {
    refuse(
      `${agentId} speaks ACP version ${protocolVersion}; this Qiv Host speaks 1. Update one of them.`,
    );
  }
  const takesFolders = capabilities.sessionCapabilities?.additionalDirectories;
  // Skills need one of two ways to the agent, announced folders or the dialect's plugins. Without
  // any skill folders neither is asked for.
  if (skillRoots.length > 0 && !takesFolders && !takesPlugins) {
    refuse(`${agentId} does not support ACP additional directories required for Qiv skills.`);
  }
  if (mcpServers.length > 0 && !capabilities.mcpCapabilities?.http) {
    refuse(`${agentId} does not support the HTTP MCP server required by Qiv.`);
  }
}

/** The agent doesn't know the session any more, while everything else is well. */
function isLostSession(error: unknown): boolean {
  // Object() lets even null or undefined be taken apart, so a strange error counts as not lost
  // instead of throwing here.
  const { code, message } = Object(error) as PlainRecord;
  // In JSON-RPC -32601 says that the method doesn't exist, so an agent that announces resuming
  // without having it still gets its chance to load.
  if (code === -32_002 || code === -32_601) return true;
  // Both patterns must match: "Thread not found" means a lost session, while "File not found"
  // doesn't and is thrown on.
  return (
    /session|conversation|thread|rollout/i.test(String(message)) &&
    /not found|unknown|no such|does not exist|expired|missing/i.test(String(message))
  );
}
