/*
 * Works out how a person can sign in to an agent, both as a list of offers to show and as a
 * process to start. The list merges the methods that the agent advertises with the adapter's own
 * login command. Two entries count as the same when their command lines are equal as text, which
 * works because both lines are quoted by the same function for the same platform.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import { agentEnvironment, programOf } from '../connection/adapter-process.ts';

/** How the person can sign in to the service of an agent. */
export interface LoginOffer {
  readonly kind: 'external-agent-login';
  readonly agentId: string;
  readonly authMethods: readonly {
    readonly id: string;
    readonly name: string;
    readonly description?: string;
    /** The command that signs in from a terminal. */
    readonly terminalCommand?: string;
  }[];
}

export interface LoginHost {
  readonly platform: NodeJS.Platform;
  /** The script runtime. */
  readonly executable: string;
}

export function loginOf(
  adapter: AcpAdapter,
  authMethods: readonly PlainRecord[],
  host: LoginHost = { platform: process.platform, executable: process.execPath },
): LoginOffer {
  const ownLine = cliLoginLine(adapter, host.platform);
  const advertised = authMethods.flatMap((method) => {
    const { id, name, description } = method;
    // An entry without a string id and name is dropped: flatMap flattens the empty array away.
    if (typeof id !== 'string' || typeof name !== 'string') return [];
    const terminalCommand = terminalCommandOf(adapter, method, host);
    return {
      id,
      name,
      ...(typeof description === 'string' && description && { description }),
      ...(terminalCommand !== undefined && { terminalCommand }),
    };
  });
  // The adapter's own command leads the list. If an advertised method has the line `x login`
  // already, that method is moved up with its id and name; otherwise a `cli-login` entry is made
  // for it.
  const first =
    ownLine === undefined
      ? undefined
      : (advertised.find(({ terminalCommand }) => terminalCommand === ownLine) ?? {
          id: 'cli-login',
          name: `Sign in to ${adapter.displayName}`,
          terminalCommand: ownLine,
        });
  // Compared by identity, so this drops just the entry that was moved up, and nothing when `first`
  // was made here or is undefined.
  const others = advertised.filter((method) => method !== first);
  return {
    kind: 'external-agent-login',
    agentId: adapter.id,
    authMethods: [...(first ? [first] : []), ...others],
  };
}

export interface LoginLaunch {
  readonly file: string;
  readonly args: readonly string[];
  readonly env: NodeJS.ProcessEnv;
  readonly commandLine: string;
}

/** How the agent's program is started to sign the person in. */
export function acpLoginLaunch(
  adapter: AcpAdapter,
  {
    environment = process.env,
    platform = process.platform,
  }: { readonly environment?: NodeJS.ProcessEnv; readonly platform?: NodeJS.Platform } = {},
): LoginLaunch | undefined {
  const { loginArgs, cli } = adapter;
  if (!loginArgs || cli === undefined) return undefined;
  const file = programOf(adapter, environment);
  if (file === undefined) return undefined;
  // A program found elsewhere than at the adapter's own path is passed on as a fallback, so that
  // the line shows its path and not the bare `cli` name. The check of `loginArgs` and `cli` above
  // is what permits the `!` after the call.
  const isKnown = file === adapter.executablePath;
  return {
    file,
    args: [...loginArgs],
    env: agentEnvironment(adapter, environment),
    commandLine: cliLoginLine(
      isKnown ? adapter : { ...adapter, executablePath: file, executableSource: 'fallback' },
      platform,
    )!,
  };
}

/** Programs on the PATH are named as people type them. */
function cliLoginLine(
  { cli, loginArgs, executablePath, executableSource }: AcpAdapter,
  platform: NodeJS.Platform,
): string | undefined {
  if (cli === undefined || !loginArgs) return undefined;
  const program = executableSource === 'fallback' ? executablePath! : cli;
  return commandLineOf([program, ...loginArgs], platform);
}

/** Some agents have the adapter itself sign the person in, when it is started in a terminal. */
function terminalCommandOf(
  adapter: AcpAdapter,
  { type, args, _meta }: PlainRecord,
  { platform, executable }: LoginHost,
): string | undefined {
  // A command told in the metadata wins over whatever `type` says. Without one, a method has a
  // command only if its type is `terminal`.
  const told = isPlainRecord(_meta) ? _meta['terminal-auth'] : undefined;
  if (isPlainRecord(told) && typeof told.command === 'string') {
    return commandLineOf([told.command, ...textsOf(told.args)], platform);
  }
  if (type !== 'terminal') return undefined;
  const { modulePath, cli, executablePath, executableSource, args: own = [] } = adapter;
  if (modulePath !== undefined) {
    return commandLineOf([executable, modulePath, ...textsOf(args)], platform);
  }
  if (cli === undefined) return undefined;
  const program = executableSource === 'fallback' ? executablePath! : cli;
  // Arguments of the method replace the adapter's own, they are not added to them.
  const further = textsOf(args);
  return commandLineOf([program, ...(further.length > 0 ? further : own)], platform);
}

/** The command line as a person can paste it: into PowerShell on Windows, elsewhere into any shell. */
function commandLineOf(words: readonly string[], platform: NodeJS.Platform): string {
  // An empty word fails this test too and becomes `''`, so it is not lost. In `it's` the quote is
  // closed, escaped and opened again: `'it'\''s'`.
  const isPlain = (word: string) => /^[\w@%+=:,./~-]+$/.test(word);
  if (platform !== 'win32') {
    return words
      .map((word) => (isPlain(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`))
      .join(' ');
  }
  const quoted = words.map((word) =>
    /^[\w@%+=:,./\\~-]+$/.test(word) ? word : `'${word.replaceAll("'", "''")}'`,
  );
  // PowerShell takes a quoted first word for a string, not a command, unless `&` calls it: `&
  // 'C:\Program Files\x.exe' login`.
  return quoted[0]!.startsWith("'") ? `& ${quoted.join(' ')}` : quoted.join(' ');
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}
