/** A problem with the project's packages that the person can mend, mostly by installing them. */
export type PackageIssue = {
  readonly code:
    | 'package-not-installed'
    | 'package-not-locked'
    | 'lock-stale'
    | 'package-version-mismatch';
  readonly message: string;
  /** The package's name. */
  readonly name?: string;
  /** The rooted path whose creation or change would settle it. */
  readonly path?: string;
};
