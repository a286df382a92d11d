/*
 * Tells the session what is peculiar to Claude: which project files it obeys, how it names the
 * tools of Qiv's server, and how it words failures, permissions and usage limits. One constant
 * object serves all sessions, since nothing in it changes between calls. Its methods work from
 * their arguments alone, and give undefined or empty terms where Claude's own words are missing.
 */
import type { RequestPermissionRequest } from '@agentclientprotocol/sdk';
import { isPlainRecord, type JsonObject, type PlainRecord } from '@zorlen/core';
import type {
  AgentError,
  CallUpdate,
  Dialect,
  OpeningTurn,
  PermissionTerms,
  ServedCall,
  Stop,
  UsageLimit,
} from './dialect.ts';
import { servedName } from './served-name.ts';
import { usageLimitIn } from './usage-limit.ts';

export const openClaudeDialect = (): Dialect => claudeDialect;

/** Where Claude notes what the person has allowed for good. */
const notedGrants = '.claude/settings.local.json';

const skills = '.claude/skills/*/SKILL.md';

const claudeDialect: Dialect = {
  metadataKey: 'claudeCode',
  ownNotes: ['CLAUDE.md', 'CLAUDE.local.md'],

  projectSettings: {
    files: [
      '.mcp.json',
      '.claude/settings.json',
      notedGrants,
      '.claude/hooks',
      // These can bring hooks, permissions and commands of their own.
      '.claude/agents',
      '.claude/commands',
      skills,
    ],
    filesBelow: [skills],
    instructions: ['CLAUDE.md', '.claude/CLAUDE.md', 'CLAUDE.local.md'],
    withoutGrants: (path, text) => (path === notedGrants ? withoutPermissions(text) : undefined),
  },

  opening({ obeysProject }: OpeningTurn): JsonObject | undefined {
    // Without metadata Claude picks its setting sources itself; naming only "user" leaves the
    // project's settings out.
    if (obeysProject) return undefined;
    return { claudeCode: { options: { settingSources: ['user'] } } };
  },

  servedCall({ rawInput, _meta }: CallUpdate, serverName: string): ServedCall | undefined {
    const told = _meta?.['claudeCode'];
    const name = isPlainRecord(told) ? told.toolName : undefined;
    if (name === undefined) return undefined;
    const toolName = servedName(`mcp__${serverName}__`, name);
    return { toolName, arguments: rawInput, isEarly: true };
  },

  stopOf({ message, data }: AgentError): Stop | undefined {
    if (!isPlainRecord(data) || typeof data.errorKind !== 'string') return undefined;
    const title = message.replace(/^Internal error: /, '');
    // The same conversation would be too long again, so a new session is offered, not a retry.
    // "Internal error: Prompt is too long" loses its prefix first, since the pattern is tied to
    // the start.
    if (/^(?:prompt|conversation|context) (?:is )?too long/i.test(title)) {
      return { category: 'limit', title, actions: ['new_session'] };
    }
    const isLimit = ['rate_limit', 'billing_error'].includes(data.errorKind);
    return { category: isLimit ? 'limit' : 'service', title, actions: ['retry'] };
  },

  async permission({ toolCall: { title } }: RequestPermissionRequest): Promise<PermissionTerms> {
    // Claude has no other words for the tools of servers.
    if (!title?.startsWith('mcp__')) return {};
    // With the title "mcp__qiv__evaluate_model", an option "Allow all mcp__qiv__evaluate_model"
    // becomes "Allow this tool". Names without that phrase stay as they are.
    return { nameOf: ({ name }) => name.replace(`all ${title}`, 'this tool') };
  },

  limitIn: (metadata: PlainRecord): UsageLimit | undefined =>
    usageLimitIn(metadata['_claude/rateLimit']),
};

/** The settings less what may be done without asking, "" when there is nothing else. */
function withoutPermissions(text: string): string | undefined {
  try {
    const { permissions = {}, ...others } = JSON.parse(text) as PlainRecord;
    // Denials and other limits stay, as only these two keys widen what Claude may do. Empty lists
    // count as nothing, so {"permissions":{"allow":["Bash"],"deny":[]}} gives "".
    const { allow: _, additionalDirectories: _folders, ...limits } = permissions as PlainRecord;
    const left = Object.entries({ ...limits, ...others });
    const told = left.filter(([, value]) => !Array.isArray(value) || value.length > 0);
    return told.length > 0 ? JSON.stringify(told) : '';
  } catch {
    return undefined;
  }
}
