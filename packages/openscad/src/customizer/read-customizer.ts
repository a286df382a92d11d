import { Tokenizer, type Comment, type Token } from '../language/tokens.ts';
import { readControl, type Control } from './read-control.ts';

export interface CustomizerOutput {
  readonly params: readonly CustomizerParameter[];
}

export interface CustomizerParameter {
  readonly name: string;
  readonly type: 'number' | 'string' | 'bool' | 'vector';
  readonly value: ParameterValue;
  readonly description?: string;
  readonly group?: string;
  readonly control: Control;
}

export type ParameterValue = number | string | boolean | readonly number[];

const LONGEST_VECTOR = 4; // longer lists are data, not settings

/**
 * Finds what a person may set: the variables that are assigned plain values before the first brace. Comments tell more
 * of them: the line above describes one, what follows on its line limits its values, and "[Name]" begins a group. The
 * last value counts, also one behind that brace, as it does in the model.
 */
export function readCustomizer(source: string): CustomizerOutput {
  const { assignments, comments } = readAssignments(source);
  const params = new Map<string, CustomizerParameter>();
  for (const { name, value, start, end, isSetting } of assignments) {
    const known = params.get(name);
    if (value === undefined) {
      params.delete(name); // the model computes it in the end
      continue;
    }
    const group = isSetting ? groupAt(start, comments) : undefined;
    if (!isSetting || group === 'Hidden') {
      if (known) params.set(name, withValue(known, value));
      continue;
    }
    const description = descriptionAbove(source, start, comments);
    const hint = comments.find((comment) => !comment.isBlock && isOnLine(source, end, comment));
    params.set(name, {
      name,
      type: typeOf(value),
      value,
      ...(description !== undefined && { description }),
      ...(group !== undefined && { group }),
      control: readControl(hint?.text ?? '', value),
    });
  }
  return { params: [...params.values()] };
}

function withValue(
  { control, ...known }: CustomizerParameter,
  value: ParameterValue,
): CustomizerParameter {
  const type = typeOf(value);
  return { ...known, type, value, control: type === known.type ? control : readControl('', value) };
}

function typeOf(value: ParameterValue): CustomizerParameter['type'] {
  if (typeof value === 'object') return 'vector';
  return typeof value === 'boolean' ? 'bool' : typeof value === 'string' ? 'string' : 'number';
}

interface Assignment {
  readonly name: string;
  /** Undefined where it is more than a plain value. */
  readonly value: ParameterValue | undefined;
  readonly start: number;
  readonly end: number;
  /** It stands before the first brace. */
  readonly isSetting: boolean;
}

/** Goes by tokens, so that a fault further on hides no parameter. */
function readAssignments(source: string): { assignments: Assignment[]; comments: Comment[] } {
  const comments: Comment[] = [];
  const assignments: Assignment[] = [];
  const tokens = new Tokenizer(source, (comment) => void comments.push(comment));
  let isSetting = true;
  try {
    let statement: Token[] = [];
    for (let token = tokens.next(); token.kind !== 'end'; token = tokens.next()) {
      if (statement.length === 0 && /^(?:include|use)$/.test(token.text)) {
        tokens.nextPath(); // no semicolon ends it
        continue;
      }
      const isSymbol = token.kind === 'symbol';
      if (isSymbol && token.text === '{') {
        isSetting = false;
        // What stands in braces by themselves belongs to the model like everything around them.
        if (statement.length > 0) skipBody(tokens);
        statement = [];
      } else if (isSymbol && token.text === ';') {
        const assignment = readAssignment(statement);
        if (assignment) assignments.push({ ...assignment, end: token.end, isSetting });
        statement = [];
      } else if (!(isSymbol && token.text === '}')) {
        statement.push(token);
      }
    }
  } catch {
    // The fault is told when the source is evaluated.
  }
  return { assignments, comments };
}

/** Goes on behind the brace that closes the one before. */
function skipBody(tokens: Tokenizer): void {
  for (let depth = 1; depth > 0;) {
    const { kind, text } = tokens.next();
    if (kind === 'end') return;
    if (kind === 'symbol' && text === '{') depth += 1;
    if (kind === 'symbol' && text === '}') depth -= 1;
  }
}

function readAssignment(
  statement: readonly Token[],
): Pick<Assignment, 'name' | 'value' | 'start'> | undefined {
  const [name, equals, ...value] = statement;
  if (name?.kind !== 'name' || equals?.text !== '=' || equals.kind !== 'symbol') return undefined;
  return { name: name.text, value: readValue(value), start: name.start };
}

function readValue(tokens: readonly Token[]): ParameterValue | undefined {
  const [first] = tokens;
  if (isInParentheses(tokens)) return readValue(tokens.slice(1, -1));
  if (tokens.length === 1) {
    if (first!.kind === 'string') return first!.value;
    if (first!.text === 'true' || first!.text === 'false') return first!.text === 'true';
  }
  const number = readNumber(tokens);
  if (number !== undefined) return number;
  if (first?.text !== '[' || tokens.at(-1)?.text !== ']') return undefined;
  const numbers = splitAtCommas(tokens.slice(1, -1)).map(readNumber);
  const isVector = numbers.length <= LONGEST_VECTOR && numbers.every((item) => item !== undefined);
  return isVector ? numbers : undefined;
}

function readNumber(tokens: readonly Token[]): number | undefined {
  const [first, ...rest] = tokens;
  if (tokens.length === 1) return first!.kind === 'number' ? first!.value : undefined;
  if (isInParentheses(tokens)) return readNumber(tokens.slice(1, -1));
  if (first?.kind !== 'symbol' || !/^[+-]$/.test(first.text)) return undefined;
  const value = readNumber(rest);
  return first.text === '-' && value !== undefined ? -value : value;
}

function isInParentheses(tokens: readonly Token[]): boolean {
  const [first, last] = [tokens[0], tokens.at(-1)];
  return first?.kind === 'symbol' && first.text === '(' && last?.text === ')';
}

function splitAtCommas(tokens: readonly Token[]): Token[][] {
  const parts: Token[][] = [[]];
  for (const token of tokens) {
    if (token.kind === 'symbol' && token.text === ',') parts.push([]);
    else parts.at(-1)!.push(token);
  }
  return parts;
}

/** "Global" parameters belong to no group: they are there for all of them. */
function groupAt(offset: number, comments: readonly Comment[]): string | undefined {
  const heading = comments
    .filter((comment) => comment.isBlock && comment.end <= offset)
    .map(({ text }) => headingIn(text))
    .findLast((name) => name !== undefined);
  return heading === 'Global' ? undefined : heading;
}

/** A line may have more around the name, such as "-- [Size] --". Longer comments are texts, unless one begins with it. */
function headingIn(comment: string): string | undefined {
  if (comment.includes('\n')) return /^\s*\[([^\]]+)\]/.exec(comment)?.[1]?.trim();
  const names = Array.from(comment.matchAll(/\[([^\]]+)\]/g), ([, name]) => name!.trim());
  return names.length > 0 ? names.join('-') : undefined;
}

function descriptionAbove(
  source: string,
  offset: number,
  comments: readonly Comment[],
): string | undefined {
  const lineStart = source.lastIndexOf('\n', offset - 1) + 1;
  if (source.slice(lineStart, offset).trim() !== '') return undefined;
  const above = comments.find(({ end, isBlock }) => !isBlock && end === lineStart - 1);
  const beginsLine =
    above && source.slice(source.lastIndexOf('\n', above.start - 1) + 1, above.start).trim() === '';
  return beginsLine ? above.text.trim() || undefined : undefined;
}

function isOnLine(source: string, offset: number, { start }: Comment): boolean {
  return start >= offset && /^[^\S\n]*$/.test(source.slice(offset, start));
}
