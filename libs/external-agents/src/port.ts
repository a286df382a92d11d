import type { ContentBlock } from '@agentclientprotocol/sdk';
import type { OpenImageConverter } from '@zorlen/agent-host';
import type {
  OutsideAgentConfiguration,
  Turn,
  TurnDriver,
  TurnEngine,
  TurnReport,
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
import { createAttachedFiles } from './attached-files.ts';
import type { FrameTap } from './connection/adapter-process.ts';
import type { FailureAction } from './dialects/dialect.ts';
import { createAcpMediaStore } from './media.ts';
import { SessionPool } from './pool.ts';
import { SettingsAgreements, type WorkingAgent } from './project-settings/agreements.ts';
import type { PermissionPrompt, PermissionResolution } from './projection/tool-calls.ts';
import { handoffBlocks, instructionBlocks, promptBlocksOf, type PromptedTurn } from './prompt.ts';
import type { SessionFiles } from './requests/text-files.ts';
import { RunningTurn } from './running-turn.ts';
import type { LentTurn, TurnOutcome } from './session/actor.ts';
import { recordTurn } from './session/record-turn.ts';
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
    /** For how many milliseconds the agent waits for a tool. */
    readonly patience?: number | undefined;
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
  const withAttachedFiles = createAttachedFiles();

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
      const { adapter, shownToken } = withToolsToken(agentNamed(agentId), toolsToken);
      return openAcpSession(
        {
          adapter,
          cwd,
          obeysProject,
          createId,
          now,
          onFrame: options.onFrame,
          environment: options.environment,
          mcpServers: shownToken === undefined ? [] : qivMcpServers(mcp, shownToken),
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

  async function promptedTurnOf(
    turn: Turn,
    transcript: PromptedTurn['transcript'],
    cwd: string,
  ): Promise<PromptedTurn> {
    const { agent } = turn.configuration as OutsideAgentConfiguration;
    return {
      agentId: agent.agentId,
      message: await withAttachedFiles(turn),
      transcript,
      clientContext: {
        skills: (await options.skillsIn?.(cwd)) ?? [],
        ...(agent['clientContext'] as PromptedTurn['clientContext']),
      },
      snapshot: agent.snapshot as JsonObject | undefined,
      ownBranch: turn.placement?.branch,
    };
  }

  async function run(turn: Turn, driver: RunningTurn): Promise<TurnOutcome> {
    const { chat, placement } = turn;
    const { chatId, runId, attempt } = turn.key;
    const { agent } = turn.configuration as OutsideAgentConfiguration;
    const { agentId } = agent;
    const { signal } = driver;
    const requestId = `${runId}:${attempt}`;
    const cwd = placement?.root ?? workspaceRoot;

    const sessions = await recordTurn(turn, { agentId, deviceId });
    const { transcript, record } = sessions;
    await options.programsReady;
    const ask = ({ prompt, payload }: PermissionPrompt) => driver.ask({ prompt, payload, agentId });
    const adapter = agentNamed(agentId);
    const working: WorkingAgent = { adapter, cwd, chatId };
    const agreement = await agreements.reach(working, ask, signal);
    const { obeysProject } = agreement;

    let hasGranted = false;
    const storeMedia = createAcpMediaStore(workspaceRoot, chatId, options.openImageConverter);
    const seams: TurnSeams = {
      append: async (bodies) => chat.append(await storeMedia(bodies)),
      signal,
      publishLive: (event) => turn.publishLive({ ...event, chatId, runId }),
      noteChanges: (paths, edits) => void placement?.noteChanges?.(paths, edits),
      async approve(request) {
        const resolution = await ask(request);
        hasGranted ||= isGrant(request, resolution);
        return resolution;
      },
      remember: sessions.remember,
      questions: { chatId, store: options.questions },
      files: options.filesOf(cwd),
      useTools: (token) =>
        mcp!.activate({ token, runId, chatId, signal, patience: adapter.toolPatience }),
    };
    const capability = await mcp?.mint({ runId, chatId });
    let isOpening = false;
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
        const prompted = await promptedTurnOf(turn, transcript, cwd);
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
    if (needsNewSession(outcome)) await sessions.giveUp();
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
      const driver = new RunningTurn(pool, turn.report, createId);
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

/** Keeps the token out of the arguments of agents that look it up in their environment. */
function withToolsToken(
  adapter: AcpAdapter,
  token: string | undefined,
): { readonly adapter: AcpAdapter; readonly shownToken: string | undefined } {
  const { toolsTokenVariable: name, variables } = adapter;
  if (name === undefined || token === undefined) return { adapter, shownToken: token };
  return {
    adapter: { ...adapter, variables: { ...variables, [name]: token } },
    shownToken: `\${${name}}`,
  };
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
