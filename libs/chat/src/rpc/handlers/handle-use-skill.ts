/*
 * Loads a skill by name for the agent. Project and system skills are discovered as one list, a
 * match is looked up in it, and the source of the match decides who builds the answer. A skill
 * that is missing or turned off gives a refusal with the same code but a different message.
 */
import type { ToolFileSystem } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { useSkillInputSchema } from '../../contract/schemas/use-skill.ts';
import type { SkillMetadata } from '../../contract/skills.ts';
import { parseFrontmatterRecord } from '../../skills/front-matter.ts';
import { discoverSkills } from '../../skills/project-skills.ts';
import { normalizedName, resolveSystemSkill, type SystemSkill } from '../../skills/system-skill.ts';

export async function handleUseSkill(
  { skillName }: z.infer<typeof useSkillInputSchema>,
  files: ToolFileSystem,
  systemSkills: readonly SystemSkill[],
): Promise<RpcAnswer> {
  const skills = await discoverSkills(files, systemSkills);
  // The exact name wins over the normalized one. Otherwise, of two skills whose names normalize
  // alike, the later one could never be reached.
  const skill =
    skills.find(({ name }) => name === skillName) ??
    skills.find(({ name }) => normalizedName(name) === normalizedName(skillName));
  if (!skill) {
    // Skills that are turned off aren't offered, since asking for one would only bring the next
    // refusal.
    const names = skills.filter(({ enabled }) => enabled).map(({ name }) => name);
    const offer = names.length > 0 ? `There are: ${names.join(', ')}.` : 'There are none here.';
    return refusal('skillNotFound', `No skill is called "${skillName}". ${offer}`);
  }
  if (!skill.enabled) return refusal('skillNotFound', `The skill "${skill.name}" is turned off.`);
  return skill.source === 'system'
    ? resolveSystemSkill(skill, systemSkills)
    : readSkill(skill, files);
}

/** Answers for a skill of the project as for one of the application. */
async function readSkill(skill: SkillMetadata, files: ToolFileSystem): Promise<RpcSuccess> {
  // `name` and `path` are taken out because the answer carries them under other keys. What remains
  // in `facts` is spread as it is, so a new metadata field shows up in the answer by itself.
  const { name, path, skillPath, ...facts } = skill;
  const content = new TextDecoder().decode(await files.readBinaryFile(skillPath!));
  // Where no listing is given, the skill still loads, with no supporting files.
  const all = (await files.filePaths(path!)) ?? [];
  return {
    success: true,
    skillName: name,
    title: name,
    ...facts,
    skillPath,
    baseDirectory: path,
    frontmatter: parseFrontmatterRecord(content),
    content,
    supportingFiles: all.filter((file) => file !== skillPath),
  } as unknown as RpcSuccess;
}
