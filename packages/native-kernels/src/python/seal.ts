/*
 * Builds the step that finishes an unpacked closure. It compiles the modules in the sandbox,
 * checks that only bytecode was added, then imports the named modules once with a scratch folder
 * to write to. The step gives undefined on success and reasons when a system library explains a
 * failed import; for other failed runs it throws.
 */
import { mkdtemp, readdir, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { PreparationError, type SealInput, type SealStep } from '../contract.ts';
import { systemLibraryRefusal } from '../preparation/system-library.ts';
import { launchIndexPath, receiptPath } from '../store/layout.ts';
import type { NativeCommandResult } from '../sandbox/contained.ts';
import { pythonPath, type PythonWorkerRecord } from './worker-options.ts';

export interface PythonSealOptions {
  readonly worker: PythonWorkerRecord;
  /** Without compiled modules each start takes longer. */
  readonly compileall?: boolean;
  /** Modules that must load on this computer. */
  readonly selfTestImports: readonly string[];
}

const reportedCharacters = 4000;

/** Compiles the modules of what was unpacked, and loads them once: the last moment at which a fault costs nothing. */
export function sealPythonClosure({
  worker: { kernelId, kernelName },
  compileall = true,
  selfTestImports,
}: PythonSealOptions): SealStep {
  return async (input) => {
    const { runInNativeSandbox } = await import('../sandbox/contained.ts'); // a start needs none of it
    const { package: owner, dependency, signal } = input;
    // Links are resolved first, and this one spelling then serves the sandbox paths, the
    // compiler's options and the search for strays.
    const root = await realpath(input.root);
    const python = join(root, ...pythonPath.split('/'));
    if (compileall) {
      const outcome = await runInNativeSandbox({
        executablePath: python,
        arguments: compileArguments(root, input),
        readablePaths: [root],
        writablePath: root,
        workingDirectory: root,
        commandId: `${kernelName} compileall#${dependency}`,
        signal,
      });
      if (outcome.exitCode !== 0) {
        const said = tailOf(outcome.stdout + outcome.stderr);
        refuse(`Compiling the ${owner} closure's bytecode exited ${endOf(outcome)}: ${said}`);
      }
      // Replaces the root in the input by the resolved one, so the check walks the same folder
      // that was compiled.
      await assertOnlyBytecodeAdded({ ...input, root });
    }

    // `['a', 'b']` becomes `import a, b`. At least one name is needed, since a bare `import` is a
    // syntax error.
    const statement = `import ${selfTestImports.join(', ')}`;
    const scratch = await mkdtemp(join(await realpath(tmpdir()), `qiv-${kernelId}-seal-`));
    try {
      const outcome = await runInNativeSandbox({
        executablePath: python,
        arguments: ['-I', '-B', '-c', statement],
        readablePaths: [root],
        writablePath: scratch,
        workingDirectory: scratch,
        commandId: `${kernelName} self-test#${dependency}`,
        signal,
      });
      if (outcome.exitCode === 0) {
        // Checked again because the imports ran code of the closure; without `compileall` this is
        // the only check.
        await assertOnlyBytecodeAdded({ ...input, root });
        return undefined;
      }
      const refusal = systemLibraryRefusal({
        package: owner,
        output: outcome.stderr,
        attemptId: '',
      });
      if (refusal) {
        // The caller gets only the reasons: the status and the attempt ID are taken out of the
        // refusal.
        const { status: _status, attemptId: _attemptId, ...reasons } = refusal;
        return reasons;
      }
      return refuse(
        `The ${owner} closure does not import on this host (${statement} exited ${endOf(outcome)}): ${tailOf(outcome.stderr)}`,
      );
    } finally {
      await rm(scratch, { recursive: true, force: true });
    }
  };
}

/** The compiled modules name their sources as they lie in the closure, wherever that is. */
function compileArguments(root: string, { files }: Pick<SealInput, 'files'>): string[] {
  // With `unchecked-hash` Python loads the bytecode without comparing it to the source, so changed
  // file times do not matter. `-f` compiles even what seems up to date.
  const options = ['-q', '-f', '-j', '1', '-o', '0', '--invalidation-mode', 'unchecked-hash'];
  // Sources whose bytecode came with the closure are skipped, so that compiling does not overwrite
  // listed files. The paths are escaped because a dot or plus sign in them would otherwise act as
  // a pattern.
  const shipped = shippedBytecodeSources(files).map((path) => RegExp.escape(`${root}/${path}`));
  const skipped = shipped.length > 0 ? ['-x', `(?:${shipped.join('|')})$`] : [];
  return ['-I', '-B', '-m', 'compileall', ...options, '-s', root, '-e', root, ...skipped, root];
}

/**
 * `lib/__pycache__/a.cpython-312.opt-1.pyc` gives the folder `lib/` and the name `a`, and so the
 * source `lib/a.py`. The folder is absent for a `__pycache__` at the root.
 */
const compiledModule = /^(.*\/)?__pycache__\/([^/]+)\.cpython-\d+(?:\.opt-\d)?\.pyc$/;

function shippedBytecodeSources(files: SealInput['files']): string[] {
  const sources = files.flatMap(({ path }) => {
    const [, folder = '', name] = compiledModule.exec(path) ?? [];
    return name === undefined ? [] : [`${folder}${name}.py`];
  });
  // The plain and the `opt-1` bytecode of one module lead to the same source, which is needed
  // once.
  return [...new Set(sources)];
}

/**
 * Every entry that is not a directory must be listed in the input, belong to the store, or have
 * the name of a compiled module. Anything else throws, with at most five strays named in sorted
 * order. Paths are brought to forward slashes first, as the listed ones are written.
 */
export async function assertOnlyBytecodeAdded({
  package: owner,
  root,
  files,
}: Pick<SealInput, 'package' | 'root' | 'files'>): Promise<void> {
  // The store's own files are there when a closure is repaired.
  const known = new Set([receiptPath, launchIndexPath, ...files.map(({ path }) => path)]);
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  const strays = entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(root, join(entry.parentPath, entry.name)).split(sep).join('/'))
    .filter((path) => !known.has(path) && !compiledModule.test(path))
    .toSorted();
  if (strays.length === 0) return;
  refuse(
    `Compiling the ${owner} closure left files that are not bytecode: ${strays.slice(0, 5).join(', ')}. Nothing was sealed.`,
  );
}

function refuse(message: string): never {
  throw new PreparationError('EXTRACTION_REFUSED', message);
}

/**
 * Prefers the exit code, and names the signal when the command was killed and so has none.
 */
function endOf({ exitCode, signal }: NativeCommandResult): string | number {
  return exitCode ?? signal ?? 'without a status';
}

/**
 * Keeps the end rather than the beginning, because a Python traceback closes with the error
 * itself.
 */
function tailOf(text: string): string {
  return text.trim().slice(-reportedCharacters);
}
