import { CodedError, recordDigestOf, sha256Hex, type JsonObject } from '@zorlen/core';
import { trustingDecisions, type ProjectDecisions } from '@zorlen/types';
import type { AcpAdapter } from '../agents/adapters.ts';
import type { ProjectSettings } from '../dialects/dialect.ts';
import { openDialect } from '../dialects/open-dialect.ts';
import { findAll, type SettingsFile } from './find.ts';
import { forgetMadeInstructions, madeInstructionsIn } from './made-instructions.ts';
import { toldFiles } from './told-lines.ts';

export interface WorkingAgent {
  readonly adapter: AcpAdapter;
  readonly cwd: string;
  readonly chatId: string;
}

/** How an agent works with the settings that a project has for it. */
export interface Agreement {
  readonly obeysProject: boolean;
  /** Equal for agreements under which one session can go on. */
  readonly terms: string;
  /** Stands for the settings less what the agent itself notes there. */
  readonly digestWithoutGrants: string;
  /** Instructions that the person hasn't read, so that no agent may be told them. */
  readonly unread: readonly string[];
}

type Ask = (question: {
  readonly prompt: string;
  readonly payload: JsonObject;
}) => Promise<{ readonly outcome: 'approved' | 'denied' | 'cancelled' }>;

const kind = trustingDecisions.agentSettings;

/**
 * Lets the person decide whether an agent obeys what stands in a project: such files may come from somebody else, and
 * agents run the commands in them without a question. A yes holds for the project until the files change, a no for the
 * chat, so that a new chat is the way back.
 */
export class SettingsAgreements {
  readonly #decisions: ProjectDecisions;

  constructor(decisions: ProjectDecisions) {
    this.#decisions = decisions;
  }

  /** Asks the person where they haven't decided on these very files. */
  async reach(agent: WorkingAgent, ask: Ask, signal: AbortSignal): Promise<Agreement> {
    // After an answer the files are read again, since they may have changed while the person thought.
    for (;;) {
      signal.throwIfAborted();
      const found = await this.#find(agent);
      const { settings, made, canIgnore } = found;
      const { yes, no } = keysOf(agent, found);
      const isAgreed = settings.length === 0 || (await this.#decisions.find(kind, yes));
      if (isAgreed && made.length === 0) return agreementOn(true, found);
      if (canIgnore && (await this.#decisions.find(kind, no))) return agreementOn(false, found);
      const { outcome } = await ask(await questionOn(found, agent.adapter));
      signal.throwIfAborted();
      if (outcome === 'approved') {
        await this.#decisions.record(kind, yes);
        await forgetMadeInstructions(this.#decisions, made);
      } else if (outcome === 'denied' && canIgnore) await this.#decisions.record(kind, no);
      else throw notStarted(agent.adapter);
    }
  }

  /**
   * Keeps an agreement when the agent has only noted what the person has allowed for good: they need not decide on it
   * twice.
   */
  async renew(agreement: Agreement, agent: WorkingAgent): Promise<Agreement> {
    const found = await this.#find(agent);
    if (found.digestWithoutGrants !== agreement.digestWithoutGrants) return agreement;
    const { yes, no } = keysOf(agent, found);
    await this.#decisions.record(kind, agreement.obeysProject ? yes : no);
    return agreementOn(agreement.obeysProject, found);
  }

  async #find({ adapter, cwd }: WorkingAgent): Promise<Found> {
    // An agent without settings of its own still starts Git.
    const projectSettings = openDialect(adapter).projectSettings ?? { files: [] };
    const { ofAgent, ofGit } = await findAll(cwd, projectSettings);
    const settings = [...ofGit, ...ofAgent];
    return {
      settings,
      made: await madeInstructionsIn(cwd, this.#decisions),
      // No agent can be kept from what Git runs.
      canIgnore: projectSettings.instructions !== undefined && ofGit.length === 0,
      ...digestsOf(settings, projectSettings),
    };
  }
}

interface Found extends Digests {
  readonly settings: readonly SettingsFile[];
  /** Instructions that a command has made, and nobody has read. */
  readonly made: readonly SettingsFile[];
  /** Whether the agent can work without all of this. */
  readonly canIgnore: boolean;
}

interface Digests {
  readonly digest: string;
  readonly digestWithoutGrants: string;
}

function agreementOn(
  obeysProject: boolean,
  { digest, digestWithoutGrants, made }: Found,
): Agreement {
  const unread = made.map(({ path }) => path);
  const terms = [obeysProject, digest, ...unread].join(' ');
  return { obeysProject, terms, digestWithoutGrants, unread };
}

function keysOf({ adapter, chatId }: WorkingAgent, { digest, made }: Found) {
  const yes = `${adapter.id} ${digest}`;
  return { yes, no: [yes, chatId, ...made.map(({ path }) => path)].join(' ') };
}

function digestsOf(files: readonly SettingsFile[], { withoutGrants }: ProjectSettings): Digests {
  const digestOf = (contents: readonly SettingsFile[]) =>
    recordDigestOf(contents.map(({ path, bytes }) => [path, sha256Hex(bytes)]));
  const others = files.map((file) => {
    const text = withoutGrants?.(file.path, new TextDecoder().decode(file.bytes));
    return text === undefined ? file : { ...file, bytes: new TextEncoder().encode(text) };
  });
  return {
    digest: digestOf(files),
    digestWithoutGrants: digestOf(others.filter(({ bytes }) => bytes.length > 0)),
  };
}

async function questionOn(
  { settings, made, canIgnore }: Found,
  { displayName }: AcpAdapter,
): Promise<Parameters<Ask>[0]> {
  return {
    prompt: `Let ${displayName} use this project’s settings?`,
    payload: {
      explanation: `${displayName} then runs what these files say, with your rights and without asking you. You are asked again when they change.`,
      files: (await toldFiles([...made, ...settings])) as unknown as JsonObject[],
      options: [
        { optionId: 'obey', name: 'Use them', kind: 'allow_always' },
        {
          optionId: 'ignore',
          name: canIgnore ? 'Work without them' : `Don’t start ${displayName}`,
          kind: 'reject_once',
        },
      ],
    },
  };
}

function notStarted({ displayName }: AcpAdapter): CodedError {
  const message = `${displayName} wasn’t started, because it would use this project’s settings. Resume to be asked again.`;
  return new CodedError('EXTERNAL_AGENT_SETTINGS_REFUSED', message);
}
