import type { Value } from '../values/values.ts';
import type { ModelFunction } from './calls.ts';
import type { ModelModule } from './modules.ts';
import type { Block } from './statements.ts';

/** What a variable holds before its assignment ran. One of the same name further out is seen until then. */
export const unset = Symbol('unset');

/**
 * The variables of a running block, function or module. Where each of them is kept is known before anything runs
 * (`Names`).
 */
export class Scope {
  readonly parent: Scope | undefined;
  readonly values: (Value | typeof unset)[];
  /** Grows while the block's own special variables are assigned. */
  dynamics: Dynamics | undefined;
  /** The module call whose children `children()` gives here. */
  readonly call: ModuleCall | undefined;

  constructor(
    parent: Scope | undefined,
    size: number,
    dynamics: Dynamics | undefined,
    call: ModuleCall | undefined,
  ) {
    this.parent = parent;
    this.values = [];
    for (let slot = 0; slot < size; slot += 1) this.values.push(unset);
    this.dynamics = dynamics;
    this.call = call;
  }
}

export function setVariable(scope: Scope, name: string, slot: number, value: Value): void {
  scope.values[slot] = value;
  if (name.startsWith('$')) scope.dynamics = { name, value, outer: scope.dynamics };
}

/**
 * Special variables, whose names begin with "$". Everything that is called sees them, wherever it was defined. The
 * latest comes first.
 */
export interface Dynamics {
  readonly name: string;
  readonly value: Value;
  readonly outer: Dynamics | undefined;
  /** A used file has it for all of its modules, and the next used file may have another. */
  readonly isOfUsedFile?: boolean;
}

/**
 * The special variable as `dynamics` have it. The file that defines what runs in the scope may have a value for
 * callers that know of none.
 */
export function findSpecial(
  dynamics: Dynamics | undefined,
  scope: Scope,
  name: string,
): Dynamics | undefined {
  return findDynamic(dynamics, name) ?? findDynamic(rootOf(scope).dynamics, name);
}

export function findDynamic(dynamics: Dynamics | undefined, name: string): Dynamics | undefined {
  let entry = dynamics;
  while (entry !== undefined && entry.name !== name) entry = entry.outer;
  return entry;
}

function rootOf(scope: Scope): Scope {
  let root = scope;
  while (root.parent !== undefined) root = root.parent;
  return root;
}

/** Among the dynamics, the names of the modules that are being called. */
export const callEntry = 'module';

export interface ModuleCall {
  readonly children: Block;
  /** Where the call stands. */
  readonly scope: Scope;
}

/** What names mean at some place of a source, found out before it runs. Each has one `Scope` when it runs. */
export class Names {
  readonly parent: Names | undefined;
  readonly variables = new Map<string, number>();
  readonly functions = new Map<string, ModelFunction>();
  readonly modules = new Map<string, ModelModule>();
  /** Files whose functions and modules, but not variables, are known here. */
  readonly used: UsedFile[] = [];

  constructor(parent: Names | undefined, variables: Iterable<string> = []) {
    this.parent = parent;
    for (const name of variables) this.add(name);
  }

  add(name: string): number {
    const known = this.variables.get(name);
    if (known !== undefined) return known;
    const slot = this.variables.size;
    this.variables.set(name, slot);
    return slot;
  }
}

export interface UsedFile {
  readonly names: Names;
  /** Runs the file's assignments at the first call of something in it. */
  scope(): Scope;
  /** Modules that are called in the file see these special variables. */
  dynamicsFor(caller: Scope): Dynamics | undefined;
}

/** The scope that many blocks further out. */
export function outerScope(scope: Scope, depth: number): Scope {
  let outer = scope;
  for (let level = 0; level < depth; level += 1) outer = outer.parent!;
  return outer;
}
