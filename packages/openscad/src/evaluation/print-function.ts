/*
 * Turns a parsed function back into text by walking its syntax tree, so the result follows the
 * tree and not the spacing or brackets of the source. Expressions, list elements and arguments
 * each have their own printer, and these call one another down to names and literals. Nothing is
 * evaluated and no state is kept, so equal trees give equal texts.
 */
import type { Argument, Element, Expression, FunctionExpression } from '../language/syntax.ts';
import { quoteValue } from '../values/values.ts';

/** A function as `echo` and `str` show it. Libraries compare these texts, so brackets and spaces count. */
export function printFunction({ parameters, body }: FunctionExpression): string {
  const listed = parameters.map(({ name, initial }) => printNamed(name, initial));
  return `function(${listed.join(', ')}) ${print(body)}`;
}

function print(expression: Expression): string {
  switch (expression.kind) {
    case 'literal': {
      const { value } = expression;
      return typeof value === 'string'
        ? `"${value.replace(/["\\\n\r\t]/g, escape)}"`
        : quoteValue(value);
    }
    case 'name':
      return expression.name;
    case 'unary': {
      const { operator, operand } = expression;
      // A leading plus is dropped, so `+x` prints as `x`, while `-x` keeps its sign.
      return `${operator === '+' ? '' : operator}${print(operand)}`;
    }
    case 'binary':
      // Brackets come from the nesting alone: `a + b * c` gives `(a + (b * c))`, the outermost
      // pair included.
      return `(${print(expression.left)} ${expression.operator} ${print(expression.right)})`;
    case 'conditional': {
      const { test, whenTrue, whenFalse } = expression;
      return `(${print(test)} ? ${print(whenTrue)} : ${print(whenFalse)})`;
    }
    case 'list':
      return `[${expression.elements.map(printElement).join(', ')}]`;
    case 'range': {
      const { begin, step, end } = expression;
      // A range without a step stays in its short form, `[0 : 10]`, and no default is filled in.
      return `[${[begin, ...(step ? [step] : []), end].map(print).join(' : ')}]`;
    }
    case 'index':
      return `${print(expression.of)}[${print(expression.index)}]`;
    case 'member':
      return `${print(expression.of)}.${expression.name}`;
    case 'call': {
      const callee = print(expression.callee);
      // Only a plain name is called without brackets: `f(1)(2)` becomes `(f(1))(2)`.
      const called = expression.callee.kind === 'name' ? callee : `(${callee})`;
      return `${called}(${printArguments(expression.args)})`;
    }
    case 'function':
      return printFunction(expression);
    case 'let':
      return `let(${printArguments(expression.bindings)}) ${print(expression.body)}`;
    case 'assert':
    case 'echo': {
      const { kind, args, body } = expression;
      return `${kind}(${printArguments(args)})${body ? ` ${print(body)}` : ''}`;
    }
  }
}

function printElement(element: Element): string {
  const inner = (part: Element) => `(${printElement(part)})`;
  switch (element.kind) {
    case 'value':
      return print(element.value);
    case 'each':
      return `each ${inner(element.body)}`;
    case 'if': {
      const { test, whenTrue, whenFalse } = element;
      return `if(${print(test)}) ${inner(whenTrue)}${whenFalse ? ` else ${inner(whenFalse)}` : ''}`;
    }
    case 'let': {
      const { bindings, body } = element;
      // A plain value follows `let(...)` bare, but a nested `each`, `if` or `for` gets brackets.
      const isExpression = body.kind === 'value';
      return `let(${printArguments(bindings)}) ${isExpression ? printElement(body) : inner(body)}`;
    }
    case 'for':
      return `for(${printArguments(element.bindings)}) ${inner(element.body)}`;
    case 'loop': {
      const { initial, test, next, body } = element;
      // Semicolons stand without spaces, unlike the commas within each part: `for(i = 0;(i < 3);i
      // = (i + 1)) i`.
      const head = [printArguments(initial), print(test), printArguments(next)].join(';');
      return `for(${head}) ${printElement(body)}`;
    }
  }
}

function printArguments(args: readonly Argument[]): string {
  return args.map(({ name, value }) => printNamed(name, value)).join(', ');
}

function printNamed(name: string | undefined, value: Expression | undefined): string {
  // Serves parameters and arguments alike: `x = 1` with both, `x` without a value, `1` without a
  // name.
  return [name, value && print(value)].filter((part) => part !== undefined).join(' = ');
}

const escapes: Readonly<Record<string, string>> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' };

function escape(character: string): string {
  // Quotes and backslashes aren't in the table and get a backslash in front of themselves.
  return escapes[character] ?? `\\${character}`;
}
