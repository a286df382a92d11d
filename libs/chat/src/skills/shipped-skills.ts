/*
 * Reads the skills in the folder "system" beside this module and offers them in two forms: as
 * descriptions made from their front matter, and as an overlay that shows their files in a
 * project. Each subfolder is one skill, whose name serves as its slug. The digests and sizes are
 * taken once, while the overlay reads most contents from disk again when they are asked for.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { canonicalJson, sha256Hex } from '@zorlen/core';
import type { ViewOverlay } from '@zorlen/filesystem';
import {
  createSkillBundleOverlay,
  createSkillBundleRegistry,
  type SkillResource,
  type SystemSkillBundle,
} from './bundles.ts';
import { parseFrontmatterRecord, skillFileName } from './front-matter.ts';
import type { SystemSkill } from './system-skill.ts';

export interface ShippedSkills {
  readonly bundles: readonly SystemSkillBundle[];
  readonly skills: readonly SystemSkill[];
  /** Shows the skills in a view of a project. */
  readonly overlay: ViewOverlay;
}

let shipped: Promise<ShippedSkills> | undefined;

/** The skills that come with the application. They are read once. */
export function readShippedSkills(): Promise<ShippedSkills> {
  // The promise is kept, not its result, so callers that arrive during the first reading share it.
  return (shipped ??= readSkillsIn(join(import.meta.dirname, 'system')));
}

async function readSkillsIn(folder: string): Promise<ShippedSkills> {
  // Each entry must be a folder with a "SKILL.md": one that isn't makes the whole reading fail.
  const slugs = (await readdir(folder)).toSorted();
  const bundles = await Promise.all(slugs.map((slug) => readBundle(slug, join(folder, slug))));
  const registry = createSkillBundleRegistry(bundles);
  return {
    bundles,
    skills: bundles.map(systemSkillOf),
    overlay: createSkillBundleOverlay(registry, ({ url }, signal) => {
      // Undoes `pathToFileURL` in `readBundle`, which escapes characters such as spaces.
      return readFile(fileURLToPath(url), { signal });
    }),
  };
}

async function readBundle(slug: string, folder: string): Promise<SystemSkillBundle> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => {
      return join(parentPath, name);
    });
  // Sorted because the order enters the fingerprint, and `readdir` promises none.
  const files = await Promise.all(
    paths.toSorted().map(async (file): Promise<SkillResource> => {
      const bytes = await readFile(file);
      return {
        path: relative(folder, file).split(sep).join('/'),
        sha256: sha256Hex(bytes),
        byteLength: bytes.length,
        url: pathToFileURL(file).href,
        lineCount: bytes.toString().split('\n').length,
      };
    }),
  );
  const body = await readFile(join(folder, skillFileName), 'utf8');
  const digests = files.map(({ path, sha256 }) => [path, sha256]);
  // Covers the path and digest of each file, so renaming a file changes it as much as editing one.
  // "SKILL.md" is among them, and with it the version.
  const fingerprint = `sha256:${sha256Hex(new TextEncoder().encode(canonicalJson(digests)))}`;
  const { version } = parseFrontmatterRecord(body);
  return { slug, version: String(version), fingerprint, body, files };
}

function systemSkillOf({
  slug,
  version,
  fingerprint,
  body,
  files,
}: SystemSkillBundle): SystemSkill {
  // The name shown is the `title` of the front matter, not its `name`. `String` is needed because
  // a value may have been read as a boolean.
  const { title, when_to_use: whenToUse } = parseFrontmatterRecord(body);
  return {
    slug,
    name: String(title),
    skillMarkdown: body,
    files: files.map(({ path }) => ({ path })),
    version,
    whenToUse: String(whenToUse),
    fingerprint,
  };
}
