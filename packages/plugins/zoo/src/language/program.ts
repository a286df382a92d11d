import type { PlainRecord } from '@zorlen/core';

/** A parsed program as the language library gives and takes it. Only what is read here is told apart. */
export interface KclProgram extends PlainRecord {
  readonly body: readonly ProgramItem[];
}

export type ProgramItem = VariableDeclaration | ImportStatement | OtherItem;

export interface VariableDeclaration extends PlainRecord {
  readonly type: 'VariableDeclaration';
  readonly declaration: {
    readonly id: { readonly name: string };
    readonly init: Expression;
  };
}

export interface Expression {
  readonly type: string;
}

export interface UnaryExpression extends Expression {
  readonly type: 'UnaryExpression';
  readonly operator: string;
  readonly argument: Expression;
}

export interface ImportStatement extends PlainRecord {
  readonly type: 'ImportStatement';
  readonly start: number;
  readonly end: number;
  /** Only a file as a whole has an alias here. */
  readonly selector: { readonly alias?: { readonly name: string } | null };
  readonly path:
    | { readonly type: 'Kcl'; readonly filename: string }
    /** A model of another program. */
    | { readonly type: 'Foreign'; readonly path: string }
    /** A module of the language itself. */
    | { readonly type: 'Std' };
}

interface OtherItem extends PlainRecord {
  readonly type: 'ExpressionStatement' | 'ReturnStatement' | 'TypeDeclaration';
}

export interface Literal extends Expression {
  readonly type: 'Literal';
  readonly value: string | boolean | NumberValue;
  /** The literal as it is written. */
  readonly raw: string;
}

export interface NumberValue {
  readonly value: number;
  /** The unit: "None" for a bare number. */
  readonly suffix: string;
}
