/*
 * Carries a small record to a page as one command-line argument: a fixed prefix followed by JSON.
 * `writeBootstrap` makes it, and `readBootstrap` finds it by the prefix and checks each field, so
 * that a page can start with defaults.
 */
import { isPlainRecord } from '@zorlen/core';

/** What the main process tells every interface page before its scripts run. */
export interface BootstrapArgument {
  readonly env: Readonly<Record<string, string>>;
  /** The folder of the Home project. */
  readonly homeRoot: string;
  readonly runtimeKernelIds: readonly string[];
  readonly firstRun: boolean;
  readonly safeMode?: { readonly reason: 'requested' | 'unhealthy-launches' };
}

const bootstrapArgumentPrefix = '--qiv-bootstrap=';

export function writeBootstrap(bootstrap: BootstrapArgument): string {
  return bootstrapArgumentPrefix + JSON.stringify(bootstrap);
}

/** Reads the page's arguments; whatever is missing or unreadable there has its default. */
export function readBootstrap(argv: readonly string[]): BootstrapArgument {
  const { env, homeRoot, runtimeKernelIds, firstRun, safeMode } = recordIn(argv);
  const reason = isPlainRecord(safeMode) ? safeMode['reason'] : undefined;
  // Each field is judged by itself, but a list or `env` counts only as a whole: `["jscad", 1]`
  // gives an empty list. An unknown reason leaves `safeMode` out entirely.
  return {
    env:
      isPlainRecord(env) && Object.values(env).every(isText) ? (env as Record<string, string>) : {},
    homeRoot: isText(homeRoot) ? homeRoot : '',
    runtimeKernelIds:
      Array.isArray(runtimeKernelIds) && runtimeKernelIds.every(isText) ? runtimeKernelIds : [],
    firstRun: firstRun === true,
    ...((reason === 'requested' || reason === 'unhealthy-launches') && { safeMode: { reason } }),
  };
}

function recordIn(argv: readonly string[]): Record<string, unknown> {
  const argument = argv.find((text) => text.startsWith(bootstrapArgumentPrefix));
  try {
    // Without the argument, the empty text makes `JSON.parse` throw, which ends in the same empty
    // record as broken JSON.
    const value: unknown = JSON.parse(argument?.slice(bootstrapArgumentPrefix.length) ?? '');
    return isPlainRecord(value) ? value : {};
  } catch {
    return {};
  }
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
