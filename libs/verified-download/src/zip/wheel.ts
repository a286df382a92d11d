/*
 * Unpacks a Python wheel and sorts its files by where they get installed. The name of the one
 * `.dist-info` folder leads to RECORD, whose rows are read into a map by path. Each member is then
 * checked against its row under the path it has in the archive, and only afterwards moved to its
 * installed path. The first failure rejects the whole wheel, so no partial result gets out.
 */
import { hash } from 'node:crypto';
import { refused } from '../archive-error.ts';
import { parseCsv } from './csv.ts';
import { readZipEntries, type ZipEntry, type ZipOptions } from './entries.ts';

type WheelLimits = Pick<ZipOptions, 'maximumEntries' | 'maximumUnpackedBytes'>;

export interface WheelContent {
  /** What goes to the folder of installed packages. */
  readonly entries: readonly ZipEntry[];
  /** What goes to the folder that the interpreter is installed in, such as programs. */
  readonly data: readonly ZipEntry[];
}

/** The files of a Python wheel, each checked against the list that the wheel has of itself. */
export async function readWheel(archive: Uint8Array, limits: WheelLimits): Promise<WheelContent> {
  const { entries: members } = await readZipEntries(archive, limits);
  const { stem, distribution } = distributionInfo(members);
  const recordPath = `${stem}.dist-info/RECORD`;
  const record = members.find(({ path }) => path === recordPath);
  if (!record) throw refused('malformed', `Wheel has no ${recordPath}.`, recordPath);
  const rows = readRecord(new TextDecoder().decode(record.bytes), recordPath);
  // These may lack a row, but a row with a hash is refused.
  const unhashed = [recordPath, `${recordPath}.jws`, `${recordPath}.p7s`]; // signatures can't list themselves

  const entries: ZipEntry[] = [];
  const data: ZipEntry[] = [];
  for (const member of members) {
    const { path, bytes } = member;
    checkMember({ name: path, bytes, row: rows.get(path), unhashed: unhashed.includes(path) });
    // 'solid-1.0.data/scripts/run' splits into the data folder, 'scripts' and ['run'], and ends as
    // 'bin/run' in `data`. A purelib file just loses its first two folders and joins the entries.
    const [top, scheme, ...rest] = path.split('/');
    if (top !== `${stem}.data`) {
      entries.push(member);
    } else if (scheme === 'purelib' || scheme === 'platlib') {
      entries.push({ ...member, path: rest.join('/') });
    } else {
      const folder = dataFolders(distribution).get(scheme ?? '');
      // The scheme 'data' has an empty list, which is still truthy, so its files land directly in
      // the interpreter's folder. An unknown scheme gives undefined, as does a file that is named
      // like the data folder itself.
      if (!folder || rest.length === 0) {
        throw refused('malformed', `Wheel member '${path}' belongs to no known folder.`, path);
      }
      data.push({ ...member, path: [...folder, ...rest].join('/') });
    }
  }
  return { entries, data };
}

/** Where installers put the rest of a wheel's data folder, below the interpreter's. */
function dataFolders(distribution: string): ReadonlyMap<string, readonly string[]> {
  return new Map([
    ['data', []],
    ['scripts', ['bin']],
    ['headers', ['include', distribution]],
  ]);
}

/**
 * Finds the stem that RECORD and the data folder are named by: 'solid-1.0.dist-info' gives the
 * stem 'solid-1.0', the distribution 'solid' and the version '1.0'.
 */
function distributionInfo(members: readonly ZipEntry[]) {
  const suffix = '.dist-info';
  const folders = new Set(members.map(({ path }) => path.split('/')[0]!));
  const stems = [...folders]
    .filter((folder) => folder.endsWith(suffix))
    .map((folder) => folder.slice(0, -suffix.length));
  const [stem = ''] = stems;
  const dash = stem.indexOf('-');
  // A dash at -1 means no version, at 0 no name. 'solid.dist-info' is thus refused although one
  // folder was found.
  if (stems.length !== 1 || dash < 1) {
    const message = `Wheel must contain exactly one '<name>-<version>.dist-info' directory; found ${stems.length}.`;
    throw refused('malformed', message);
  }
  return { stem, distribution: stem.slice(0, dash), version: stem.slice(dash + 1) };
}

interface RecordRow {
  readonly hash: string;
  readonly size: string;
}

function readRecord(text: string, recordPath: string): Map<string, RecordRow> {
  const rows = new Map<string, RecordRow>();
  for (const cells of parseCsv(text)) {
    // Missing cells become '', so a row with a path alone is accepted here and left to
    // `checkMember` to judge.
    const [path = '', hash = '', size = ''] = cells;
    if (path === '' || cells.length > 3) {
      const message = `${recordPath} has a malformed row: ${JSON.stringify(cells)}.`;
      throw refused('malformed', message, recordPath);
    }
    if (rows.has(path)) {
      throw refused('malformed', `${recordPath} lists '${path}' twice.`, recordPath);
    }
    rows.set(path, { hash, size });
  }
  return rows;
}

interface WheelMember {
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly row: RecordRow | undefined;
  readonly unhashed: boolean;
}

function checkMember({ name, bytes, row, unhashed }: WheelMember): void {
  const mismatch = (message: string) => refused('malformed', message, name);
  if (unhashed) {
    if (!row?.hash) return;
    throw mismatch(`RECORD hashes '${name}', which must be listed without a hash.`);
  }
  // Covers both a missing row and a row with an empty hash.
  if (!row?.hash) throw mismatch(`Wheel member '${name}' has no hashed RECORD row.`);
  // Without a match the empty array leaves `algorithm` undefined. Padding fails the pattern,
  // because '=' is not among the characters of a digest.
  const [, algorithm, digest] = /^(sha256|sha384|sha512)=([\w-]+)$/.exec(row.hash) ?? [];
  if (!algorithm) {
    throw mismatch(
      `RECORD row for '${name}' has '${row.hash}', not a sha256/384/512 base64url hash without padding.`,
    );
  }
  if (hash(algorithm, bytes, 'base64url') !== digest) {
    throw mismatch(`Wheel member '${name}' does not match its RECORD hash.`);
  }
  // The size is optional. It is compared as text, so '04' would not match 4 bytes.
  if (row.size !== '' && row.size !== String(bytes.length)) {
    throw mismatch(`Wheel member '${name}' does not match its RECORD size.`);
  }
}
