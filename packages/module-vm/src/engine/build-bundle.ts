import type { JsonObject } from '@zorlen/core';
import type { RegisteredModule, RequiredFiles } from '@zorlen/runtime';
import type { Message } from 'esbuild';
import type { BundlerSourceSession } from '../sources/source-session.ts';
import { isBuildFailure } from './bundler-issues.ts';
import { bannerName, createBannerPlugin } from './commonjs-banner.ts';
import { discardBundlerEngine, initializeBundlerEngine } from './engine.ts';
import { createReadingPlugin } from './reading-plugin.ts';
import { metaName, runnerEnd, runnerName, runnerPlugin, runnerStart } from './runner-plugin.ts';
import { createSourcePlugin, patternRefusal } from './source-plugin.ts';

export interface BuildRequest {
  readonly session: BundlerSourceSession;
  readonly modules: ReadonlyMap<string, RegisteredModule>;
  /** Names that the code finds without importing them. */
  readonly globals?: JsonObject | undefined;
  readonly requiredFiles?: RequiredFiles | undefined;
  /** Whether only the imports matter. */
  readonly detect?: boolean;
}

export interface BuiltBundle {
  readonly code: string;
  readonly sourceMap: string;
  readonly warnings: readonly Message[];
}

/** Fails with what is wrong with the sources, or when the engine doesn't work even after a new start. */
export async function buildBundle(request: BuildRequest): Promise<BuiltBundle> {
  try {
    return await runEngine(request);
  } catch (error) {
    if (isBuildFailure(error)) throw error;
    await discardBundlerEngine(); // its process may have been killed since the last bundle
    return runEngine(request);
  }
}

/**
 * The code is printed without comments and layout, and its source map apart from it: sources that differ in
 * nothing else give the same code.
 */
async function runEngine({
  session,
  modules,
  globals = {},
  requiredFiles,
  detect,
}: BuildRequest): Promise<BuiltBundle> {
  const engine = await initializeBundlerEngine();
  const { outputFiles, warnings } = await engine.build({
    entryPoints: [runnerName],
    banner: { js: runnerStart },
    footer: { js: runnerEnd },
    plugins: [
      runnerPlugin,
      createBannerPlugin(modules),
      ...(requiredFiles ? [createReadingPlugin(session, requiredFiles)] : []),
      createSourcePlugin(session, detect),
    ],
    inject: [bannerName],
    define: {
      'import.meta': metaName,
      ...Object.fromEntries(
        Object.entries(globals).map(([name, value]) => [name, JSON.stringify(value)]),
      ),
    },
    bundle: true,
    write: false,
    outfile: 'model.js',
    format: 'esm',
    target: 'es2024', // what the host's Node.js can't run yet is rewritten, decorators among it
    platform: 'neutral',
    jsx: 'automatic',
    charset: 'utf8',
    sourcemap: 'external',
    minifyWhitespace: true,
    legalComments: 'none',
    logLevel: 'silent',
  });
  refuseEmptyPatterns(warnings);
  const [sourceMap = '', code = ''] = outputFiles.map(({ text }) => text);
  return { code, sourceMap, warnings };
}

/** A pattern that leads to other folders fails as it does when it finds files there. */
function refuseEmptyPatterns(warnings: readonly Message[]): void {
  const refused = warnings.filter(({ id, text }) => id === 'empty-glob' && text.includes('..'));
  if (refused.length === 0) return;
  const errors = refused.map(({ location }) => ({ text: patternRefusal, location }));
  throw Object.assign(new Error(patternRefusal), { errors, warnings: [] });
}
