// The skills of the application as a read-only tree, which agents see among the project's own.

import { CodedError } from '@zorlen/core';
import type { ViewOverlay } from '@zorlen/filesystem';
import { skillFileName } from './front-matter.ts';
import { skillsFolder } from './system-skill.ts';

export interface SystemSkillBundle {
  readonly slug: string;
  readonly version: string;
  readonly fingerprint: string;
  /** The text of "SKILL.md". */
  readonly body: string;
  readonly files: readonly SkillResource[];
}

export interface SkillResource {
  /** The path in the skill's folder. */
  readonly path: string;
  readonly sha256: string;
  readonly byteLength: number;
  /** The address where its bytes are read. */
  readonly url: string;
  readonly lineCount: number;
}

export type SkillNode =
  | { readonly type: 'dir'; readonly children: readonly string[] }
  | { readonly type: 'file'; readonly resource: SkillResource; readonly inline?: Uint8Array };

export interface SkillBundleRegistry {
  readonly bundles: readonly SystemSkillBundle[];
  bundle(slug: string): SystemSkillBundle | undefined;
  /** Finds a file or folder by its path in a view of the project. */
  node(path: string): SkillNode | undefined;
}

/** Refuses bundles that claim the same place, or one outside their own folder. */
export function createSkillBundleRegistry(
  bundles: readonly SystemSkillBundle[],
): SkillBundleRegistry {
  const bySlug = new Map(bundles.map((bundle) => [bundle.slug, bundle]));
  const files = new Map<string, SkillNode>();
  const folders = new Map<string, Set<string>>([[skillsFolder, new Set()]]);
  for (const bundle of bundles) {
    for (const resource of bundle.files) {
      const path = `${skillsFolder}/${bundle.slug}/${resource.path}`;
      const isInside = !path.split('/').some((name) => name === '' || name === '..');
      if (!isInside || files.has(path))
        throw new TypeError(`A skill can't have a file at ${path}.`);
      files.set(path, nodeOf(bundle, resource));
      for (let child = path; child !== skillsFolder;) {
        const end = child.lastIndexOf('/');
        const parent = child.slice(0, end);
        folders.getOrInsertComputed(parent, () => new Set()).add(child.slice(end + 1));
        child = parent;
      }
    }
  }
  return {
    bundles,
    bundle: (slug) => bySlug.get(slug),
    node(path) {
      const children = folders.get(path);
      return children ? { type: 'dir', children: [...children].toSorted() } : files.get(path);
    },
  };
}

/** Keeps the text of "SKILL.md" with the file: it is known already, so that nothing has to be read for it. */
function nodeOf({ body }: SystemSkillBundle, resource: SkillResource): SkillNode {
  const inline = new TextEncoder().encode(resource.path === skillFileName ? body : '');
  const isKnown = resource.path === skillFileName && inline.length === resource.byteLength;
  return { type: 'file', resource, ...(isKnown && { inline }) };
}

/** The provenance of what the overlay serves. */
export const overlaySource = 'system-skills';

export function createSkillBundleOverlay(
  registry: SkillBundleRegistry,
  readResource: (resource: SkillResource, signal?: AbortSignal) => Promise<Uint8Array>,
): ViewOverlay {
  return Object.freeze<ViewOverlay>({
    root: skillsFolder,
    source: overlaySource,
    unit(path) {
      const [slug = ''] = path.slice(skillsFolder.length + 1).split('/');
      const bundle = path.startsWith(`${skillsFolder}/`) ? registry.bundle(slug) : undefined;
      if (!bundle) return undefined;
      const { version, fingerprint } = bundle;
      return {
        root: `${skillsFolder}/${slug}`,
        identity: `skill:${slug}@${version}#${fingerprint}`,
      };
    },
    node(path) {
      const node = registry.node(path);
      if (node?.type !== 'file') return node;
      const { byteLength: size, lineCount } = node.resource;
      return { type: 'file', size, contentKind: 'text', lineCount };
    },
    async read(path, { signal } = {}) {
      const node = registry.node(path);
      if (node?.type !== 'file') throw new CodedError('ENOENT', `ENOENT: ${path}`);
      if (!node.inline) return readResource(node.resource, signal);
      signal?.throwIfAborted();
      return node.inline.slice();
    },
  });
}
