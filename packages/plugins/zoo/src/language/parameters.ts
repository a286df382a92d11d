import { getOwn, setOwn, type JsonObject, type JsonValue } from '@zorlen/core';
import type { KernelLogger } from '@zorlen/runtime';
import type { KclExecutionResult } from './outcomes.ts';
import type { Expression, KclProgram, Literal, ProgramItem, UnaryExpression } from './program.ts';

export interface KclParameters {
  readonly defaultParameters: JsonObject;
  readonly jsonSchema: JsonObject;
}

const schemaTypes: Readonly<Record<string, string>> = {
  String: 'string',
  Number: 'number',
  Bool: 'boolean',
};

/** The variables with plain values, as what people may change of a model. */
export function convertKclVariablesToJsonSchema(
  variables: KclExecutionResult['variables'],
  logger?: Pick<KernelLogger, 'debug'>,
): KclParameters {
  const defaultParameters: JsonObject = {};
  const properties: JsonObject = {};
  for (const [name, variable] of Object.entries(variables)) {
    if (!variable) continue;
    const type = getOwn(schemaTypes, variable.type);
    if (type === undefined || typeof variable.value !== type) {
      logger?.debug(`Skipping non-literal KCL variable ${name} of type ${variable.type}`);
      continue;
    }
    const value = variable.value as JsonValue;
    setOwn(defaultParameters, name, value);
    setOwn(properties, name, { type, default: value });
  }
  return {
    defaultParameters,
    jsonSchema: { type: 'object', properties, additionalProperties: false },
  };
}

/** Puts values in the place of the literals that top-level variables are declared with. The given program stays. */
export function injectParametersIntoProgram(
  program: KclProgram,
  parameters: JsonObject,
): KclProgram {
  if (Object.keys(parameters).length === 0) return program;
  return { ...program, body: program.body.map((item) => withParameter(item, parameters)) };
}

function withParameter(item: ProgramItem, parameters: JsonObject): ProgramItem {
  if (item.type !== 'VariableDeclaration') return item;
  const { declaration } = item;
  const value = getOwn(parameters, declaration.id.name);
  const written = writtenLiteral(declaration.init);
  const literal = written && value !== undefined && literalOf(value, written);
  return literal ? { ...item, declaration: { ...declaration, init: literal } } : item;
}

/** To the library, a negative number is an operation on a literal. To people, it is a number. */
function writtenLiteral(init: Expression): Literal | undefined {
  if (init.type === 'Literal') return init as Literal;
  const { operator, argument } = init as Partial<UnaryExpression>;
  return operator === '-' && argument?.type === 'Literal' ? (argument as Literal) : undefined;
}

/** A number is read in the unit that the literal had. */
function literalOf(value: JsonValue, literal: Literal): Literal | undefined {
  if (typeof value === 'string' || typeof value === 'boolean') {
    return { ...literal, value, raw: JSON.stringify(value) };
  }
  if (typeof value !== 'number') return undefined;
  const old = typeof literal.value === 'object' ? literal.value : undefined;
  const unit = old ? (/[A-Za-z_]*$/.exec(literal.raw)?.[0] ?? '') : '';
  return {
    ...literal,
    value: { value, suffix: old?.suffix ?? 'None' },
    raw: `${value}${unit}`,
  };
}
