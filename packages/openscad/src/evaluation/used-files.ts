import { messageOf } from '@zorlen/core';
import { describeMissingFile, fontFile } from '../files/references.ts';
import { ModelFault } from '../language/model-fault.ts';
import type { Statement } from '../language/syntax.ts';
import type { Run } from './run.ts';
import { findDynamic, Names, type Dynamics, type Scope, type UsedFile } from './scope.ts';
import { Block } from './statements.ts';

type FileStatement = Extract<Statement, { kind: 'include' | 'use' }>;

/** What a run knows of the files that it reads functions and modules from. */
export class UsedFiles {
  readonly #run: Run;
  readonly #used = new Map<string, UsedFile>();
  readonly #including: string[] = [];

  constructor(run: Run) {
    this.#run = run;
  }

  /** The statements of an included file, which stand in place of the `include`. */
  include<Result>(
    statement: FileStatement,
    expand: (statements: readonly Statement[]) => Result,
  ): Result | undefined {
    const file = this.#read(statement);
    if (file === undefined) return undefined;
    if (this.#including.includes(file.path)) {
      this.#run.report.warn(`The file "${statement.path}" includes itself.`, statement.at);
      return undefined;
    }
    this.#including.push(file.path);
    try {
      return expand(file.statements);
    } finally {
      this.#including.pop();
    }
  }

  /** The functions and modules of a file. Nothing in it is built, and its variables stay its own. */
  use(statement: FileStatement): UsedFile | undefined {
    if (fontFile.test(statement.path)) return this.#useFont(statement);
    const file = this.#read(statement);
    if (file === undefined) return undefined;
    const known = this.#used.get(file.path);
    if (known) return known;

    const names = new Names(undefined);
    let block: Block | undefined;
    let scope: Scope | undefined;
    const used: UsedFile = {
      names,
      scope: () => (scope ??= block!.open(undefined, this.#run.dynamics)),
      dynamicsFor: ({ dynamics }) => this.#withOwnSpecials(used.scope(), dynamics),
    };
    this.#used.set(file.path, used); // first: files may use each other
    const definitions = file.statements.filter(({ kind }) => kind !== 'instantiation');
    block = new Block(definitions, names, this.#run);
    return used;
  }

  /**
   * Where the model sets no `$fn`, a file that it uses goes by its own, as in OpenSCAD 2021.01. Later versions leave the
   * holes of such parts with a few sides.
   */
  #withOwnSpecials(file: Scope, callers: Dynamics | undefined): Dynamics | undefined {
    const { dynamics: initial } = this.#run;
    let dynamics = callers;
    for (let own = file.dynamics; own && own !== initial; own = own.outer) {
      const { name, value } = own;
      const known = findDynamic(callers, name);
      const isOpen = known?.isOfUsedFile || known === findDynamic(initial, name);
      if (isOpen) dynamics = { name, value, outer: dynamics, isOfUsedFile: true };
    }
    return dynamics;
  }

  /** Adds the font to those that texts may name from here on. */
  #useFont({ path, at }: FileStatement): undefined {
    const { files, fonts, report } = this.#run;
    const bytes = files.data(path, at);
    if (bytes === undefined) {
      report.warn(describeMissingFile(path), at);
      return;
    }
    try {
      fonts.add(bytes);
    } catch (error) {
      report.warn(`The font "${path}" can't be read: ${messageOf(error)}`, at);
    }
  }

  #read(statement: FileStatement) {
    const { report, files } = this.#run;
    const file = files.source(statement);
    if (file === undefined) {
      const { path, at } = statement;
      const folder = /^(\w[^/]*)\//.exec(path)?.[1]; // as the files of libraries are named
      const remedy =
        folder === undefined || files.hasSourceIn(folder)
          ? ''
          : ` Copy the library's folder "${folder}" into that of the project. A link isn't enough.`;
      report.warn(`${describeMissingFile(path)}${remedy}`, at);
    } else if (file.fault !== undefined) {
      // Without what the file defines, the rest would be another model: people type in it, and go on seeing theirs.
      throw new ModelFault(file.fault.message, file.base + file.fault.offset);
    }
    return file;
  }
}
