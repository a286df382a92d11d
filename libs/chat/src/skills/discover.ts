import { codeOf, isPlainRecord } from '@zorlen/core';
import { overlaySource } from './bundles.ts';
import type { SkillMetadata } from '../contract/skills.ts';
import { parseSkillFrontmatter, skillFileName } from './front-matter.ts';

/** What discovery reads with. */
export interface SkillFiles {
  listDirectory(folder: string): Promise<readonly SkillEntry[]>;
  readFile(path: string): Promise<Uint8Array>;
}

interface SkillEntry {
  readonly name: string;
  readonly isFolder: boolean;
  readonly provenance?: { readonly source: string };
}

export interface FolderSkills {
  readonly skills: readonly SkillMetadata[];
  /** The names of everything in the folder: a skill of the application under such a name isn't offered. */
  readonly occupiedNames: ReadonlySet<string>;
  /** Whether a file stands where the folder should be. */
  readonly blocked: boolean;
}

/** Finds the skills in a folder. Folders that can't be read, and files that are no skills, are passed over. */
export async function discoverFilesystemSkills(
  { listDirectory, readFile }: SkillFiles,
  folder: string,
  defaultSource: string,
): Promise<FolderSkills> {
  let entries: readonly SkillEntry[];
  try {
    entries = await listDirectory(folder);
  } catch (error) {
    return { skills: [], occupiedNames: new Set(), blocked: codeOf(error) === 'ENOTDIR' };
  }
  const own = entries.filter(({ provenance }) => provenance?.source !== overlaySource);
  const skills = await Promise.all(
    own.map(async ({ name, isFolder }) => {
      if (!isFolder) return [];
      const path = `${folder}/${name}`;
      const skillPath = `${path}/${skillFileName}`;
      const text = await readText(readFile, skillPath);
      const place = { source: defaultSource, path, skillPath };
      return (text !== undefined && parseSkillFrontmatter(text, skillPath, place)) || [];
    }),
  );
  return {
    skills: skills.flat(),
    occupiedNames: new Set(own.map(({ name }) => name)),
    blocked: false,
  };
}

/** What the skill store has installed, by slug. */
export interface SkillStoreManifest {
  readonly skills: Readonly<
    Record<
      string,
      { readonly status: string; readonly installedPath: string; readonly shadowPath?: string }
    >
  >;
}

export interface StoreSkill {
  readonly slug: string;
  readonly skillMarkdown: string;
}

/** Where the skill store records what it has installed. */
const skillStoreManifestPath = '.qiv/skill-store.json';

/** The skills of the store in whose place the project has others. */
export async function discoverQivStoreManifestSkills(
  { readFile }: Pick<SkillFiles, 'readFile'>,
  catalog: readonly StoreSkill[],
): Promise<SkillMetadata[]> {
  const manifest = manifestIn(await readText(readFile, skillStoreManifestPath));
  const found = await Promise.all(
    Object.entries(manifest?.skills ?? {}).map(async ([slug, installed]) => {
      if (!isPlainRecord(installed) || installed.status !== 'shadowed') return [];
      const skillPath = installed.shadowPath ?? installed.installedPath;
      if (typeof skillPath !== 'string') return [];
      const place = {
        source: 'qiv-store',
        path: skillPath.replace(`/${skillFileName}`, ''),
        skillPath,
      };
      const text = await readText(readFile, skillPath);
      if (text !== undefined) return parseSkillFrontmatter(text, skillPath, place) ?? [];
      const listed = catalog.find((skill) => skill.slug === slug);
      const resourceUri = `qiv-store:skills/${slug}/${skillFileName}`;
      return (
        (listed &&
          parseSkillFrontmatter(listed.skillMarkdown, skillPath, { ...place, resourceUri })) ??
        []
      );
    }),
  );
  return found.flat().map((skill) => ({ ...skill, source: 'qiv-store' }));
}

async function readText(
  readFile: SkillFiles['readFile'],
  path: string,
): Promise<string | undefined> {
  try {
    return new TextDecoder().decode(await readFile(path));
  } catch {
    return undefined;
  }
}

function manifestIn(text: string | undefined): SkillStoreManifest | undefined {
  try {
    const manifest: unknown = JSON.parse(text ?? 'null');
    const isManifest = isPlainRecord(manifest) && isPlainRecord(manifest.skills);
    return isManifest ? (manifest as unknown as SkillStoreManifest) : undefined;
  } catch {
    return undefined;
  }
}
