/*
 * Copies skill bundles into a folder named after a digest of their contents, so an unchanged set
 * is found again under the same path. Everything is first checked and written to a private staging
 * folder, then moved into place as a whole. If the place is taken, its files are compared with the
 * expected digests, and a folder that differs is moved aside and replaced.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createSkillBundleRegistry, type SystemSkillBundle } from '@zorlen/chat';
import { codeOf, randomUuid, sha256Hex } from '@zorlen/core';
import { placeIfFree, renameOver } from '@zorlen/filesystem/atomic-write';

/** Agents look for skills in folders of different names. */
const skillLayouts = ['.agents/skills', '.claude/skills'] as const;

/**
 * Puts the application's skills where outside agents can read them. The same skills give the same folder, which is
 * written once.
 */
export async function publishSystemSkills(
  configDirectory: string,
  bundles: readonly SystemSkillBundle[],
  signal: AbortSignal,
): Promise<{ readonly root: string } | undefined> {
  if (bundles.length === 0) return undefined;
  createSkillBundleRegistry(bundles); // refuses files outside their skill
  const folder = join(configDirectory, 'acp-skills');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const root = join(folder, publicationName(bundles));
  // Staging lies beside the root, so the move is a rename within one folder, and the random name
  // keeps simultaneous publishers apart.
  const staging = join(folder, `.staging-${randomUuid()}`);
  try {
    const files = await stage(bundles, staging, signal);
    if (await moveInPlace(staging, root)) return { root };
    if (await holds(root, files)) return { root };
    // Agents run with the person's rights, and may have changed what lies there.
    const aside = join(folder, `.changed-${randomUuid()}`);
    await renameOver(root, aside);
    await moveInPlace(staging, root);
    await rm(aside, { recursive: true, force: true });
    return { root };
  } finally {
    // After a successful move nothing is left here, which `force` tolerates; after a failure or an
    // abort this removes the partial copy.
    await rm(staging, { recursive: true, force: true });
  }
}

function publicationName(bundles: readonly SystemSkillBundle[]): string {
  // The layouts count too, so another set of layouts gives another folder. Order matters: the same
  // bundles in a different order give a different name.
  const told = {
    layout: skillLayouts,
    bundles: bundles.map(({ slug, files }) => ({
      slug,
      files: files.map(({ path, sha256 }) => ({ path, sha256 })),
    })),
  };
  return sha256Hex(new TextEncoder().encode(JSON.stringify(told)));
}

/** Gives the digests of the files by their paths. */
async function stage(
  bundles: readonly SystemSkillBundle[],
  staging: string,
  signal: AbortSignal,
): Promise<ReadonlyMap<string, string>> {
  const written = new Map<string, string>();
  for (const { slug, body, files } of bundles) {
    for (const { path, url, sha256, byteLength } of files) {
      signal.throwIfAborted();
      const bytes = await readFile(fileURLToPath(url));
      // The name of the root is built from the declared digests, so bytes that differ from them
      // must not be published under it.
      if (bytes.length !== byteLength || sha256Hex(bytes) !== sha256) {
        throw new Error(`System skill resource changed after generation: ${slug}/${path}`);
      }
      if (path === 'SKILL.md' && bytes.toString() !== body) {
        throw new Error(`System skill body does not match SKILL.md: ${slug}`);
      }
      for (const layout of skillLayouts) {
        // With slug `a` and path `SKILL.md`, the keys are `.agents/skills/a/SKILL.md` and
        // `.claude/skills/a/SKILL.md`, both relative to the root so that `holds` can look them up
        // there.
        const place = `${layout}/${slug}/${path}`;
        await mkdir(dirname(join(staging, place)), { recursive: true });
        await writeFile(join(staging, place), bytes);
        written.set(place, sha256);
      }
    }
  }
  return written;
}

/** False when there is a folder already. */
async function moveInPlace(staging: string, root: string): Promise<boolean> {
  try {
    await placeIfFree(staging, root, root);
    return true;
  } catch (error) {
    // Only these two codes mean that the place is taken; other errors end the publication.
    if (['EEXIST', 'ENOTEMPTY'].includes(codeOf(error) ?? '')) return false;
    throw error;
  }
}

async function holds(root: string, files: ReadonlyMap<string, string>): Promise<boolean> {
  for (const [path, sha256] of files) {
    // A file that is missing or can't be read counts as changed.
    const bytes = await readFile(join(root, path)).catch(() => undefined);
    if (!bytes || sha256Hex(bytes) !== sha256) return false;
  }
  return true;
}
