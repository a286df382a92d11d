import type { PreparationRefusal } from '../contract.ts';

interface FailedProgram {
  readonly package: string;
  /** What the program wrote to its error output. */
  readonly output: string;
  readonly attemptId: string;
}

// Linux's loader and Python's, then that of macOS. A library of the closure itself stands there with its path.
const missingLibrary = [
  /(?:^|[\s:])([\w+.-]+\.so(?:\.\d+)*): cannot open shared object file/m,
  /Library not loaded: (\/(?:usr|System)\/\S+)/,
];

/** Why a package can't run here, when its program has missed a library that the system should have. */
export function systemLibraryRefusal({
  package: owner,
  output,
  attemptId,
}: FailedProgram): ({ status: 'blocked'; attemptId: string } & PreparationRefusal) | undefined {
  const library = missingLibrary.map((pattern) => pattern.exec(output)?.[1]).find(Boolean);
  if (library === undefined) return undefined;
  const message = `${owner} needs the system library ${library}, which this computer lacks. Install it with the system's package manager, then prepare again.`;
  const reason = 'missing-system-library';
  return { status: 'blocked', attemptId, reason, message, detail: { library } };
}
