import { homedir } from 'node:os';
import { isAbsolute } from 'node:path';
import { realpath, stat } from 'node:fs/promises';
import type { ShellInput } from '@zorlen/chat';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';
import { shellBaselineDenied, systemRoots } from '../grant/baseline.ts';

export type RequestedAccess = Record<'read' | 'write' | 'domains', string[]>;

export type AccessCheck =
  | { readonly status: 'allowed'; readonly access: RequestedAccess }
  | { readonly status: 'refused'; readonly message: string };

type Asked = { readonly [Key in keyof RequestedAccess]?: readonly string[] | undefined };

/**
 * Checks what a command asks for besides the project, and tells where it really lies: the person has to be shown the
 * folders that are opened, not links to them.
 */
export async function checkAccess(
  { read = [], write = [], domains = [] }: Asked | Pick<ShellInput, keyof RequestedAccess>,
  ownFolders: readonly string[],
  checkout: string,
): Promise<AccessCheck> {
  const access: RequestedAccess = { read: [], write: [], domains: [] };
  for (const [kind, paths] of [
    ['read', read],
    ['write', write],
  ] as const) {
    for (const path of paths) {
      const found = await locate(path, kind, ownFolders);
      if ('message' in found) return { status: 'refused', message: found.message };
      // What lies there is open already, or closed for a reason. Other commands could also put a link in its place.
      if (liesWithin(found.path, checkout)) continue;
      if (!access[kind].includes(found.path)) access[kind].push(found.path);
    }
  }
  for (const domain of domains) {
    const name = domain.toLowerCase();
    if (!/^(?:\*\.)?(?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)+[a-z][a-z0-9-]*$/.test(name)) {
      return { status: 'refused', message: `${domain} is not the name of a host.` };
    }
    if (!access.domains.includes(name)) access.domains.push(name);
  }
  return { status: 'allowed', access };
}

async function locate(
  path: string,
  kind: 'read' | 'write',
  ownFolders: readonly string[],
): Promise<{ readonly path: string } | { readonly message: string }> {
  if (!isAbsolute(path) || path.includes('\0')) return { message: `${path} is no absolute path.` };
  const found = await realpath(path).catch(() => undefined);
  if (found !== undefined && /[\x00-\x1f\x7f]/.test(found)) {
    return { message: `${JSON.stringify(path)} has a name that people can't be shown.` };
  }
  if (found === undefined) return { message: `${path} does not exist.` };
  if (kind === 'write' && !(await stat(found)).isDirectory()) {
    return { message: `${path} is not a folder. Ask for the folder that holds it.` };
  }
  const home = homedir();
  const { platform, env } = process;
  const isSystemRoot = systemRoots(platform, home, env).some(
    (root) => found === root || found === realPathOf(root), // "/lib" is a link, and Windows writes its names in any case
  );
  if (isSystemRoot || liesWithin(realPathOf(home), found)) {
    return { message: `${path} holds far more than one command needs. Ask for a folder in it.` };
  }
  const isClosed = [...shellBaselineDenied(platform, home, env), ...ownFolders]
    .flatMap((closed) => [closed, realPathOf(closed)]) // "~/.ssh" may lead to where people keep their settings
    .some((closed) => liesWithin(found, closed));
  return isClosed ? { message: `${path} is closed to all commands.` } : { path: found };
}
