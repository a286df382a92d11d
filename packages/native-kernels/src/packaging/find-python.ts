// Finds the Python of this computer that programs can be packed from, and what they miss here.

import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { missingSandboxPackages, wayToInstall } from '@zorlen/contained-processes';
import { z } from 'zod';
import type { PreparationRefusal } from '../contract.ts';

const run = promisify(execFile);

/** What models of a kind need beside their own library. */
export interface PythonNeeds {
  /** What messages call the models, such as "Models in Python". */
  readonly models: string;
  /** The minor versions of Python 3 that the library is made for. */
  readonly oldest: number;
  readonly newest: number;
  /** Shared libraries of the system, each with the package that Debian and its relatives have it in. */
  readonly libraries: Readonly<Record<string, string>>;
}

const folder = '/usr/bin'; // a Python that the person has made for a project may be gone tomorrow

const question = `
import importlib.util, json, sys
lacking = []
try:
    import ctypes
except ImportError:
    lacking = sys.argv[1:]
for name in [] if lacking else sys.argv[1:]:
    try:
        ctypes.CDLL(name)
    except OSError:
        lacking.append(name)
print(json.dumps({
    "minor": sys.version_info.minor,
    "hasPip": importlib.util.find_spec("pip") is not None,
    "lacking": lacking,
}))`;

const answerSchema = z.object({
  minor: z.int(),
  hasPip: z.boolean(),
  lacking: z.array(z.string()),
});

/** Gives the path of a Python with all that is needed, or tells what has to be installed. */
export async function findPython(
  needs: PythonNeeds,
  folders: readonly string[] = [folder],
): Promise<{ readonly python: string } | { readonly refusal: PreparationRefusal }> {
  const { models, oldest, newest, libraries } = needs;
  const names = ['python3'];
  for (let minor = newest; minor >= oldest; minor -= 1) names.push(`python3.${minor}`);
  let wanted = ['python3-pip'];
  let found: (z.infer<typeof answerSchema> & { readonly python: string }) | undefined;
  for (const python of folders.flatMap((one) => names.map((name) => join(one, name)))) {
    const answer = await ask(python, Object.keys(libraries));
    if (!answer) continue;
    if (answer.minor < oldest) wanted = [`python3.${oldest}`, 'python3-pip'];
    else if (answer.minor > newest) wanted = [`python3.${newest}`, 'python3-pip'];
    else if (!found?.hasPip) found = { ...answer, python };
    if (found?.hasPip) break;
  }

  const missing: string[] = [];
  const packages: string[] = [];
  const miss = (name: string, ...brought: readonly string[]) => {
    missing.push(name);
    packages.push(...brought);
  };
  if (!found?.hasPip) {
    miss(`Python 3.${oldest} to 3.${newest} with pip`, ...(found ? ['python3-pip'] : wanted));
  }
  for (const name of found?.lacking ?? []) miss(name, libraries[name]!);
  for (const name of await missingSandboxPackages()) miss(name, name);
  if (found && missing.length === 0) return { python: found.python };

  const list = new Intl.ListFormat('en').format(missing);
  return {
    refusal: {
      reason: 'missing-system-library',
      message: `${models} need ${list}. ${await wayToInstall(packages)}`,
      detail: { missing },
    },
  };
}

async function ask(python: string, libraries: readonly string[]) {
  try {
    const { stdout } = await run(python, ['-I', '-c', question, ...libraries]);
    return answerSchema.parse(JSON.parse(stdout));
  } catch {
    return undefined; // it isn't there, or is no Python that could be used
  }
}
