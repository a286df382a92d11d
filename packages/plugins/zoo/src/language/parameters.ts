import { getOwn, setOwn, type JsonObject, type JsonValue } from '@zorlen/core';
import { inferenceRule } from '@zorlen/middleware-plugin/inference-rule';
import type { KernelLogger } from '@zorlen/runtime';
import type { KclExecutionResult, NumberType } from './outcomes.ts';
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

/** The variables that are declared with plain values, as what people may change of a model. */
export function convertKclVariablesToJsonSchema(
  { body }: KclProgram,
  variables: KclExecutionResult['variables'],
  logger?: Pick<KernelLogger, 'debug'>,
): KclParameters {
  const defaultParameters: JsonObject = {};
  const properties: JsonObject = {};
  const literals = new Set(body.flatMap(literalNameOf));
  for (const [name, variable] of Object.entries(variables)) {
    if (!variable) continue;
    const type = getOwn(schemaTypes, variable.type);
    // A value that the model computes can't be replaced.
    if (!literals.has(name) || type === undefined || typeof variable.value !== type) {
      logger?.debug(`Skipping non-literal KCL variable ${name} of type ${variable.type}`);
      continue;
    }
    const value = variable.value as JsonValue;
    setOwn(defaultParameters, name, value);
    const unit = variable.ty && unitOf(name, variable.ty);
    setOwn(properties, name, { type, default: value, ...(unit && { 'x-qiv-unit': unit }) });
  }
  return {
    defaultParameters,
    jsonSchema: { type: 'object', properties, additionalProperties: false },
  };
}

function literalNameOf(item: ProgramItem): string[] {
  if (item.type !== 'VariableDeclaration') return [];
  const { id, init } = item.declaration;
  return writtenLiteral(init) ? [id.name] : [];
}

const ucumUnits: Readonly<Record<string, string>> = {
  mm: 'mm',
  cm: 'cm',
  m: 'm',
  in: '[in_i]',
  ft: '[ft_i]',
  yd: '[yd_i]',
  degrees: 'deg',
  radians: 'rad',
};

/**
 * The unit that a changed number is read in. Other parts of the system take lengths for millimetres where they aren't
 * told; whether a number without a unit is a length, only its name says.
 */
function unitOf(name: string, type: NumberType): string | undefined {
  if (type.type === 'Known') return getOwn(ucumUnits, type.value.value ?? '');
  if (type.type !== 'Default') return undefined;
  const rule = inferenceRule(name, 'deg');
  return rule && getOwn(ucumUnits, type.value[rule.family === 'length' ? 'len' : 'angle']);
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
