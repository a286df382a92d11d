/*
 * Turns each call on the vault into one run of the `security` tool and reads the answer from its
 * exit status and output. Facts travel in the item's comment, as prefixed base64url JSON, so they
 * can be read back without asking for the secret. The runner is passed in, which lets tests stand
 * in for the tool.
 */
import { execFile } from 'node:child_process';
import { checkedFacts, checkedName, SecretVaultError, type SecretVault } from './vault.ts';

/** Runs the `security` tool of macOS. */
export type SecurityTool = (call: {
  readonly args: readonly string[];
  readonly stdin?: string;
}) => Promise<{ readonly exitCode: number; readonly stdout: string }>;

const ITEM_NOT_FOUND = 44;
const MAX_LINE = 4096; // what the tool reads as one command
const COMMENT_PREFIX = 'qiv1:';

/** Keeps secrets in the keychain of the person who is logged in. */
export function createKeychainSecretVaultWith(
  run: SecurityTool,
  { service: givenService = 'com.zorlen.qiv' }: { readonly service?: string } = {},
): SecretVault {
  const service = checkedName(givenService);

  /** The tool's output; nothing when there is no such item. */
  const ask = async (call: Parameters<SecurityTool>[0]): Promise<string | undefined> => {
    const { exitCode, stdout } = await run(call);
    if (exitCode === 0) return stdout;
    if (exitCode === ITEM_NOT_FOUND) return undefined;
    const message = `The keychain can’t be used: its tool ended with status ${exitCode}.`;
    throw new SecretVaultError('unavailable', message);
  };
  // The name is checked here, before the tool runs. Since it can hold neither spaces nor quotes,
  // it may stand unquoted in the line that write builds.
  const itemOf = (name: string) => ['-s', service, '-a', checkedName(name)];

  return {
    kind: 'keychain',
    async read(name) {
      const output = await ask({ args: ['find-generic-password', ...itemOf(name), '-w'] });
      // One newline at the end is taken off: "code\n" gives "code".
      return output?.replace(/\n$/, '');
    },
    async facts(name) {
      // Without `-w` the tool prints the attributes but not the secret.
      const output = await ask({ args: ['find-generic-password', ...itemOf(name)] });
      return output === undefined ? undefined : factsIn(output);
    },
    async write(name, secret, { label, facts }) {
      // The label stands between double quotes in a command line: a quote or backslash would break
      // out of them, and a newline would end the command.
      if (/["\\\p{Cc}]/u.test(label)) {
        throw new SecretVaultError('unsupported', 'This label can’t be kept in the keychain.');
      }
      const comment = Buffer.from(JSON.stringify(checkedFacts(facts))).toString('base64url');
      const line = [
        'add-generic-password',
        '-U',
        ...itemOf(name),
        `-l "${label}"`,
        `-j "${COMMENT_PREFIX}${comment}"`,
        // Others can read a program's arguments, but not what it is told.
        `-X ${Buffer.from(secret).toString('hex')}`,
      ].join(' ');
      // Hex takes two characters for each byte of the secret; the 1 is for the newline that ends
      // the command.
      if (line.length + 1 > MAX_LINE) {
        throw new SecretVaultError('unsupported', 'The secret is too long for the keychain.');
      }
      if ((await ask({ args: ['-i'], stdin: `${line}\n` })) === undefined) {
        throw new SecretVaultError('unavailable', 'The keychain didn’t keep the secret.');
      }
    },
    async remove(name) {
      return (await ask({ args: ['delete-generic-password', ...itemOf(name)] })) !== undefined;
    },
  };
}

/** The item's comment stands among its attributes, as `"icmt"<blob>="qiv1:…"`. */
function factsIn(output: string) {
  const [, encoded] = /"icmt"<blob>="qiv1:([A-Za-z0-9_-]*)"/.exec(output) ?? [];
  // The item is there but carries no comment of this form, so it has no facts rather than being
  // unknown.
  if (encoded === undefined) return Object.freeze({});
  return checkedFacts(JSON.parse(Buffer.from(encoded, 'base64url').toString()));
}

export const runSecurityTool: SecurityTool = ({ args, stdin }) =>
  new Promise((resolve) => {
    const child = execFile('/usr/bin/security', args, (error, stdout) => {
      // The code is a number only if the tool ran and ended by itself. A tool that couldn't start
      // or was killed gives -1, which `ask` reports as unavailable.
      const exitCode = error ? (typeof error.code === 'number' ? error.code : -1) : 0;
      resolve({ exitCode, stdout });
    });
    // A tool that ends before it has read its input makes this stream fail, and an error event
    // without a listener would bring the process down.
    child.stdin?.on('error', () => undefined);
    child.stdin?.end(stdin);
  });
