import { Ajv, type SchemaObject, type ValidateFunction } from 'ajv';
import { isDeeperThan, MAX_DEPTH } from './depth.ts';
import { compilePattern, withPatternLimits, type MatchPattern } from './patterns/index.ts';

/**
 * Whether a value is valid against a node of a draft-07 JSON Schema. A node that can't be judged, since it
 * is no sound schema or refers to a place outside itself, has no valid values.
 */
export function validateJsonSchemaValue(node: object | boolean, value: unknown): boolean {
  if (typeof node === 'boolean') return node;
  const validate = validatorOf(node);
  if (validate === undefined || isDeeperThan(value, MAX_DEPTH)) return false;
  return withPatternLimits((matches) => {
    matchPattern = matches;
    try {
      return validate(value);
    } catch (error) {
      // A RangeError means references that lead back to themselves without a step into the value.
      if (error === undecided || error instanceof RangeError) return false;
      throw error;
    }
  });
}

/** How the check that is running matches patterns: the library's own expressions have no other way to it. */
let matchPattern: MatchPattern;
const undecided = new Error('A pattern takes too long.');

const ajv = new Ajv({
  strict: false, // unknown keywords are annotations
  validateFormats: false,
  ownProperties: true, // else every value has a `toString`
  logger: false,
  addUsedSchema: false,
  code: { regExp: Object.assign(createExpression, { code: '' }) },
});

function createExpression(source: string): { test(text: string): boolean } {
  const pattern = compilePattern(source);
  if (pattern === undefined) throw new SyntaxError(`${source} is no regular expression.`);
  return {
    test(text) {
      const answer = matchPattern(pattern, text);
      if (answer === undefined) throw undecided;
      return answer;
    },
  };
}

const validators = new WeakMap<object, ValidateFunction | undefined>();

function validatorOf(node: object): ValidateFunction | undefined {
  if (!validators.has(node)) validators.set(node, compile(node));
  return validators.get(node);
}

function compile(node: object): ValidateFunction | undefined {
  const schema: SchemaObject = { ...node };
  // Its identity would tie it to other documents, and newer dialects read alike as far as nodes go.
  delete schema['$id'];
  delete schema['$schema'];
  try {
    return ajv.compile(schema);
  } catch {
    return undefined;
  } finally {
    ajv.removeSchema(schema); // else it is kept for as long as the process lives
  }
}
