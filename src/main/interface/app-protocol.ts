import { statSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import { assertRootedPath } from '@zorlen/core';
import type { Shell } from '@zorlen/desktop-shell';

/** The folder of the scripts whose names tell their content, so that browsers may keep them. */
export const hashedScripts = 'scripts';

export interface AppProtocolOptions {
  readonly shell: Pick<Shell, 'servePages'>;
  /** The folder of the built interface; its document is "index.html". */
  readonly clientRoot: string;
  readonly contentSecurityPolicy?: string;
  /** Lets pages measure their own scripts. */
  readonly jsProfiling?: boolean;
}

/** Serves the interface pages to the shell's windows. */
export function registerAppProtocol(options: AppProtocolOptions): Promise<{ origin: string }> {
  return options.shell.servePages({
    fileFor: (address) => resolveAppRequest(options.clientRoot, address),
    headers: (file) => headersOf(file, options),
  });
}

/**
 * The file that answers a path with its query. The interface's document answers every route, so that a
 * page can be loaded where it was; a missing script or image stays missing.
 */
export function resolveAppRequest(clientRoot: string, address: string): string | undefined {
  const path = rootedPathOf(address);
  if (path === undefined) return undefined;
  const file = join(clientRoot, path);
  if (isFile(file)) return file;
  return pinnedContentTypes.has(extensionOf(path)) ? undefined : join(clientRoot, 'index.html');
}

function rootedPathOf(address: string): string | undefined {
  const [path = ''] = address.split(/[?#]/, 1);
  try {
    return assertRootedPath(decodeURIComponent(path.slice(1)));
  } catch {
    return undefined; // it leads out of the folder, or no file has such a name
  }
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function headersOf(file: string, options: AppProtocolOptions): Record<string, string> {
  const extension = extensionOf(file);
  const contentType = pinnedContentTypes.get(extension);
  return {
    ...documentHeaders,
    ...(options.contentSecurityPolicy && {
      'content-security-policy': options.contentSecurityPolicy,
    }),
    ...(contentType && { 'content-type': contentType }),
    ...(dirname(file) === join(options.clientRoot, hashedScripts) && {
      'cache-control': 'max-age=31536000, immutable',
    }),
    ...(options.jsProfiling && extension === '.html' && { 'document-policy': 'js-profiling' }),
  };
}

function extensionOf(file: string): string {
  return extname(file).toLowerCase();
}

/**
 * What lets pages share memory with their workers. Not only documents need it: the script of a module
 * worker is refused without it.
 */
const documentHeaders = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'require-corp',
  'Cross-Origin-Resource-Policy': 'same-origin',
} as const;

/** The kinds of file that an interface is built of. */
const pinnedContentTypes: ReadonlyMap<string, string> = new Map([
  ['.html', 'text/html; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.mjs', 'text/javascript; charset=utf-8'],
  ['.css', 'text/css; charset=utf-8'],
  ['.json', 'application/json'],
  ['.map', 'application/json'],
  ['.wasm', 'application/wasm'],
  ['.svg', 'image/svg+xml'],
  ['.png', 'image/png'],
  ['.ico', 'image/x-icon'],
  ['.woff2', 'font/woff2'],
]);
