import type { Loader } from 'esbuild';
import { initializeBundlerEngine, type BundlerEngine } from '../engine/engine.ts';

/**
 * Exports those of the names that the code defines at its top level without exporting them, so that a
 * script needs no module syntax. Code without any is given back as it is.
 */
export async function addAutomaticExports(
  code: string,
  names: readonly string[],
  loader: Loader = 'js',
): Promise<string> {
  const mentioned = names.filter((name) => unexportedDefinitionOf(name).test(code));
  if (mentioned.length === 0) return code;

  const engine = await initializeBundlerEngine();
  const filterAccepted = async (candidates: readonly string[], statementOf: StatementOf) => {
    const accepted = await Promise.all(
      candidates.map((name) => isAccepted(engine, code, statementOf(name), loader)),
    );
    return candidates.filter((_, index) => accepted[index]);
  };

  // A default export counts as that of "main".
  const hidden = await filterAccepted(
    mentioned,
    (name) => `export{${name === 'main' ? 'main,main as default' : name}};`,
  );
  if (hidden.length === 0) return code;
  const exportList = `export { ${hidden.join(', ')} };`;

  // The list turns a CommonJS script into a module, which would lose what the script itself exports.
  const others = names.filter((name) => !hidden.includes(name) && code.includes(name));
  const assigned = /\bexports\b/.test(code) ? await filterAccepted(others, exportAssigned) : [];
  return `${[code, exportList, ...assigned.map(exportAssigned)].join('\n')}\n`;
}

type StatementOf = (name: string) => string;

function exportAssigned(name: string): string {
  return `const __assigned_${name}=module.exports.${name};export{__assigned_${name} as ${name}};`;
}

/** A sieve that most modules don't pass. It also finds comments, strings and inner functions. */
function unexportedDefinitionOf(name: string): RegExp {
  const word = `\\s+${RegExp.escape(name)}(?![\\w$])\\s*`;
  return new RegExp(
    `(?<!\\bexport\\s+(?:default\\s+)?(?:async\\s+)?)\\b(?:function${word}[<(]|(?:const|let|var)${word}[=:])`,
  );
}

/**
 * Whether the engine, which knows scopes, lets the code end with an export. It refuses to when the name isn't
 * defined at the top level or is exported already, or leaves the export out, as it does in TypeScript.
 */
async function isAccepted(
  engine: BundlerEngine,
  code: string,
  statement: string,
  loader: Loader,
): Promise<boolean> {
  try {
    const tried = await engine.transform(`${code}\n${statement}`, {
      loader,
      minifyWhitespace: true,
      logLevel: 'silent',
    });
    return tried.code.trimEnd().endsWith(statement);
  } catch {
    return false; // other faults of the code are told when it is bundled
  }
}
