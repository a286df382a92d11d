import type { ToolFileSystem } from '@zorlen/filesystem';
import type { SkillMetadata } from '../contract/skills.ts';
import {
  discoverFilesystemSkills,
  discoverQivStoreManifestSkills,
  type SkillFiles,
} from './discover.ts';
import { mergeSkillMetadata, normalizePromptSkillMetadata } from './merge.ts';
import { discoverSystemSkills, skillsFolder, type SystemSkill } from './system-skill.ts';

/** Where skills were kept before other programs agreed on a place for them. */
const legacyFolder = '.qiv/skills';

/** All skills that an agent can use in a project, of those that come with the application too. */
export async function discoverSkills(
  files: Pick<ToolFileSystem, 'readdir' | 'readBinaryFile'>,
  systemSkills: readonly SystemSkill[],
): Promise<SkillMetadata[]> {
  const skillFiles: SkillFiles = {
    readFile: (path) => files.readBinaryFile(path),
    async listDirectory(folder) {
      const entries = await files.readdir(folder, { contentFacts: false });
      return entries.map(({ name, type, provenance }) => {
        return { name, isFolder: type === 'dir', ...(provenance && { provenance }) };
      });
    },
  };
  const [own, legacy, store] = await Promise.all([
    discoverFilesystemSkills(skillFiles, skillsFolder, 'project'),
    discoverFilesystemSkills(skillFiles, legacyFolder, 'legacy'),
    discoverQivStoreManifestSkills(skillFiles, []), // its catalog can't be asked here
  ]);
  const offered = systemSkills
    .filter(({ slug }) => !own.occupiedNames.has(slug))
    // Where a file stands in the way of the folder, nothing of it can be opened.
    .map(({ files, ...skill }) => (own.blocked || !files ? skill : { ...skill, files }));
  const all = [...own.skills, ...legacy.skills, ...store, ...discoverSystemSkills(offered)];
  return mergeSkillMetadata(all).map(normalizePromptSkillMetadata);
}
