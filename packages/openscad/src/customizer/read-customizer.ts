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
 * of them: the line above describes one, what follows on its line limits its values, and "[Name]" begins a group.
 */
export function readCustomizer(source: string): CustomizerOutput {
  const { assignments, comments } = readAssignments(source);
  const params = new Map<string, CustomizerParameter>();
  for (const { name, value, start, end } of assignments) {
    const group = groupAt(start, comments);
    if (group === 'Hidden') continue;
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

function typeOf(value: ParameterValue): CustomizerParameter['type'] {
  if (typeof value === 'object') return 'vector';
  return typeof value === 'boolean' ? 'bool' : typeof value === 'string' ? 'string' : 'number';
}

interface Assignment {
  readonly name: string;
  readonly value: ParameterValue;
  readonly start: number;
  readonly end: number;
}

/** Goes by tokens, so that a fault further on hides no parameter. */
function readAssignments(source: string): { assignments: Assignment[]; comments: Comment[] } {
  const comments: Comment[] = [];
  const assignments: Assignment[] = [];
  const tokens = new Tokenizer(source, (comment) => void comments.push(comment));
  try {
    let statement: Token[] = [];
    for (
      let token = tokens.next();
      token.kind !== 'end' && token.text !== '{';
      token = tokens.next()
    ) {
      if (statement.length === 0 && /^(?:include|use)$/.test(token.text)) {
        tokens.nextPath(); // no semicolon ends it
        continue;
      }
      statement.push(token);
      if (token.text !== ';' || token.kind !== 'symbol') continue;
      const assignment = readAssignment(statement);
      if (assignment) assignments.push(assignment);
      statement = [];
    }
  } catch {
    // The fault is told when the source is evaluated.
  }
  return { assignments, comments };
}

function readAssignment(statement: readonly Token[]): Assignment | undefined {
  const [name, equals, ...rest] = statement;
  if (name?.kind !== 'name' || equals?.text !== '=' || equals.kind !== 'symbol') return undefined;
  const value = readValue(rest.slice(0, -1));
  if (value === undefined) return undefined;
  return { name: name.text, value, start: name.start, end: rest.at(-1)!.end };
}

function readValue(tokens: readonly Token[]): ParameterValue | undefined {
  const [first] = tokens;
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
  const [first, second] = tokens;
  if (tokens.length === 1 && first!.kind === 'number') return first!.value;
  const isNegative = tokens.length === 2 && first!.text === '-';
  return isNegative && second?.kind === 'number' ? -second.value : undefined;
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
    .map(({ text }) => /^\s*\[([^\]]+)\]/.exec(text)?.[1]?.trim())
    .findLast((name) => name !== undefined);
  return heading === 'Global' ? undefined : heading;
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
