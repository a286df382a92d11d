import type { ModelFiles } from '../files/model-files.ts';
import type { Shape, ShapeTable } from '../geometry/shapes.ts';
import type { GivenFormats } from '../imports/given-formats.ts';
import type { Position } from '../language/syntax.ts';
import type { FontBook } from '../text/font-book.ts';
import type { GivenArguments } from '../values/read-values.ts';
import type { Value } from '../values/values.ts';

/** A module of the language that makes a shape, by itself or from its children. */
export interface BuiltInModule {
  /** The names of the parameters, in the order in which arguments without a name are taken. */
  readonly parameters: readonly string[];
  /** How many of them take such arguments, if not all. */
  readonly unnamed?: number;
  make(request: ModuleRequest): Shape | undefined;
}

/** What a module of the language is given. */
export interface ModuleRequest extends GivenArguments {
  /** The shapes of the children, all of one dimension. */
  children(): readonly Shape[];
  /** A special variable, as what is called sees it. */
  special(name: string): Value;
  readonly run: RunResources;
  readonly at: Position;
  /** Where the entry calls what leads here. */
  readonly entryCall: Position | undefined;
}

/** What modules of the language use of a run. */
export interface RunResources {
  readonly shapes: ShapeTable;
  readonly files: ModelFiles;
  readonly fonts: FontBook;
  readonly givenFormats: GivenFormats;
  /** Has something of that name loaded before the shapes are computed. */
  needs(name: string, load: () => Promise<void>): void;
}
