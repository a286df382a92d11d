import validate from 'validate-npm-package-name';

/** Whether a package can have the name. Older names count too, which the registry wouldn't give out any more. */
export function isPackageName(name: string): boolean {
  return validate(name).validForOldPackages;
}

const folders = /^(?:[^/]+\/)*node_modules\/(?:@[^/]+\/)?[^/]+$/;

/** Where a package can lie, such as "node_modules/@scope/name". Records may name any path. */
export function isInstallPath(path: string): boolean {
  return folders.test(path) && !/[\\\0]|(?:^|\/)\.{1,2}(?:\/|$)/.test(path);
}

/** The name under which the package of an install path is imported. */
export function packageNameAt(path: string): string {
  return path.slice(path.lastIndexOf('node_modules/') + 'node_modules/'.length);
}
