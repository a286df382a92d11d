/** Names that the registry gives out, older ones with capitals included. None can climb out of a folder. */
const packageName = /^(?:@[a-z\d~-][\w.~-]*\/)?[a-z\d~-][\w.~-]*$/i;

export interface PackageSpecifier {
  readonly name: string;
  /** What follows the name: a version, a range or a tag. */
  readonly version?: string;
  /** "." for the package itself, else "./" and the path inside it. */
  readonly subpath: string;
}

/** Reads what model code imports: "three", "@scope/name/part.js", "three@0.180.0/addons". */
export function parsePackageSpecifier(specifier: string): PackageSpecifier {
  const segments = specifier.split('/');
  const named = segments.splice(0, specifier.startsWith('@') ? 2 : 1).join('/');
  const at = named.indexOf('@', 1);
  const name = at === -1 ? named : named.slice(0, at);
  if (!packageName.test(name)) throw invalidSpecifier(specifier);
  return {
    name,
    ...(at !== -1 && { version: named.slice(at + 1) }),
    subpath: ['.', ...segments].join('/'),
  };
}

export function invalidSpecifier(specifier: string): Error {
  return new Error(`'${specifier}' is not a valid package specifier.`);
}

const packagesFolder = /^(?:.*\/)?node_modules\//;

export function isInPackage(path: string): boolean {
  return packagesFolder.test(path);
}

/** The name of the innermost package that holds the file or folder. */
export function packageNameAt(path: string): string {
  const [scopeOrName = '', name = ''] = path.replace(packagesFolder, '').split('/');
  return scopeOrName.startsWith('@') ? `${scopeOrName}/${name}` : scopeOrName;
}
