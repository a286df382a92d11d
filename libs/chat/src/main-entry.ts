import { isPlainRecord, messageOf, type PlainRecord } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import {
  describeProjectManifestIssue,
  parseProjectManifestBytes,
  projectManifestPath,
} from '@zorlen/project';

export interface ManifestReading {
  /** The whole manifest. */
  readonly json: PlainRecord;
  readonly name: string;
  /** The path of the main model, if the manifest names one. */
  readonly main?: string;
}

/** What the project manifest says now; nothing when there is none. It fails when the file is no JSON. */
export async function readManifest(
  files: Pick<ToolFileSystem, 'exists' | 'readFile'>,
): Promise<ManifestReading | undefined> {
  if (!(await files.exists(projectManifestPath))) return undefined;
  const json: unknown = JSON.parse(await files.readFile(projectManifestPath));
  if (!isPlainRecord(json)) return undefined;
  const { entryPath } = recordAt(recordAt(json, 'assets'), 'main');
  return {
    json,
    name: typeof json['name'] === 'string' ? json['name'] : '',
    ...(typeof entryPath === 'string' && entryPath !== '' && { main: entryPath }),
  };
}

/** Why a manifest with this main entry may not be written, or nothing when it may. */
export function refusalOf(entryPath: string, manifestText: string): string | undefined {
  const read = parseProjectManifestBytes(new TextEncoder().encode(manifestText));
  if (read.success) return undefined;
  const lines = describeProjectManifestIssue(read.issue).join('; ');
  return `The main entry was not recorded: qiv.json is not a valid project manifest (${lines}); fix it and set assets.main.entryPath to ${JSON.stringify(entryPath)}.`;
}

/**
 * Makes a model the main one of a project that has none yet. Returns a sentence about it, if there is something to
 * tell. The model itself is written already, so no failure may look as if it weren't.
 */
export async function recordFirstModel(
  files: ToolFileSystem,
  entryPath: string,
): Promise<string | undefined> {
  try {
    const manifest = await readManifest(files);
    if (!manifest || manifest.main !== undefined) return undefined;
    const { json } = manifest;
    const assets = recordAt(json, 'assets');
    const main = { ...recordAt(assets, 'main'), entryPath };
    const text = `${JSON.stringify({ ...json, assets: { ...assets, main } }, null, 2)}\n`;
    const refusal = refusalOf(entryPath, text);
    if (refusal !== undefined) return refusal;
    await files.writeFile(projectManifestPath, text);
    return `It is the main model of the project now.`;
  } catch (error) {
    return `The main entry was not recorded: ${messageOf(error)}`;
  }
}

function recordAt(record: PlainRecord, key: string): PlainRecord {
  const value = record[key];
  return isPlainRecord(value) ? value : {};
}
