/** The project path of a source that a bundle's map names; a package or a remote module keeps its own name. */
export function resolveSourcePath(source: string): string {
  const withoutNamespace = source.replace(/^[\w-]+:(?!\/\/)/, ''); // "project:src/lid.ts"
  return toVmEntryPath(withoutNamespace);
}

/** An entry's name in stack frames and issues: its rooted path, as the editor shows it. */
export function toVmEntryPath(entryPath: string): string {
  return entryPath.replace(/^(?:\.?\/)+/, '');
}

/** Spells the URL under which a bundle ran and the file names of its frames alike. */
export function normalizeEntryName(name: string): string {
  return name.replace(/^file:\/\//, '');
}
