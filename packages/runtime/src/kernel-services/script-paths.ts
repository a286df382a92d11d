const scriptExtensions = ['.ts', '.tsx', '.js', '.jsx'];
const indexNames = scriptExtensions.map((extension) => `index${extension}`);

/** What an import of a project file may leave out, the person's own TypeScript first. */
const sourceExtensions = [
  ...scriptExtensions,
  '.mjs',
  '.cjs',
  '.json',
  ...indexNames.map((name) => `/${name}`),
];

/** The files that an import may mean where none has just the path that it names, in order. */
export function otherPathsOfImport(path: string): readonly string[] {
  if (path === '') return indexNames; // the project's own folder, which no file can be named after
  const written = scriptExtensions.find((extension) => path.endsWith(extension));
  if (written === undefined) return sourceExtensions.map((suffix) => path + suffix);
  const stem = path.slice(0, -written.length);
  // TypeScript has its imports name the script that will be emitted: "./lid.js" for lid.ts.
  return scriptExtensions.flatMap((extension) => (extension === written ? [] : [stem + extension]));
}
