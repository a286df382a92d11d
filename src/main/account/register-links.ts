import { execFile } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';

const run = promisify(execFile);

/** Has the system open links that begin with "qiv:" by this copy of Qiv, for this person alone. */
export async function registerLinks(userData: string): Promise<void> {
  const command = [...ownProgram(), `--user-data=${userData}`]; // else another copy would take the link
  if (process.platform === 'win32') await registerClass(command);
  else if (process.platform !== 'darwin') await registerDesktopEntry(command);
  // On macOS the record of a packaged copy names the links, and nothing else can.
}

function ownProgram(): string[] {
  const { APPIMAGE: image } = process.env;
  return image ? [image] : [process.execPath, ...process.execArgv, process.argv[1]!];
}

async function registerDesktopEntry(command: readonly string[]): Promise<void> {
  const folder = join(
    process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share'),
    'applications',
  );
  const name = 'qiv-links.desktop';
  await mkdir(folder, { recursive: true });
  await writeFileAtomic(join(folder, name), desktopEntry(command));
  const scheme = 'x-scheme-handler/qiv';
  await run('xdg-mime', ['default', name, scheme]).catch(() => run('gio', ['mime', scheme, name]));
}

function desktopEntry(command: readonly string[]): string {
  return `[Desktop Entry]
Type=Application
Name=Qiv
NoDisplay=true
MimeType=x-scheme-handler/qiv;
Exec=${command.map(execArgument).join(' ')} %u
`;
}

/** Arguments are quoted only where they must be, since `xdg-open` splits them at each space by itself. */
function execArgument(text: string): string {
  const literal = text.replaceAll('%', '%%');
  if (/^[\w./:=,@%+-]+$/.test(literal)) return literal;
  // The file's own backslashes are read before those of the argument.
  return `"${literal.replaceAll(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`;
}

async function registerClass(command: readonly string[]): Promise<void> {
  const key = 'HKCU\\Software\\Classes\\qiv';
  const open = [...command, '%1'].map((text) => `"${text}"`).join(' '); // no path has quotation marks there
  await run('reg', ['add', key, '/ve', '/d', 'URL:Qiv', '/f']);
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', open, '/f']);
}
