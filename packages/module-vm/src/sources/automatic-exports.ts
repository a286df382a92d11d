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
  const accepted = await Promise.all(
    mentioned.map((name) => canBeExported(engine, code, name, loader)),
  );
  const hidden = mentioned.filter((_, index) => accepted[index]);
  return hidden.length === 0 ? code : `${code}\nexport { ${hidden.join(', ')} };\n`;
}

/** A sieve that most modules don't pass. It also finds comments, strings and inner functions. */
function unexportedDefinitionOf(name: string): RegExp {
  const word = `\\s+${RegExp.escape(name)}(?![\\w$])\\s*`;
  return new RegExp(
    `(?<!\\bexport\\s+(?:default\\s+)?(?:async\\s+)?)\\b(?:function${word}\\(|(?:const|let|var)${word}[=:])`,
  );
}

/**
 * Whether the engine, which knows scopes, exports the name. It refuses to when the name isn't defined at
 * the top level or is exported already, or leaves the export out, as it does in TypeScript. A default
 * export counts as that of "main".
 */
async function canBeExported(
  engine: BundlerEngine,
  code: string,
  name: string,
  loader: Loader,
): Promise<boolean> {
  const statement = `export{${name === 'main' ? 'main,main as default' : name}};`;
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
