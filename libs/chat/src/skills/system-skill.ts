import type { RpcAnswer, RpcSuccess } from '../contract/index.ts';
import { refusal } from '../contract/refusals.ts';
import type { SkillMetadata } from '../contract/skills.ts';
import {
  parseFrontmatterRecord,
  parseSkillFrontmatter,
  skillFileName,
  skillFingerprint,
} from './front-matter.ts';

/** Where a project keeps skills, and where those of the application appear beside them. */
export const skillsFolder = '.agents/skills';

/** A skill that comes with the application. */
export interface SystemSkill {
  readonly slug: string;
  readonly name: string;
  /** The whole "SKILL.md". */
  readonly skillMarkdown: string;
  /** Its files by their paths in the skill's folder. Absent when the skill is a text alone. */
  readonly files?: readonly { readonly path: string }[];
  readonly version: string;
  readonly whenToUse: string;
  readonly fingerprint?: string;
}

export function discoverSystemSkills(systemSkills: readonly SystemSkill[]): SkillMetadata[] {
  return systemSkills.flatMap((skill) => {
    const { slug, skillMarkdown, files, version, whenToUse, fingerprint } = skill;
    const folder = `${skillsFolder}/${slug}`;
    const place = files && { path: folder, skillPath: `${folder}/${skillFileName}` };
    const parsed = parseSkillFrontmatter(skillMarkdown, slug, {
      ...place,
      resourceUri: resourceUriOf(slug),
    });
    if (!parsed) return [];
    const own = { source: 'system', version, whenToUse, ...(fingerprint && { fingerprint }) };
    return [{ ...parsed, ...own }];
  });
}

/** What the skill tool answers for a skill of the application. */
export function resolveSystemSkill(
  skill: Pick<SkillMetadata, 'name'> & Partial<SkillMetadata>,
  systemSkills: readonly SystemSkill[],
): RpcAnswer {
  const found = systemSkills.find(
    ({ slug }) => normalizedName(slug) === normalizedName(skill.name),
  );
  if (!found) return refusal('skillNotFound', `System skill not found: ${skill.name}`);
  const { slug, name: title, skillMarkdown, files, version, whenToUse } = found;
  const folder = `${skillsFolder}/${slug}`;
  const others = files?.filter(({ path }) => path !== skillFileName) ?? [];
  const { shadowedSources } = skill;
  return {
    success: true,
    skillName: skill.name,
    title,
    description: skill.description ?? '',
    source: 'system',
    enabled: skill.enabled ?? true,
    resourceUri: skill.resourceUri ?? resourceUriOf(slug),
    ...(files && { skillPath: `${folder}/${skillFileName}`, baseDirectory: folder }),
    version,
    whenToUse,
    fingerprint: found.fingerprint ?? skillFingerprint(skillMarkdown),
    frontmatter: parseFrontmatterRecord(skillMarkdown),
    content: skillMarkdown,
    supportingFiles: others.map(({ path }) => `${folder}/${path}`),
    ...(shadowedSources && { shadowedSources }),
  } as unknown as RpcSuccess;
}

/** Names that people and models write in many ways become the same one. */
export function normalizedName(name: string): string {
  return name
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, '-')
    .replaceAll(/^-|-$/g, '');
}

function resourceUriOf(slug: string): string {
  return `system:skills/${slug}/${skillFileName}`;
}
