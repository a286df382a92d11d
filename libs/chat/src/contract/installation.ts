import type { RpcClientErrorCode } from './refusals.ts';

export interface InstallRequest {
  /**
   * Packages to add, such as "three" or "three@^0.180.0". Without a version, what is declared already stays as it is.
   */
  readonly add?: readonly string[] | undefined;
  readonly remove?: readonly string[] | undefined;
  /** The names of packages that shall have the newest versions that their ranges allow. */
  readonly update?: readonly string[] | undefined;
}

export type InstallAnswer =
  | {
      readonly success: true;
      /** How many packages the project has now. */
      readonly packages: number;
      /** How many of them are new, or have another version than before. */
      readonly installed: number;
      readonly issues?: readonly InstallIssue[];
    }
  | {
      readonly success: false;
      readonly errorCode: RpcClientErrorCode;
      readonly message: string;
      readonly issues?: readonly InstallIssue[];
    };

export interface InstallIssue {
  readonly code:
    | 'registry-unavailable'
    | 'no-matching-version'
    | 'unsupported-dependency'
    | 'peer-conflict'
    | 'integrity-mismatch'
    | 'package-not-installed';
  readonly message: string;
  /** The package's name. */
  readonly name?: string;
  readonly path?: string;
}
