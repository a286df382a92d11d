import { mkdtempSync, realpathSync, symlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Confinement } from '../contract.ts';

/** What a confined utility is started with besides its own. */
interface ConfinedStart {
  readonly execArgv: readonly string[];
  readonly env: Readonly<Record<string, string>>;
  readonly temporary: string;
  /** Removes its temporary files, once it has ended. */
  tidy(): void;
}

/** Has Node.js hold a utility to its confinement. The folder is one where nobody minds one more. */
export function confine({ read, write, lent = {} }: Confinement, folder: string): ConfinedStart {
  const temporary = realpathSync.native(mkdtempSync(join(folder, 'files-')));
  const links = Object.keys(lent).flatMap((name) => {
    const link = join(temporary, name);
    try {
      symlinkSync(lent[name]!, link, 'junction'); // Windows lets everybody make these
      return [[name, link] as const];
    } catch {
      return [];
    }
  });
  return {
    execArgv: [
      '--permission',
      '--allow-worker',
      '--allow-net',
      // Some flags of V8 have it write files, and V8 asks nobody. Whoever changes one from here on ends the process.
      '--freeze-flags-after-init',
      ...[...read, temporary].map((path) => `--allow-fs-read=${path}`),
      ...[...write, temporary].map((path) => `--allow-fs-write=${path}`),
      // Node.js would warn of two of these flags, in front of everything that the process itself has to say.
      '--disable-warning=PERM0006',
      '--disable-warning=ExperimentalWarning',
    ],
    temporary,
    env: { TMPDIR: temporary, TEMP: temporary, TMP: temporary, ...Object.fromEntries(links) },
    tidy: () => void rm(temporary, { recursive: true, force: true }).catch(() => undefined),
  };
}
