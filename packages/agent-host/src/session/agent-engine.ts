import type { ProviderFacingTool, SkillMetadata, ToolRegistry } from '@zorlen/chat/contract';
import { CodedError } from '@zorlen/core';
import { realPathOf } from '@zorlen/filesystem/location';
import type { ProjectDecisions } from '@zorlen/types';
import { RefusedAttachments } from '../context/refused-attachments.ts';
import type { Turn, TurnEngine } from '../contract/turn-engine.ts';
import { resolveDeployment, runTransportOf } from '../gateway/deployment.ts';
import type { ModelGatewayTransport } from '../gateway/model-request.ts';
import { ApprovalNotes } from './approval-notes.ts';
import { systemClock, type SessionClock } from './next-within.ts';
import { ReadablePictures } from './readable-pictures.ts';
import { systemPromptFor } from './texts/system-prompt.ts';

export interface AgentEngineOptions {
  /** The way to the models, looked up for each turn. Nothing when no gateway is set. */
  readonly transport: () => ModelGatewayTransport | undefined;
  /** The application's version. */
  readonly release: string;
  /** All tools that there are, in the order in which models are told of them. */
  readonly definitions: readonly ProviderFacingTool[];
  /** Whether a tool can work now. It is asked at the beginning of each turn, which offers the others to no model. */
  readonly isUsable?: (toolName: string) => boolean;
  /** Runs the tools for turns that work in the project folder itself. */
  readonly tools: ToolRegistry;
  /** The project folder. Whole paths that lead into it are known by it. */
  readonly workspaceRoot?: string;
  /** The skills that the agent can read where the run works. */
  readonly skillsFor?: (runId: string) => Promise<readonly SkillMetadata[]>;
  /** Keeps what tools have asked, and the person's answers. */
  readonly decisions: ProjectDecisions;
  /**
   * Known on this computer alone. It signs what chats keep for models and nobody else, so that nothing of the kind is
   * taken from chats that others have written.
   */
  readonly secret: string;
  /** Without it, pictures are sent as they are stored. */
  readonly toJpeg?: (webp: Uint8Array) => Promise<Uint8Array>;
  readonly clock?: SessionClock;
}

const loadSession = () => import('./session.ts'); // the agent loop loads slowly

/** Runs turns with Qiv's own agent. */
export function createAgentEngine(options: AgentEngineOptions): TurnEngine<ToolRegistry> {
  const { transport: currentTransport, release, definitions, tools, skillsFor, clock } = options;
  const { isUsable = () => true } = options;
  const requireTransport = (): ModelGatewayTransport => {
    const transport = currentTransport();
    if (transport) return transport;
    const message = 'No model can be asked yet. Choose “Provider …” below your message.';
    throw new CodedError('MODEL_GATEWAY_MISSING', message);
  };
  const approvals = new ApprovalNotes(options.decisions);
  const refusals = new RefusedAttachments();
  const pictures = new ReadablePictures(options.toJpeg);
  return {
    async prepare() {
      await loadSession();
    },
    async answerApproval(answered) {
      const { toolName, payload } = answered.asked;
      const note = await approvals.noteAnswer(answered);
      if (!note || toolName === undefined) return;
      const { chatId, resolution } = note;
      await tools.answerApproval?.({ chatId, toolName, payload, resolution });
    },
    settleCalls: async (calls, needed, signal) => {
      const { funding = { type: 'unfunded' } } = currentTransport() ?? {};
      const { findSettledInvocations, resolveInvocations } =
        await import('./paid-call-recovery.ts');
      return needed === 'all'
        ? resolveInvocations(calls, funding, { clock: clock ?? systemClock, signal })
        : findSettledInvocations(calls, funding);
    },
    async admit() {
      const { deployment, funding } = requireTransport();
      if (!deployment) return { billingMode: funding?.type ?? 'unfunded' };
      const billingMode = await resolveDeployment(deployment.ask);
      return billingMode === 'unknown' ? {} : { billingMode };
    },
    async start(turn: Turn<ToolRegistry>) {
      const transport = runTransportOf(requireTransport(), turn.billingMode);
      const { AgentSession } = await loadSession();
      const session = new AgentSession({
        turn,
        transport,
        release,
        systemPromptFor,
        registry: turn.placement?.tools ?? tools,
        folders: [turn.placement?.root, options.workspaceRoot].flatMap((folder) =>
          folder === undefined ? [] : [folder, realPathOf(folder)],
        ),
        definitions: definitions.map(({ toolName: name, schema: inputSchema, ...tool }) => {
          return { name, inputSchema, ...tool, isUsable: isUsable(name) };
        }),
        approvals,
        secret: options.secret,
        refusals,
        pictures,
        skills: async () => (await skillsFor?.(turn.key.runId)) ?? [],
        ...(clock && { clock }),
      });
      const run = async (): Promise<void> => {
        turn.report({ type: 'agentEnded', ...(await session.run()) });
      };
      void run();
      return {
        steer: (commandId, message) => session.steer(commandId, message),
        abort: (reason) => session.abort(reason),
        decide: () => undefined, // approvals pause the run, and are answered when it is resumed
      };
    },
  };
}
