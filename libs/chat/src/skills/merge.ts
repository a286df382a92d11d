import type { ShadowedSkill, SkillMetadata } from '../contract/skills.ts';

/** Whoever works on a project knows best, so its own skills come first, whatever they name as their source. */
const priorities: Readonly<Record<string, number>> = { legacy: 3, 'qiv-store': 2, system: 1 };
const OWN_PRIORITY = 4;

/** One active skill a name, in the order of the alphabet. */
export function mergeSkillMetadata(discovered: readonly SkillMetadata[]): SkillMetadata[] {
  const byName = Map.groupBy(discovered, ({ name }) => name);
  const active = Array.from(byName.values(), (skills) => {
    const [first, ...others] = skills.toSorted((a, b) => priorityOf(b) - priorityOf(a));
    return others.length > 0 ? { ...first!, shadowedSources: others.map(shadowed) } : first!;
  });
  return active.toSorted((a, b) => {
    return a.name.localeCompare(b.name, 'en', { sensitivity: 'base' });
  });
}

/** A skill as the list for a model has it: without what another source may have added. */
export function normalizePromptSkillMetadata(skill: SkillMetadata): SkillMetadata {
  const { name, description, resourceUri, path, skillPath, source, version, whenToUse } = skill;
  const { fingerprint, enabled = true, shadowedSources } = skill;
  return {
    name,
    description,
    resourceUri,
    ...(path !== undefined && { path }),
    ...(skillPath !== undefined && { skillPath }),
    ...(source !== undefined && { source }),
    ...(version !== undefined && { version }),
    ...(whenToUse !== undefined && { whenToUse }),
    ...(fingerprint !== undefined && { fingerprint }),
    enabled,
    ...(shadowedSources && { shadowedSources }),
  };
}

function priorityOf({ source = '' }: SkillMetadata): number {
  return Object.hasOwn(priorities, source) ? priorities[source]! : OWN_PRIORITY;
}

function shadowed(skill: SkillMetadata): ShadowedSkill {
  const { source = 'unknown', resourceUri, path, skillPath, fingerprint } = skill;
  return {
    source,
    resourceUri,
    ...(path !== undefined && { path }),
    ...(skillPath !== undefined && { skillPath }),
    ...(fingerprint !== undefined && { fingerprint }),
  };
}
