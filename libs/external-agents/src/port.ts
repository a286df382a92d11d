import type { ContentBlock } from '@agentclientprotocol/sdk';
import { materializeAttachments, type OpenImageConverter } from '@zorlen/agent-host';
import {
  type ApprovalResolution,
  type OutsideAgentConfiguration,
  type Turn,
  type TurnDriver,
  type TurnEngine,
  type TurnReport,
  type UserMessage,
} from '@zorlen/agent-host/contract';
import type { QuestionsStore, SkillMetadata, SystemSkillBundle } from '@zorlen/chat';
import {
  codeOf,
  CodedError,
  isPlainRecord,
  messageOf,
  randomUuid,
  type JsonObject,
} from '@zorlen/core';
import type { ProjectDecisions } from '@zorlen/types';
import type { AcpAdapter } from './agents/adapters.ts';
import type { Configuration } from './agents/options.ts';
import type { FrameTap } from './connection/adapter-process.ts';
import type { FailureAction } from './dialects/dialect.ts';
import { createAcpMediaStore } from './media.ts';
import { SessionPool } from './pool.ts';
import { SettingsAgreements, type WorkingAgent } from './project-settings/agreements.ts';
import type { PermissionPrompt, PermissionResolution } from './projection/tool-calls.ts';
import { handoffBlocks, instructionBlocks, promptBlocksOf, type PromptedTurn } from './prompt.ts';
import type { SessionFiles } from './requests/text-files.ts';
import { lastRecordOf } from './session/last-record.ts';
import type { AcpSessionRecord } from './session/record.ts';
import type { LentTurn, TurnOutcome } from './session/actor.ts';
import { openAcpSession } from './session/session.ts';
import { createCallbackLogic, qivMcpServerName, type TurnSeams } from './session/turn-callback.ts';
import { publishSystemSkills } from './skills.ts';

export interface ExternalAgentPortOptions {
  /** The agents that can be started now. */
  readonly agents: () => readonly AcpAdapter[];
  readonly workspaceRoot: string;
  /** Names this computer among those that write the project's chats. Agents keep their sessions on one computer. */
  readonly deviceId: string;
  /** The files of a folder in which turns work. */
  readonly filesOf: (root: string) => SessionFiles;
  /** Where agents ask the person. */
  readonly questions: QuestionsStore;
  readonly decisions: ProjectDecisions;
  /** Where the application's skills are published. */
  readonly configDirectory: string;
  readonly systemSkillBundles?: () => Promise<readonly SystemSkillBundle[]>;
  /** All skills that there are for work in a folder. */
  readonly skillsIn?: (root: string) => Promise<readonly SkillMetadata[]>;
  readonly mcp?: HostMcp | undefined;
  /** Settles once programs can be started as the person would start them. */
  readonly programsReady?: Promise<void>;
  readonly openImageConverter?: OpenImageConverter | undefined;
  readonly createId?: () => string;
  readonly now?: () => number;
  readonly onFrame?: FrameTap;
  /** The environment of the agents. Otherwise they get that of this process. */
  readonly environment?: NodeJS.ProcessEnv;
  /** In milliseconds. */
  readonly idleTimeout?: number;
}

/** The application's own tools, for the time of a turn. */
export interface HostMcp {
  /** Absent until it is served. */
  readonly url: string | undefined;
  mint(run: {
    readonly runId: string;
    readonly chatId: string;
  }): Promise<{ readonly token: string; readonly expiresAt: string }>;
  activate(turn: {
    readonly token: string;
    readonly runId: string;
    readonly chatId: string;
    readonly signal: AbortSignal;
  }): () => Promise<void>;
}

export interface ExternalAgentPort extends TurnEngine {
  /** The ids of the agents. */
  list(): string[];
  /** Ends the sessions of a chat. Refused while one of them works. */
  closeChat(chatId: string): Promise<void>;
  close(): Promise<void>;
}

const SESSIONS = 4; // each is a program of some hundred megabytes
const IDLE_MILLISECONDS = 900_000;
/** A turn may take long, and the tools should last as long. */
const acpCapabilityRenewalMargin = 2 * 60 * 60 * 1000;

/** Has outside agents run the turns of a project's chats. */
export function createAcpExternalAgentPort(options: ExternalAgentPortOptions): ExternalAgentPort {
  const { workspaceRoot, deviceId, createId = randomUuid, now = Date.now, mcp } = options;
  const agreements = new SettingsAgreements(options.decisions);
  /** How each session was agreed to work with the project's settings. */
  const openedWith = new Map<string, string>();
  const warned = new Set<string>();

  const publishSkills = async (signal: AbortSignal): Promise<string[]> => {
    const bundles = (await options.systemSkillBundles?.()) ?? [];
    const published = await publishSystemSkills(options.configDirectory, bundles, signal);
    return published ? [published.root] : [];
  };

  const pool = new SessionPool({
    limit: SESSIONS,
    idleTimeout: options.idleTimeout ?? IDLE_MILLISECONDS,
    renewalMargin: acpCapabilityRenewalMargin,
    openSession({ cwd, lend }, tell) {
      const { agentId, obeysProject, toolsToken } = lend;
      return openAcpSession(
        {
          adapter: agentNamed(agentId),
          cwd,
          obeysProject,
          createId,
          now,
          onFrame: options.onFrame,
          environment: options.environment,
          mcpServers: toolsToken === undefined ? [] : qivMcpServers(mcp, toolsToken),
          toolsToken,
          publishSkills,
          tell,
        },
        lend,
      );
    },
  });

  function agentNamed(agentId: string): AcpAdapter {
    const adapter = options.agents().find(({ id }) => id === agentId);
    if (adapter) return adapter;
    const message = `${agentId} can’t be started on this computer now. Choose another agent, or see there how to install it.`;
    throw new CodedError('EXTERNAL_AGENT_UNAVAILABLE', message);
  }

  /** The turn's message with the files that it names. */
  async function materializedTurn(turn: Turn): Promise<UserMessage> {
    const { key, chat, message } = turn;
    const { messages, absent, malformed } = await materializeAttachments(
      [message],
      (path) => chat.readAttachment(path),
      (_, { data, mediaType, filename }, { path }) => {
        const uri = `attachment:///${encodeURIComponent(filename ?? path)}`;
        return { type: 'resource', resource: { uri, mimeType: mediaType, blob: data } };
      },
    );
    for (const path of absent) {
      const place = `${key.chatId}/${path}`;
      if (warned.has(place)) continue;
      warned.add(place);
      console.warn(
        `Chat ${key.chatId}: attachment ${path} is not available on this host; the agent will not see it.`,
      );
    }
    if (malformed > 0) {
      console.warn(
        `Chat ${key.chatId}: ${malformed} malformed attachment row(s) omitted; the agent will not see them.`,
      );
    }
    const [materialized] = messages;
    return materialized?.role === 'user' ? materialized : message;
  }

  async function run(turn: Turn, driver: RunningTurn): Promise<TurnOutcome> {
    const { key, chat, placement } = turn;
    const { chatId, runId, attempt } = key;
    const agentId = agentIdOf(turn);
    const { signal } = driver;
    const requestId = `${runId}:${attempt}`;
    const { agent } = turn.configuration as OutsideAgentConfiguration;
    const cwd = placement?.root ?? workspaceRoot;

    const transcript = await chat.history();
    const record = lastRecordOf(transcript, agentId, deviceId);
    let latest = record;
    const storeMedia = createAcpMediaStore(workspaceRoot, chatId, options.openImageConverter);
    const append = async (bodies: Parameters<typeof chat.append>[0]) =>
      chat.append(await storeMedia(bodies));
    const marked = (session: Partial<AcpSessionRecord>): UserMessage => ({
      ...turn.message,
      metadata: {
        ...turn.message.metadata,
        qivInternal: { ...session, kind: 'external-agent', agentId, deviceId },
      },
    });
    const { id } = turn.message;
    const remember = (session: AcpSessionRecord) => {
      latest = session;
      return chat.append([
        { type: 'message.envelope-replaced', messageId: id, replacement: marked(session) },
      ]);
    };
    const isKnown = transcript.some((message) => message.id === id);
    await chat.append([
      isKnown
        ? { type: 'message.envelope-replaced', messageId: id, replacement: marked(record ?? {}) }
        : { type: 'message.appended', message: marked({}) },
    ]);

    const ask = ({ prompt, payload }: PermissionPrompt): Promise<PermissionResolution> => {
      const interruptId = createId();
      const answer = driver.expect(interruptId);
      const request = { prompt, payload, agentId };
      turn.report({ type: 'approvalRequested', interruptId, request });
      return answer;
    };
    await options.programsReady;
    const working: WorkingAgent = { adapter: agentNamed(agentId), cwd, chatId };
    const agreement = await agreements.reach(working, ask, signal);
    const { obeysProject } = agreement;
    let hasGranted = false;
    let isOpening = false;
    const seams: TurnSeams = {
      append,
      signal,
      publishLive: (event) => turn.publishLive({ ...event, chatId, runId }),
      async approve(request) {
        const resolution = await ask(request);
        hasGranted ||= isGrant(request, resolution);
        return resolution;
      },
      remember,
      questions: { chatId, store: options.questions },
      files: options.filesOf(cwd),
      useTools: (token) => mcp!.activate({ token, runId, chatId, signal }),
    };
    const capability = await mcp?.mint({ runId, chatId });
    const lend: LentTurn = {
      requestId,
      agentId,
      obeysProject,
      toolsToken: capability?.token,
      model: typeof agent['model'] === 'string' ? agent['model'] : undefined,
      configuration: configurationIn(agent),
      record,
      begin(input) {
        isOpening = input.opening !== undefined;
        return createCallbackLogic(seams, input, createId);
      },
      async prompt({ sessionId, first }) {
        const wasPrompted = record?.acpPromptedRequestId?.startsWith(`${runId}:`) ?? false;
        const isContinued = turn.mode === 'continue';
        const instructions =
          isOpening && !obeysProject ? await instructionBlocks(working, agreement) : [];
        if (isContinued && wasPrompted && !first) return [...goOn, ...instructions];
        const prompted: PromptedTurn = {
          agentId,
          message: await materializedTurn(turn),
          transcript,
          clientContext: {
            skills: (await options.skillsIn?.(cwd)) ?? [],
            ...(agent['clientContext'] as PromptedTurn['clientContext']),
          },
          snapshot: agent.snapshot as JsonObject | undefined,
        };
        const blocks = promptBlocksOf(prompted, first, handoffBlocks(prompted, sessionId));
        if (blocks) return [...(isContinued ? perhapsBegun : []), ...blocks, ...instructions];
        throw new CodedError('EXTERNAL_AGENT_CONTENT_UNSUPPORTED', 'This message is empty.');
      },
    };
    signal.throwIfAborted();
    const session = `${chatId}:${agentId}`;
    // A session that is open all the same is used up, knows only what the person has taken back, or obeys what has
    // changed.
    if (!record?.acpSessionId || openedWith.get(session) !== agreement.terms) pool.retire(session);
    openedWith.set(session, agreement.terms);
    driver.requestId = requestId;
    const outcome = await pool.run({
      key: session,
      chatId,
      cwd,
      capabilityExpiresAt: capability && Date.parse(capability.expiresAt),
      lend,
      requestId,
      at: now(),
    });
    if (latest && needsNewSession(outcome)) await remember({ ...latest, acpSessionId: '' });
    if (hasGranted) {
      // When that fails, the person is asked again.
      const renewed = await agreements.renew(agreement, working).catch(() => agreement);
      openedWith.set(session, renewed.terms);
    }
    return outcome;
  }

  async function closeChat(chatId: string): Promise<void> {
    const settled = await pool.closeChat(`close:${randomUuid()}`, chatId);
    if (settled.ok) return;
    throw new CodedError(settled.failure.code, settled.failure.message);
  }

  return {
    list: () => options.agents().map(({ id }) => id),
    async admit(configuration) {
      agentNamed((configuration as OutsideAgentConfiguration).agent.agentId);
      return {};
    },
    start(turn): TurnDriver {
      const driver = new RunningTurn(pool);
      run(turn, driver).then(
        (outcome) => turn.report(reportOf(outcome, driver.signal.aborted)),
        (error: unknown) => turn.report(reportOf(failed(error), driver.signal.aborted)),
      );
      return driver;
    },
    closeChat,
    close: () => pool.close(),
  };
}

/** The part of a turn that the agent host talks to. */
class RunningTurn implements TurnDriver {
  /** Known once the pool has the turn. */
  requestId: string | undefined;
  readonly #pool: SessionPool;
  readonly #ended = new AbortController();
  readonly #answers = new Map<string, (resolution: PermissionResolution) => void>();

  constructor(pool: SessionPool) {
    this.#pool = pool;
  }

  get signal(): AbortSignal {
    return this.#ended.signal;
  }

  /** The person's answer to a question. When the turn is stopped first, they have given none. */
  expect(interruptId: string): Promise<PermissionResolution> {
    if (this.signal.aborted) return Promise.resolve({ interruptId, outcome: 'cancelled' });
    const { promise, resolve } = Promise.withResolvers<PermissionResolution>();
    this.#answers.set(interruptId, resolve);
    return promise;
  }

  decide({ interruptId, outcome, optionId }: ApprovalResolution): void {
    const chosen = optionId === undefined ? {} : { optionId };
    this.#answers.get(interruptId)?.({ interruptId, outcome, ...chosen });
    this.#answers.delete(interruptId);
  }

  /** Does nothing: the agent host refuses to steer outside agents. */
  steer(): void {}

  abort(): void {
    this.#ended.abort();
    for (const [interruptId, answer] of this.#answers) {
      answer({ interruptId, outcome: 'cancelled' });
    }
    this.#answers.clear();
    if (this.requestId !== undefined) this.#pool.cancel(this.requestId);
  }

  kill(): void {
    if (this.requestId !== undefined) this.#pool.kill(this.requestId);
  }
}

const goOn: readonly ContentBlock[] = [
  { type: 'text', text: 'This turn was interrupted. Go on with it from where you were.' },
];

/** After a crash nobody knows how far the agent came, and what is done must not be done twice. */
const perhapsBegun: readonly ContentBlock[] = [
  {
    type: 'text',
    text: 'This turn was interrupted. What follows may be done in part already: look first, and do only what is left.',
  },
];

/** Whether the person has allowed something for good. */
function isGrant(
  { payload: { options } }: PermissionPrompt,
  { outcome, optionId }: PermissionResolution,
): boolean {
  const offered = Array.isArray(options) ? options.filter(isPlainRecord) : [];
  const chosen = offered.find((option) => option.optionId === optionId);
  return outcome === 'approved' && chosen?.kind === 'allow_always';
}

function agentIdOf({ configuration }: Turn): string {
  return (configuration as OutsideAgentConfiguration).agent.agentId;
}

/** Whether the agent can't go on in its session, as when the chat has become too long for it. */
function needsNewSession(outcome: TurnOutcome): boolean {
  const failure = outcome.ok ? undefined : outcome.failure.details?.['failure'];
  const actions = isPlainRecord(failure) ? failure.actions : undefined;
  return Array.isArray(actions) && actions.includes('new_session' satisfies FailureAction);
}

/** What the person has set for the agent, as the page sent it. */
function configurationIn({ configuration }: OutsideAgentConfiguration['agent']): Configuration {
  const entries = isPlainRecord(configuration) ? Object.entries(configuration) : [];
  return Object.fromEntries(
    entries.filter(([, value]) => typeof value === 'string' || typeof value === 'boolean'),
  ) as Configuration;
}

/** The application's tools as a session is given them. */
export function qivMcpServers(mcp: HostMcp | undefined, token: string) {
  const { url } = mcp ?? {};
  if (url === undefined) {
    const message = 'This Qiv Host is still starting its tool endpoint; try again in a moment.';
    throw new CodedError('EXTERNAL_AGENT_UNAVAILABLE', message);
  }
  const headers = [{ name: 'Authorization', value: `Bearer ${token}` }];
  return [{ type: 'http' as const, name: qivMcpServerName, url, headers }];
}

function failed(error: unknown): TurnOutcome {
  const { details } = Object(error) as { readonly details?: unknown };
  return {
    ok: false,
    failure: {
      code: codeOf(error) ?? 'EXTERNAL_AGENT_FAILED',
      message: messageOf(error),
      ...(isPlainRecord(details) && { details: details as JsonObject }),
    },
  };
}

function reportOf(outcome: TurnOutcome, isAborted: boolean): TurnReport {
  if (outcome.ok) {
    const { stopReason } = outcome;
    const isStopped = isAborted || stopReason === 'cancelled';
    return { type: 'agentEnded', outcome: isStopped ? 'aborted' : 'completed', stopReason };
  }
  const { failure } = outcome;
  return { type: 'agentEnded', outcome: isAborted ? 'aborted' : 'failed', failure };
}
