import { existsSync, readdirSync, statSync } from 'node:fs';
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path';
import { liesWithin, pathWithin, realPathOf } from '@zorlen/filesystem/location';

/** Hidden folders of the person's home in which each program has a folder of its own. */
const containers = ['.config', '.cache', '.local', '.local/share', '.local/state'];

/** What programs in "bin" read above it. Whatever else lies there may be the person's keys. */
const ofPrograms = ['bin', 'sbin', 'lib', 'lib64', 'libexec', 'share'];
const ofPython = ['pyvenv.cfg', 'ssl/cert.pem', 'ssl/cacert.pem'];
const ofHomebrew = ['Cellar', 'opt', 'etc/ca-certificates', 'etc/openssl@3'];
const ofAny = [...ofPrograms, ...ofPython, ...ofHomebrew];
const ofDotnet = ['host', 'packs', 'sdk', 'sdk-manifests', 'shared'];

/** Managers of versions and packages, which need all of their folder and keep nothing else there. */
const isManager =
  /^\.?(?:(?:cr|ex|go|j|lua|nod|php|pl|py|rb|swift|tf)env|asdf|bun|elan|mise|pixi|pnpm|proto|rvm|volta)$/;

/** Everything there can be read anyway, and has many links. */
const isOfSystem = /^\/(?:usr|bin|sbin|opt|nix)\//;

/**
 * What installed tools need, by a search path. Many programs have their "bin" where they also keep the person's
 * passwords and sessions, as in "~/.codex", so only what is known to hold programs is opened.
 */
export function toolchainFolders(searchPath: string, home: string): string[] {
  const homes = [home, realPathOf(home)];
  const files: string[] = [];
  const folders = new Set(
    searchPath.split(delimiter).filter((folder) => isAbsolute(folder) && existsSync(folder)),
  );
  for (const folder of folders) {
    folders.add(realPathOf(folder)); // is gone through as well
    for (const program of linkedFrom(folder)) {
      if (basename(dirname(program)) === 'bin') folders.add(dirname(program));
      else files.push(program);
    }
  }
  const needed = Array.from(folders, (folder) => {
    const root = homes.find((one) => liesWithin(folder, one));
    const way = root === undefined ? '' : pathWithin(root, folder)!;
    return way.startsWith('.') ? neededInHidden(root!, way) : neededElsewhere(folder);
  });
  const paths = [...new Set([...needed.flat(), ...files])].filter(
    (path) => existsSync(path) && !homes.some((one) => liesWithin(one, path)),
  );
  return paths.filter((path) => !paths.some((one) => one !== path && liesWithin(path, one)));
}

/** Where links to programs lead, as those of a Python that was made for one project. */
function linkedFrom(folder: string): string[] {
  if (isOfSystem.test(`${folder}/`) || isPackageFolder(folder)) return [];
  try {
    const links = readdirSync(folder, { withFileTypes: true }).filter((one) =>
      one.isSymbolicLink(),
    );
    return links
      .map(({ name }) => realPathOf(join(folder, name)))
      .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
  } catch {
    return [];
  }
}

function neededElsewhere(folder: string): string[] {
  const above = dirname(folder);
  if (isPackageFolder(folder)) return [above];
  // Other folders with a "bin" may be people's own, with their work in "share".
  const isForPrograms = ['conda-meta', 'pyvenv.cfg', 'Cellar'].some((name) =>
    existsSync(join(above, name)),
  );
  return [folder, ...(isForPrograms ? ofAny.map((name) => join(above, name)) : [])];
}

function neededInHidden(home: string, way: string): string[] {
  const folder = join(home, way);
  const above = dirname(folder);
  const own = ownFolderOn(way);
  const isBin = /^\.?bin$/.test(basename(way));
  if (isManager.test(basename(own))) return [join(home, own)];
  if (way === own && !isBin) {
    const beside = way === '.dotnet' ? ofDotnet : [];
    return [...programsIn(folder), ...beside.map((name) => join(folder, name))];
  }
  if (isPackageFolder(folder)) return [above];
  if (way === own || !isBin) return [folder]; // as "~/.local/bin"
  if (dirname(way) !== own) return [above]; // as "~/.nvm/versions/node/v26.0.0"
  return ofAny.map((name) => join(above, name));
}

/** The folder of one program on the way into a hidden folder of the home: "~/.codex" or "~/.config/yarn". */
function ownFolderOn(way: string): string {
  const names = way.split('/');
  const isContainer = (length: number) => containers.includes(names.slice(0, length).join('/'));
  let length = 1;
  while (isContainer(length) && length < names.length) length += 1;
  return names.slice(0, length).join('/');
}

function isPackageFolder(folder: string): boolean {
  return basename(folder) === '.bin' && basename(dirname(folder)) === 'node_modules';
}

/** For a folder that isn't only for programs, though they are looked for there. */
function programsIn(folder: string): string[] {
  try {
    return readdirSync(folder)
      .map((name) => join(folder, name))
      .filter((path) => {
        const stats = statSync(path, { throwIfNoEntry: false });
        return stats?.isFile() && (stats.mode & 0o111) !== 0;
      });
  } catch {
    return [];
  }
}
