import {
  checkProjectIdentityReplacement,
  checkProjectManifestReplacement,
  projectIdentityPath,
  projectManifestPath,
} from '@zorlen/project';

/** A file that makes its folder a project. Agents may edit one, but neither break nor delete it. */
interface ProjectFile {
  readonly path: string;
  readonly title: string;
  /** Why these bytes may not replace it, or nothing when they may. */
  readonly check: (bytes: Uint8Array) => string | undefined;
}

const projectFiles: readonly ProjectFile[] = [
  { path: projectManifestPath, title: 'project manifest', check: checkProjectManifestReplacement },
  { path: projectIdentityPath, title: 'project identity', check: checkProjectIdentityReplacement },
];

/** Many disks take other spellings for the same file. */
export function projectFileAt(path: string): ProjectFile | undefined {
  return projectFiles.find((file) => file.path === path.toLowerCase());
}
