/** Stands before what an import adds to a path to get an instance of its own: "./lid.ts?second". */
export const instanceMark = '#instance:';

/** The project path of a source that a bundle's map names; a package or a remote module keeps its own name. */
export function resolveSourcePath(source: string): string {
  const [file = ''] = source.split(instanceMark);
  const withoutNamespace = file.replace(/^[\w-]+:(?!\/\/)/, ''); // "project:src/lid.ts"
  // Readers of source maps take "remote:https://…" for a path and leave one slash of the two.
  return toVmEntryPath(withoutNamespace).replace(/^(https?:)\/(?!\/)/, '$1//');
}

/** Whether a bundle has the source from elsewhere, so that the person can't mend it. */
export function isForeignSource(source: string): boolean {
  return /^(?:package|remote|builtin):/.test(source);
}

/** An entry's name in stack frames and issues: its rooted path, as the editor shows it. */
export function toVmEntryPath(entryPath: string): string {
  return entryPath.replace(/^(?:\.?\/)+/, '');
}

/** Spells the URL under which a bundle ran and the file names of its frames alike. */
export function normalizeEntryName(name: string): string {
  return name.replace(/^file:\/\//, '');
}
