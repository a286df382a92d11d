import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import type { AgentModel } from '../descriptors.ts';

/** A coding agent that Qiv knows how to start. */
export interface AcpAgentProfile {
  readonly id: string;
  readonly displayName: string;
  /** The maker's program. */
  readonly cli?: string;
  /** Arguments that make the program itself speak the protocol. Without them, the adapter package does. */
  readonly args?: readonly string[];
  readonly package?: string;
  readonly version?: string;
  /** The variable by which the adapter package learns where the program is. */
  readonly cliVariable?: string;
  /** What the adapter package is told by its environment. */
  readonly variables?: Readonly<Record<string, string>>;
  /**
   * The variable in which the program looks up the token for Qiv's tools. For those that get their tool servers as
   * arguments, which everybody on the computer can read.
   */
  readonly toolsTokenVariable?: string;
  /** For how many milliseconds the program waits for a tool. Without it, for as long as the tool takes. */
  readonly toolPatience?: number;
  /** Where the program may lie outside the PATH. "~" is the home folder, "*" any entry of a folder. */
  readonly fallbackExecutables?: Readonly<Partial<Record<NodeJS.Platform, readonly string[]>>>;
  /**
   * Where npm puts the program on Windows, seen from the folder with its own ".cmd", which nothing but a shell can
   * start. "*" is any entry of a folder.
   */
  readonly besideShim?: readonly string[];
  readonly minimumCliVersion?: string;
  /** Arguments that have the program sign the person in. */
  readonly loginArgs?: readonly string[];
  readonly defaultModePreference?: readonly string[];
  readonly models?: readonly AgentModel[];
  readonly defaultModel?: string;
  readonly thoughtLevel?: string;
  readonly configOptions?: readonly SessionConfigOption[];
  readonly installCommand?: ShellCommands;
  readonly updateCommand?: ShellCommands;
}

export interface ShellCommands {
  readonly posix: string;
  readonly windows: string;
}

const npm = (name: string): ShellCommands => ({
  posix: `npm install --global ${name}@latest`,
  windows: `npm install --global ${name}@latest`,
});

export const acpAgentProfiles: readonly AcpAgentProfile[] = [
  {
    id: 'codex',
    displayName: 'Codex',
    cli: 'codex',
    package: '@agentclientprotocol/codex-acp',
    version: '2.13.0',
    cliVariable: 'CODEX_PATH',
    variables: { CODEX_ACP_PROMPT_SUGGESTIONS: 'false' }, // each would cost the person tokens, and nobody shows it
    toolPatience: 300_000, // it takes no other from those who lend it their tools
    fallbackExecutables: {
      darwin: [
        '~/.codex/bin/codex',
        '/opt/homebrew/bin/codex',
        '/usr/local/bin/codex',
        '~/.nvm/versions/node/*/bin/codex',
      ],
      linux: ['~/.codex/bin/codex', '~/.local/bin/codex', '~/.nvm/versions/node/*/bin/codex'],
      win32: ['~/AppData/Local/Programs/codex/codex.exe', '~/.codex/bin/codex.exe'],
    },
    besideShim: [
      'node_modules/@openai/codex/node_modules/@openai/*/vendor/*/bin/codex.exe',
      'node_modules/@openai/*/vendor/*/bin/codex.exe',
    ],
    minimumCliVersion: '0.172.0', // for which the adapter was made
    loginArgs: ['login'],
    defaultModePreference: ['workspace-write', 'agent'], // edits here, and asks for all else
    installCommand: npm('@openai/codex'),
    updateCommand: npm('@openai/codex'),
  },
  {
    id: 'grok',
    displayName: 'Grok',
    cli: 'grok',
    args: ['agent', 'stdio'],
    fallbackExecutables: {
      darwin: ['~/.grok/bin/grok', '~/.local/bin/grok'],
      linux: ['~/.grok/bin/grok', '~/.local/bin/grok'],
      win32: ['~/.grok/bin/grok.exe'],
    },
    loginArgs: ['login'],
    defaultModePreference: ['ask'],
  },
  {
    id: 'claude',
    displayName: 'Claude',
    cli: 'claude',
    package: '@agentclientprotocol/claude-agent-acp',
    version: '0.49.0',
    cliVariable: 'CLAUDE_CODE_EXECUTABLE',
    toolsTokenVariable: 'QIV_TOOLS_TOKEN',
    fallbackExecutables: {
      darwin: ['~/.local/bin/claude', '~/.claude/local/claude', '/opt/homebrew/bin/claude'],
      linux: ['~/.local/bin/claude', '~/.claude/local/claude'],
      win32: ['~/.local/bin/claude.exe'],
    },
    besideShim: [
      'node_modules/@anthropic-ai/claude-code/node_modules/@anthropic-ai/*/claude.exe',
      'node_modules/@anthropic-ai/claude-code/bin/claude.exe',
    ],
    loginArgs: ['auth', 'login'],
    defaultModePreference: ['default'],
    installCommand: npm('@anthropic-ai/claude-code'),
    updateCommand: { posix: 'claude update', windows: 'claude update' },
  },
];
