import { integrityToHex } from '@zorlen/verified-download/integrity';
import type { DependencyFile, DependencyOrigin } from '../contract.ts';
import {
  ManifestProblem,
  memberOf,
  readChoice,
  readList,
  readMembers,
  readPattern,
  readPositiveInteger,
  relativePath,
} from './values.ts';

// A raw file is written under its name, so a name has to be a safe path.
const fileName = { pattern: /^\w[\w.+-]*$/, description: 'a dependency file name' };
const sitePackages = /^(?:.+\/)?(?:lib\/python\d+\.\d+|Lib)\/site-packages$/;

export function readDependencyFile(value: unknown, field: string): DependencyFile {
  const members = readMembers(value, field, [
    'name',
    'integrity',
    'byteLength',
    'format',
    'origin',
    'destination',
    'stripComponents',
    'unpackedByteLength',
  ]);
  const at = (name: string) => memberOf(field, name);
  const { stripComponents, unpackedByteLength } = members;
  const name = readPattern(members.name, at('name'), fileName);
  const integrity = readIntegrity(members.integrity, at('integrity'));
  const byteLength = readPositiveInteger(members.byteLength, at('byteLength'));
  const format = readChoice(members.format, at('format'), ['raw', 'tar.gz', 'zip', 'wheel']);
  const origin = readOrigin(members.origin, at('origin'));
  const destination = readDestination(members.destination, at('destination'), format);
  if (stripComponents !== undefined) assertStrips(stripComponents, at('stripComponents'), format);
  return {
    name,
    integrity,
    byteLength,
    format,
    origin,
    destination,
    ...(stripComponents !== undefined && { stripComponents }),
    ...(unpackedByteLength !== undefined && {
      unpackedByteLength: readPositiveInteger(unpackedByteLength, at('unpackedByteLength')),
    }),
  };
}

function readIntegrity(value: unknown, field: string): string {
  try {
    if (typeof value === 'string' && integrityToHex(value)) return value;
  } catch {
    // told below
  }
  throw new ManifestProblem(field, 'must be a sha256, sha384 or sha512 SRI string');
}

type Format = DependencyFile['format'];

function readDestination(value: unknown, field: string, format: Format): string {
  if (format === 'raw' && value === '.') return '.';
  const path = relativePath(value, field);
  if (format !== 'wheel' || sitePackages.test(path)) return path;
  throw new ManifestProblem(
    field,
    `"${path}" is not a site-packages directory (<prefix>/lib/pythonX.Y/site-packages or <prefix>/Lib/site-packages)`,
  );
}

function assertStrips(value: unknown, field: string, format: Format): asserts value is number {
  if (format !== 'tar.gz' && format !== 'zip') {
    throw new ManifestProblem(field, 'applies only to tar.gz and zip dependency files');
  }
  if (!Number.isSafeInteger(value) || (value as number) < 0) {
    throw new ManifestProblem(field, 'must be a non-negative integer');
  }
}

export function readOrigin(value: unknown, field: string): DependencyOrigin {
  const at = (name: string) => memberOf(field, name);
  const kinds = ['url', 'packagePath', 'packageAsset'] as const;
  const kind = readChoice((value as { kind?: unknown } | null)?.kind, at('kind'), kinds);
  if (kind === 'url') {
    const { urls } = readMembers(value, field, ['kind', 'urls']);
    return { kind, urls: readList(urls, at('urls'), readUrl) };
  }
  if (kind === 'packagePath') {
    const { path } = readMembers(value, field, ['kind', 'path']);
    return { kind, path: relativePath(path, at('path')) };
  }
  const { specifier } = readMembers(value, field, ['kind', 'specifier']);
  if (typeof specifier === 'string' && specifier !== '') return { kind, specifier };
  throw new ManifestProblem(at('specifier'), 'must be a non-empty module specifier');
}

function readUrl(value: unknown, field: string): string {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url?.protocol === 'https:' && url.username === '' && url.password === '') {
    return value as string;
  }
  const text = `${JSON.stringify(value)} is not an https URL without credentials`;
  throw new ManifestProblem(field, text);
}
