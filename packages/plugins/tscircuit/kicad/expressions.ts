/** A list such as `(pad "1" smd rect)`, with its words in their order. */
export type Expression = readonly (string | Expression)[];

/** Reads the text of a KiCad file. */
export function parseExpressions(text: string): Expression[] {
  const open: (string | Expression)[][] = [[]];
  for (const [token, quoted] of text.matchAll(/"((?:[^"\\]|\\.)*)"|[()]|[^\s()"]+/g)) {
    if (token === '(') open.push([]);
    else if (token === ')') {
      const list = open.pop()!;
      open.at(-1)!.push(list);
    } else open.at(-1)!.push(quoted ?? token);
  }
  return open[0] as Expression[];
}

/** The lists with this first word. */
export function membersOf(expression: Expression, name: string): Expression[] {
  return expression.filter((member) => Array.isArray(member) && member[0] === name) as Expression[];
}

/** The numbers of the first such list: `(at 1 2)` gives 1 and 2. */
export function numbersOf(expression: Expression, name: string): number[] {
  return (membersOf(expression, name)[0] ?? []).slice(1).map(Number).filter(Number.isFinite);
}
