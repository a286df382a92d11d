import type { LoadedKernel } from './kernel-binding.ts';

/**
 * The kernel that a script is written for: the one whose library it imports, else the one that recognises it.
 * Of several, it is the one that its name stands for.
 */
export function kernelOfScript(
  source: string,
  kernels: readonly LoadedKernel[],
  named: LoadedKernel,
): LoadedKernel | undefined {
  const imported = importedNames(source);
  const importing = kernels.filter(({ entry: { scripts } }) =>
    imported.some((name) => scripts && `${name}/`.startsWith(`${scripts.library}/`)),
  );
  if (importing.length > 0) return importing.includes(named) ? named : importing[0];
  return kernels.find(({ entry: { scripts } }) => scripts?.recognise?.(source));
}

/** Comments and texts are taken as a whole, since they may speak of imports; one without an end takes the rest. */
const tokens =
  /\/\/.*|\/\*[^]*?(?:\*\/|$)|\b(?:from|import|require)\s*\(?\s*(["'`])(?<name>[^"'`\n]+)\1|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|`(?:\\[^]|[^`\\])*(?:`|$)/g;

function importedNames(source: string): string[] {
  return Array.from(source.matchAll(tokens), ({ groups }) => groups?.['name'] ?? '');
}
