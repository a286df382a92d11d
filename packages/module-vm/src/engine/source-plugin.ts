import { isUtf8 } from 'node:buffer';
import { isNotFoundError, messageOf } from '@zorlen/core';
import { instanceMark } from '@zorlen/runtime/bundling';
import type {
  OnLoadArgs,
  OnLoadResult,
  OnResolveArgs,
  OnResolveResult,
  PartialMessage,
  Plugin,
} from 'esbuild';
import { ForeignCodeError } from '../sources/foreign-code.ts';
import { loaderOf } from '../sources/intents.ts';
import type { FileSource, LoadableSource } from '../sources/source-resolution.ts';
import type { BundlerSourceSession } from '../sources/source-session.ts';
import { assetModuleOf, contentName } from './asset-modules.ts';

/**
 * What an import such as `./${name}.js` could mean, the engine looks up on the disk by itself. It does so in this folder,
 * where it finds next to nothing, rather than in whichever one the process was started.
 */
const patternFolder = import.meta.dirname;

/** This is the same whether there are such files or not: models must not find out the names of other people's files. */
export const patternRefusal = 'The name of a file in another folder has to be written out.';

/** The namespace of what `require` gets in place of the module that `import` gets; the intent follows. */
const contentNamespace = 'content-';

/** Stands for the model's entry: the engine takes the "*" in a file's own name for a pattern. */
export const entryName = 'model:entry';

/**
 * Lets the engine find and read all sources through the session. To detect what a model imports, the
 * contents of its other assets aren't needed.
 */
export function createSourcePlugin(session: BundlerSourceSession, detect = false): Plugin {
  return {
    name: 'model-sources',
    setup(build) {
      build.onResolve({ filter: new RegExp(`^${contentName}$`) }, ({ pluginData }) =>
        locate(pluginData as FileSource, true),
      );
      build.onResolve({ filter: /.*/ }, (args) => resolveInSession(session, args));
      build.onLoad({ filter: /.*/, namespace: 'external' }, requireExternal);
      build.onLoad({ filter: /.*/, namespace: 'missing' }, throwMissing);
      build.onLoad({ filter: /.*/, namespace: 'file' }, loadFoundByPattern);
      build.onLoad({ filter: /.*/ }, (args) => loadFromSession(session, args, detect));
    },
  };
}

export async function resolveInSession(
  session: BundlerSourceSession,
  { path, importer, namespace, kind, with: attributes, pluginData }: OnResolveArgs,
): Promise<OnResolveResult> {
  const required = kind === 'require-call';
  try {
    const resolution = await session.resolve({
      specifier: path === entryName ? session.entrySpecifier : path,
      importer,
      resolveDirectory: pluginData as string | undefined, // from the importer's load answer
      attributes,
      required,
    });
    switch (resolution.kind) {
      case 'external':
        return { path: resolution.specifier, namespace: 'external' };
      case 'unsupported':
        if (namespace === 'package' && (required || kind === 'dynamic-import')) {
          return { path, namespace: 'missing', pluginData: resolution.message };
        }
        return {
          errors: [{ text: resolution.message, detail: { package: resolution.issue } }],
        };
      default:
        return locate(resolution, required);
    }
  } catch (error) {
    return { errors: [tellFailure(`Failed to resolve '${path}'`, error)] };
  }
}

function tellFailure(what: string, error: unknown): PartialMessage {
  return error instanceof ForeignCodeError
    ? { text: error.message, detail: error.details }
    : { text: `${what}: ${messageOf(error)}` };
}

function locate(source: LoadableSource, required: boolean): OnResolveResult {
  const isContent = required && isAsset(source);
  return {
    path: source.id,
    namespace: isContent ? `${contentNamespace}${source.intent}` : source.kind,
    pluginData: source,
    ...(source.kind === 'project' && source.suffix && { suffix: instanceMark + source.suffix }),
  };
}

/** The model's code is the body of a function, which can import nothing by itself. */
function requireExternal({ path }: OnLoadArgs): OnLoadResult {
  const isProcess = /^(?:node:)?process$/.test(path); // the model has its own
  const module = isProcess ? 'process' : `process.getBuiltinModule(${JSON.stringify(path)})`;
  return { contents: `module.exports = ${module};` };
}

/** Packages try to load what they can do without, so what is missing is told only when they run. */
function throwMissing({ pluginData: message }: OnLoadArgs): OnLoadResult {
  return { contents: throwError(message as string) };
}

function throwError(message: string): string {
  const error = `Object.assign(new Error(${JSON.stringify(message)}), { code: 'MODULE_NOT_FOUND' })`;
  return `throw ${error};`;
}

function loadFoundByPattern({ path }: OnLoadArgs): OnLoadResult {
  return path.startsWith(patternFolder)
    ? { contents: throwError('Cannot find the module.') }
    : { errors: [{ text: patternRefusal }] };
}

async function loadFromSession(
  session: BundlerSourceSession,
  { path, namespace, pluginData }: OnLoadArgs,
  detect: boolean,
): Promise<OnLoadResult> {
  const source = pluginData as LoadableSource | undefined;
  if (!source) return { errors: [{ text: `Missing source resolution for '${path}'.` }] };
  const isData = 'intent' in source && (source.intent === 'text' || source.intent === 'bytes');
  if (detect && isData) return { contents: '' };
  try {
    const { contents, intent, resolveDirectory } = await session.load(source);
    const warnings = findLostLetters(source, contents);
    const assetModule =
      isAsset(source) &&
      tryAssetModule(source, contents as Uint8Array, namespace.startsWith(contentNamespace));
    if (assetModule) return { contents: assetModule, pluginData: source, warnings };
    return {
      contents: intent === 'script' ? withoutSourceMap(contents) : contents,
      loader: loaderOf(path, intent),
      resolveDir: patternFolder,
      pluginData: resolveDirectory,
      warnings,
    };
  } catch (error) {
    const isMissing = isNotFoundError(error);
    const cause = isMissing ? new Error(`The file "${path}" isn't in the project.`) : error;
    return { errors: [tellFailure(`Failed to load '${path}'`, cause)] };
  }
}

/** Sources that were warned of: the module of a large text loads its own source once more. */
const told = new WeakSet<LoadableSource>();

/** Tells a text in another encoding, but doesn't guess which: a wrong guess would silently make other letters of some. */
function findLostLetters(source: LoadableSource, contents: string | Uint8Array): PartialMessage[] {
  const isText = source.kind === 'project' && ['text', 'json'].includes(source.intent);
  if (!isText || told.has(source) || isUtf8(contents as Uint8Array)) return [];
  told.add(source);
  const advice = 'Save it as UTF-8 (in Excel: "CSV UTF-8").';
  return [{ text: `"${source.path}" isn't in UTF-8, and letters such as "ä" are lost. ${advice}` }];
}

/**
 * A script may name a source map, which in turn names sources. The engine would read both by itself, wherever on the disk
 * they are, and put them into the bundle's own map.
 */
function withoutSourceMap(script: string | Uint8Array): string {
  const text = typeof script === 'string' ? script : new TextDecoder().decode(script);
  return text.replaceAll(/(?<=\/[/*][#@] )sourceMappingURL=/g, 'sourceMappingUrl=');
}

/** Gives nothing for a JSON file with a fault, whose place the engine tells. */
function tryAssetModule(...asset: Parameters<typeof assetModuleOf>): string | undefined {
  try {
    return assetModuleOf(...asset);
  } catch {
    return undefined;
  }
}

function isAsset(source: LoadableSource): source is FileSource {
  return 'isAsset' in source && source.isAsset;
}
