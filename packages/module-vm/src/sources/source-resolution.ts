import type { PackageIssue } from '../packages/package-issue.ts';
import type { SourceIntent } from './intents.ts';

export interface SourceRequest {
  readonly specifier: string;
  /** The id of the importing module; empty for the entry. */
  readonly importer: string;
  /** The folder or URL that relative imports start from, where it isn't the importer's own. */
  readonly resolveDirectory?: string | undefined;
  /** The attributes of the import statement: `with { type: "text" }`. */
  readonly attributes?: ImportAttributes;
  /** Whether `require` imports the source, for which a package may have a file of its own. */
  readonly required?: boolean;
}

export type ImportAttributes = Readonly<Record<string, string>>;

/** Where an import leads. */
export type SourceResolution =
  | LoadableSource
  /** A module that is left to Node.js, which runs the bundle. */
  | { readonly kind: 'external'; readonly specifier: string }
  | UnsupportedSource;

export type LoadableSource = FileSource | BuiltinSource | RemoteSource;
export type FileSource = ProjectSource | PackageSource;

export interface SourceFile {
  readonly id: string;
  readonly path: string;
  readonly intent: SourceIntent;
  /** The source's content stays out of the code, and is read again when the model runs. */
  readonly isAsset: boolean;
}

export interface ProjectSource extends SourceFile {
  readonly kind: 'project';
  /** Gives the import an instance of its own: "?second". */
  readonly suffix: string;
}

export interface PackageSource extends SourceFile {
  readonly kind: 'package';
  readonly name: string;
  readonly version?: string | undefined;
  /** Where the package was downloaded from, when it isn't installed. */
  readonly url?: string;
}

/** A library that a kernel has loaded: the bundle only refers to it. */
export interface BuiltinSource {
  readonly kind: 'builtin';
  readonly id: string;
  readonly name: string;
}

export interface RemoteSource {
  readonly kind: 'remote';
  readonly id: string;
  readonly url: string;
  readonly intent: SourceIntent;
}

export interface UnsupportedSource {
  readonly kind: 'unsupported';
  readonly id: string;
  readonly message: string;
  readonly issue?: PackageIssue;
}

export interface LoadedSource {
  readonly contents: string | Uint8Array;
  readonly intent: SourceIntent;
  /** The folder or URL that the source's own relative imports start from. */
  readonly resolveDirectory?: string;
}
