/**
 * Where something stands: an offset in the text of all files of a render, laid one behind the other (see
 * `SourceFiles`), so that a place is one number.
 */
export type Position = number;

export type Expression =
  | { readonly kind: 'literal'; readonly value: Literal }
  | {
      readonly kind: 'name';
      readonly name: string;
      /** The model asks whether there is such a variable, so that none is no fault. */
      readonly isAsked?: true;
      readonly at: Position;
    }
  | {
      readonly kind: 'unary';
      readonly operator: UnaryOperator;
      readonly operand: Expression;
      readonly at: Position;
    }
  | {
      readonly kind: 'binary';
      readonly operator: BinaryOperator;
      readonly left: Expression;
      readonly right: Expression;
      readonly at: Position;
    }
  | {
      readonly kind: 'conditional';
      readonly test: Expression;
      readonly whenTrue: Expression;
      readonly whenFalse: Expression;
    }
  | { readonly kind: 'list'; readonly elements: readonly Element[] }
  | {
      readonly kind: 'range';
      readonly begin: Expression;
      readonly step: Expression | undefined;
      readonly end: Expression;
      readonly at: Position;
    }
  | { readonly kind: 'index'; readonly of: Expression; readonly index: Expression }
  | { readonly kind: 'member'; readonly of: Expression; readonly name: string }
  | CallExpression
  | FunctionExpression
  | { readonly kind: 'let'; readonly bindings: readonly Argument[]; readonly body: Expression }
  | CheckExpression;

/** A value that needs no evaluation. Lists are such only where a caller sets a parameter. */
export type Literal = undefined | boolean | number | string | readonly Literal[];

export interface CallExpression {
  readonly kind: 'call';
  readonly callee: Expression;
  readonly args: readonly Argument[];
  readonly at: Position;
}

export interface FunctionExpression {
  readonly kind: 'function';
  readonly parameters: readonly Parameter[];
  readonly body: Expression;
  readonly at: Position;
}

/** `assert(…)` and `echo(…)` before an expression. */
export interface CheckExpression {
  readonly kind: 'assert' | 'echo';
  readonly args: readonly Argument[];
  readonly body: Expression | undefined;
  readonly at: Position;
}

export type UnaryOperator = '-' | '+' | '!' | '~';

export type BinaryOperator =
  | '||'
  | '&&'
  | '=='
  | '!='
  | '<'
  | '<='
  | '>'
  | '>='
  | '|'
  | '&'
  | '<<'
  | '>>'
  | '+'
  | '-'
  | '*'
  | '/'
  | '%'
  | '^';

/** What stands between the commas of a list: it gives any number of values. */
export type Element =
  | { readonly kind: 'value'; readonly value: Expression }
  | { readonly kind: 'each'; readonly body: Element; readonly at: Position }
  | {
      readonly kind: 'for';
      readonly bindings: readonly Argument[];
      readonly body: Element;
      readonly at: Position;
    }
  | {
      readonly kind: 'loop';
      readonly initial: readonly Argument[];
      readonly test: Expression;
      readonly next: readonly Argument[];
      readonly body: Element;
      readonly at: Position;
    }
  | {
      readonly kind: 'if';
      readonly test: Expression;
      readonly whenTrue: Element;
      readonly whenFalse: Element | undefined;
    }
  | { readonly kind: 'let'; readonly bindings: readonly Argument[]; readonly body: Element };

export interface Argument {
  readonly name: string | undefined;
  readonly value: Expression;
  readonly at: Position;
}

export interface Parameter {
  readonly name: string;
  readonly initial: Expression | undefined;
}

export type Statement =
  | {
      readonly kind: 'assignment';
      readonly name: string;
      readonly value: Expression;
      readonly at: Position;
    }
  | ModuleDefinition
  | FunctionDefinition
  | Instantiation
  | {
      readonly kind: 'if';
      readonly test: Expression;
      readonly whenTrue: readonly Statement[];
      readonly whenFalse: readonly Statement[];
      /** Whether a semicolon stands in place of all that it decides about. */
      readonly isBare: boolean;
      readonly modifier: Modifier | undefined;
      readonly at: Position;
    }
  | { readonly kind: 'block'; readonly statements: readonly Statement[] }
  | {
      readonly kind: 'include' | 'use';
      readonly path: string;
      readonly at: Position;
    };

export interface ModuleDefinition {
  readonly kind: 'module';
  readonly name: string;
  readonly parameters: readonly Parameter[];
  readonly body: readonly Statement[];
  readonly at: Position;
}

export interface FunctionDefinition {
  readonly kind: 'functionDefinition';
  readonly name: string;
  readonly definition: FunctionExpression;
}

/** `translate([1, 2, 3]) cube(4);`: the modules behind the first are its children. */
export interface Instantiation {
  readonly kind: 'instantiation';
  readonly name: string;
  readonly args: readonly Argument[];
  readonly children: readonly Statement[];
  /** Whether a semicolon stands in place of children: people empty braces on purpose. */
  readonly isBare: boolean;
  readonly modifier: Modifier | undefined;
  readonly at: Position;
}

/** Leaves it out altogether, shows only this, leaves it out of the result, or highlights it. */
export type Modifier = '*' | '!' | '%' | '#';
