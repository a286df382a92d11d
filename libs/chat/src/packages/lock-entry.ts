import { isPlainRecord, type PlainRecord } from '@zorlen/core';

/** One version of a package, as package-lock.json records it. */
export interface LockEntry extends LockFlags {
  /** The package's own name, where it is installed under another one. */
  readonly name?: string;
  readonly version?: string;
  /** The address of its archive. */
  readonly resolved?: string;
  readonly integrity?: string;
  readonly dependencies?: PlainRecord;
  readonly optionalDependencies?: PlainRecord;
  readonly peerDependencies?: PlainRecord;
  readonly peerDependenciesMeta?: PlainRecord;
  readonly engines?: PlainRecord;
  readonly bin?: PlainRecord;
  readonly license?: string;
  readonly os?: readonly string[];
  readonly cpu?: readonly string[];
  readonly hasInstallScript?: true;
  /** Whether it is a link to a folder of the project, which `resolved` names. */
  readonly link?: boolean;
}

/** What a package is there for. Each flag is present only when it holds. */
export interface LockFlags {
  readonly dev?: true;
  readonly optional?: true;
  readonly devOptional?: true;
  readonly peer?: true;
}

const integrityForm = /^sha(?:1|256|384|512)-[A-Za-z\d+/]+={0,2}$/;

const installScripts = ['preinstall', 'install', 'postinstall'];

export interface VersionRequest {
  readonly name: string;
  readonly version: string;
  /** Packages are fetched from the registry itself and nowhere else. */
  readonly isRegistryAddress: (address: string) => boolean;
}

/** The entry of a version, out of what the registry tells of it; nothing when that can't be relied on. */
export function versionEntry(
  document: unknown,
  { name, version, isRegistryAddress }: VersionRequest,
): LockEntry | undefined {
  if (!isPlainRecord(document) || document['name'] !== name || document['version'] !== version) {
    return undefined;
  }
  const { dist, license, scripts } = document;
  if (!isPlainRecord(dist)) return undefined;
  const { tarball: resolved } = dist;
  const integrity = dist['integrity'] ?? integrityOfShasum(dist['shasum']);
  if (typeof resolved !== 'string' || !isRegistryAddress(resolved)) return undefined;
  if (typeof integrity !== 'string' || !integrityForm.test(integrity)) return undefined;

  const licenseName = isPlainRecord(license) ? license['type'] : license;
  const runsScripts =
    document['hasInstallScript'] === true ||
    (isPlainRecord(scripts) && installScripts.some((script) => Object.hasOwn(scripts, script)));
  return withoutAbsent({
    version,
    resolved,
    integrity,
    dependencies: filled(document['dependencies']),
    optionalDependencies: filled(document['optionalDependencies']),
    peerDependencies: filled(document['peerDependencies']),
    peerDependenciesMeta: filled(peersMeta(document['peerDependenciesMeta'])),
    engines: filled(document['engines']),
    bin: filled(commandsOf(document['bin'], name)),
    license: typeof licenseName === 'string' ? licenseName : undefined,
    os: texts(document['os']),
    cpu: texts(document['cpu']),
    hasInstallScript: runsScripts || undefined,
  });
}

/** What the lock repeats of the manifest. A lock that doesn't match is an old one. */
export function rootEntry(manifest: PlainRecord): PlainRecord {
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
  return withoutAbsent({
    name: text(manifest['name']),
    version: text(manifest['version']),
    workspaces: manifest['workspaces'], // npm takes the lock of such a project only with them
    dependencies: filled(manifest['dependencies']),
    devDependencies: filled(manifest['devDependencies']),
    optionalDependencies: filled(manifest['optionalDependencies']),
  });
}

function integrityOfShasum(shasum: unknown): string | undefined {
  if (typeof shasum !== 'string' || !/^[\da-f]{40}$/i.test(shasum)) return undefined;
  return `sha1-${Buffer.from(shasum, 'hex').toString('base64')}`;
}

function peersMeta(meta: unknown): PlainRecord {
  if (!isPlainRecord(meta)) return {};
  return Object.fromEntries(
    Object.entries(meta).map(([peer, flags]) => {
      const isOptional = isPlainRecord(flags) && flags['optional'] === true;
      return [peer, isOptional ? { optional: true } : {}];
    }),
  );
}

/** A single command may be told by its file alone; then it has the package's name. */
function commandsOf(bin: unknown, name: string): PlainRecord {
  const commands =
    typeof bin === 'string'
      ? { [name.slice(name.indexOf('/') + 1)]: bin }
      : isPlainRecord(bin)
        ? bin
        : {};
  return Object.fromEntries(
    Object.entries(commands).flatMap(([command, file]) =>
      typeof file === 'string' ? [[command, file.replace(/^(?:\.\/)+/, '')]] : [],
    ),
  );
}

function filled(value: unknown): PlainRecord | undefined {
  return isPlainRecord(value) && Object.keys(value).length > 0 ? value : undefined;
}

function texts(value: unknown): string[] | undefined {
  const list = [value].flat().filter((item) => typeof item === 'string');
  return list.length > 0 ? list : undefined;
}

type Present<Fields> = { [Field in keyof Fields]?: Exclude<Fields[Field], undefined> };

function withoutAbsent<Fields extends object>(fields: Fields): Present<Fields> {
  const present = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(present) as Present<Fields>;
}
