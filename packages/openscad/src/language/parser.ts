/*
 * Turns the text of a model into a list of statements or a single expression, by recursive descent
 * with one token of lookahead. A parsing method finds `#token` on the first token it has to read
 * and leaves it on the first one behind. Statements call down into expressions, which pass through
 * binary, unary, power and postfix forms to single values. `#advance` moves `#token` and
 * `#previous` together, and `#refuse` needs both to place a fault. Paths in angle brackets break
 * this routine: the tokenizer must read them before it looks for another token.
 */
import type {
  Argument,
  BinaryOperator,
  Element,
  Expression,
  FunctionExpression,
  Modifier,
  Parameter,
  Position,
  Statement,
  UnaryOperator,
} from './syntax.ts';
import { SyntaxFault, Tokenizer, type Token } from './tokens.ts';

/** How strongly each operator binds its operands. */
const precedence: Readonly<Record<BinaryOperator, number>> = {
  '||': 1,
  '&&': 2,
  '==': 3,
  '!=': 3,
  '<': 4,
  '<=': 4,
  '>': 4,
  '>=': 4,
  '|': 5,
  '&': 6,
  '<<': 7,
  '>>': 7,
  '+': 8,
  '-': 8,
  '*': 9,
  '/': 9,
  '%': 9,
  '^': 10, // binds its right side first, and stronger than a sign before it
};

/**
 * Reads a source. Positions count from `base`. Throws a `SyntaxFault` at the first place that makes no sense.
 */
export function parseSource(text: string, base: Position): Statement[] {
  return new Parser(text, base).parseFile();
}

/** Reads an expression by itself, such as the value of a parameter. */
export function parseExpression(text: string): Expression {
  return new Parser(text, 0).parseOnlyExpression();
}

class Parser {
  readonly #text: string;
  /**
   * Added to the positions in the tree only: a `SyntaxFault` carries the bare offset in `#text`.
   */
  readonly #base: Position;
  readonly #tokens: Tokenizer;
  #token: Token;
  /**
   * Tells where a missing mark belongs, and whether the last text ran over a line end. Undefined
   * until the first token is passed.
   */
  #previous: Token | undefined;

  constructor(text: string, base: Position) {
    this.#text = text;
    this.#base = base;
    this.#tokens = new Tokenizer(text);
    this.#token = this.#tokens.next();
  }

  parseFile(): Statement[] {
    const statements: Statement[] = [];
    try {
      while (this.#token.kind !== 'end') this.#parseStatement(statements);
    } catch (error) {
      // A `SyntaxFault` passes through as it is. The recursion follows the nesting of the source,
      // so the token reached so far tells where it went too deep.
      if (!(error instanceof RangeError)) throw error; // the stack is full
      throw new SyntaxFault('This is nested too deeply.', this.#token.start);
    }
    return statements;
  }

  parseOnlyExpression(): Expression {
    const expression = this.#parseExpression();
    // Without this, "1 2" would pass as 1 and the rest would be dropped silently.
    if (this.#token.kind !== 'end') this.#refuse('the end');
    return expression;
  }

  // Statements

  #parseStatement(into: Statement[]): void {
    // A lone semicolon adds nothing to the list, so a call may well push no statement.
    if (this.#take(';')) return;
    if (this.#is('{')) {
      into.push({ kind: 'block', statements: this.#parseBlock() });
      return;
    }
    const { kind, text } = this.#token;
    // `if` is not among these words, because a modifier may stand before it:
    // `#parseAssignmentOrInstantiation` reads both.
    if (kind === 'name') {
      if (text === 'module') return void into.push(this.#parseModule());
      if (text === 'include' || text === 'use') return void into.push(this.#parseFileUse(text));
      if (text === 'function') return void into.push(this.#parseFunctionDefinition());
    }
    into.push(this.#parseAssignmentOrInstantiation());
  }

  #parseBlock(): Statement[] {
    // Kept so that a missing brace is reported where the block opens rather than at the end of the
    // file.
    const { start } = this.#token;
    this.#expect('{');
    const statements: Statement[] = [];
    while (!this.#is('}')) {
      if (this.#token.kind === 'end') throw new SyntaxFault('This "{" has no "}".', start);
      this.#parseStatement(statements);
    }
    this.#expect('}');
    return statements;
  }

  /** What a module instantiation or an `if` applies to. */
  #parseBody(): Statement[] {
    // Both forms give a list: `{}` and a lone semicolon an empty one, a single statement a list of
    // one.
    if (this.#is('{')) return this.#parseBlock();
    const statements: Statement[] = [];
    this.#parseStatement(statements);
    return statements;
  }

  #parseModule(): Statement {
    this.#advance();
    // The position is that of the name, since the keyword is already passed. A function, in
    // contrast, is placed at its keyword.
    const at = this.#position();
    const name = this.#expectName('the name of the module');
    const parameters = this.#parseParameters();
    return { kind: 'module', name, parameters, body: this.#parseBody(), at };
  }

  #parseFunctionDefinition(): Statement {
    const start = this.#token.start;
    this.#advance();
    const name = this.#expectName('the name of the function');
    const definition = this.#parseFunctionRest(start, true);
    this.#expect(';');
    return { kind: 'functionDefinition', name, definition };
  }

  #parseFileUse(kind: 'include' | 'use'): Statement {
    const at = this.#position();
    // `#token` is still the keyword, so the tokenizer stands right behind it and can read the path
    // as raw text. Had `#advance` come first, "<" would be gone as a symbol. The two lines below
    // then do the work of `#advance` by hand.
    const path = this.#tokens.nextPath();
    this.#previous = this.#token;
    this.#token = this.#tokens.next();
    // A failed match leaves the tokenizer where it was, so `#token` is now what stands in place of
    // the path, and the message names it. No semicolon is asked for: one that follows is an empty
    // statement.
    if (path === undefined) this.#refuse('a path in angle brackets');
    return { kind, path, at };
  }

  #parseAssignmentOrInstantiation(): Statement {
    const modifier = this.#parseModifier();
    const at = this.#position();
    const name = this.#expectName('a statement');
    // Behind a modifier an "=" is no assignment, so that `#a = 1;` fails at the missing "(".
    if (modifier === undefined && this.#take('=')) {
      const value = this.#parseExpression();
      this.#expect(';');
      return { kind: 'assignment', name, value, at };
    }
    if (name === 'if') return this.#parseIf(modifier, at);
    this.#expect('(');
    const args = this.#parseArguments(')');
    // Nothing is left here that could be a child, so this call surely throws. It makes `{ cube(1)
    // }` complain of a missing semicolon behind the bracket, where `#parseBody` would ask for a
    // statement.
    if (this.#is('}') || this.#token.kind === 'end') this.#expect(';');
    const isBare = this.#take(';');
    const children = isBare ? [] : this.#parseBody();
    return { kind: 'instantiation', name, args, children, isBare, modifier, at };
  }

  #parseIf(modifier: Modifier | undefined, at: Position): Statement {
    this.#expect('(');
    const test = this.#parseExpression();
    this.#expect(')');
    // Looked at before `#parseBody` takes the semicolon. `if (a);` is bare, but `if (a); else
    // cube(1);` is not. An `else` goes to the nearest `if`, as the inner one looks for it first.
    const isEmpty = this.#is(';');
    const whenTrue = this.#parseBody();
    const hasElse = this.#takeName('else');
    const whenFalse = hasElse ? this.#parseBody() : [];
    return { kind: 'if', test, whenTrue, whenFalse, isBare: isEmpty && !hasElse, modifier, at };
  }

  /** Of several marks the strongest one counts. */
  #parseModifier(): Modifier | undefined {
    let strongest: Modifier | undefined;
    for (;;) {
      // `find` stops at the first mark that `#take` accepts, so one round takes at most one mark.
      // In "#*" the "#" comes first with rank 3, then "*" with rank 0 replaces it. In "%#" the "%"
      // stays, since 2 is less than 3.
      const mark = (['*', '!', '%', '#'] as const).find((one) => this.#take(one));
      if (mark === undefined) return strongest;
      if (strongest === undefined || '*!%#'.indexOf(mark) < '*!%#'.indexOf(strongest)) {
        strongest = mark;
      }
    }
  }

  #parseParameters(): Parameter[] {
    this.#expect('(');
    const parameters: Parameter[] = [];
    // The closing bracket is tried again behind the commas, so `(a, b,)` is accepted, while `(,
    // a)` fails for want of a name.
    while (!this.#take(')')) {
      const name = this.#expectName('the name of a parameter');
      const initial = this.#take('=') ? this.#parseExpression() : undefined;
      parameters.push({ name, initial });
      this.#expectCommaUnless(')');
    }
    return parameters;
  }

  /** The arguments of a call, up to and with what closes them. */
  #parseArguments(closing: ')' | ';'): Argument[] {
    const args: Argument[] = [];
    while (!this.#take(closing)) {
      args.push(this.#parseArgument());
      this.#expectCommaUnless(closing);
    }
    return args;
  }

  #parseArgument(): Argument {
    const at = this.#position();
    const value = this.#parseExpression();
    // One token of lookahead cannot tell `size = 3` from `size + 3`, so a whole expression is read
    // first. If it turns out to be a mere name with "=" behind it, it was the name of the
    // argument. "==" is a token of its own and does not get here.
    return value.kind === 'name' && this.#take('=')
      ? { name: value.name, value: this.#parseExpression(), at }
      : { name: undefined, value, at };
  }

  // Expressions

  #parseExpression(): Expression {
    const { kind, text, start } = this.#token;
    if (kind === 'name') {
      if (text === 'function') {
        this.#advance();
        return this.#parseFunctionRest(start, false);
      }
      // The body reaches as far as an expression can: in `let (a = 1) a + 2` the sum belongs to
      // the body.
      if (text === 'let') return this.#parseLet(() => this.#parseExpression());
      if (text === 'assert' || text === 'echo') return this.#parseCheck(text);
    }
    const test = this.#parseBinary(1);
    if (!this.#take('?')) return test;
    const whenTrue = this.#parseExpression();
    this.#expect(':');
    // The last branch is a full expression again, so `a ? 1 : b ? 2 : 3` groups as `a ? 1 : (b ? 2
    // : 3)`.
    return { kind: 'conditional', test, whenTrue, whenFalse: this.#parseExpression() };
  }

  /**
   * Serves definitions and functions used as values: only a named one has "=" before its body.
   * `start` is an offset without the base, which is added here.
   */
  #parseFunctionRest(start: number, isNamed: boolean): FunctionExpression {
    const parameters = this.#parseParameters();
    if (isNamed) this.#expect('=');
    const body = this.#parseExpression();
    return { kind: 'function', parameters, body, at: this.#base + start };
  }

  /**
   * The caller's `parseBody` decides whether an expression or a list element follows. It must run
   * after the bindings are read, as it starts from the current token.
   */
  #parseLet<Body extends Expression | Element>(parseBody: () => Body) {
    this.#advance();
    this.#expect('(');
    const bindings = this.#parseArguments(')');
    return { kind: 'let', bindings, body: parseBody() } as const;
  }

  #parseCheck(kind: 'assert' | 'echo'): Expression {
    const at = this.#position();
    this.#advance();
    this.#expect('(');
    const args = this.#parseArguments(')');
    // The body may be absent. It is taken to be so at the end or at a mark that can only close or
    // separate, as in `[echo(1), 2]`. The test cannot mistake a text for such a mark, because the
    // `text` of a string token is just a quote.
    const isLast = this.#token.kind === 'end' || /^[)\]};,:]$/.test(this.#token.text);
    return { kind, args, body: isLast ? undefined : this.#parseExpression(), at };
  }

  /**
   * Reads operators that bind at least as strongly as `weakest`. The right side asks for one step
   * more, which groups equal operators from the left: in `8 - 3 - 2` the right side of the first
   * "-" needs strength 9, stops at the second "-" with 8, and the result is 3. In `1 + 2 * 3` the
   * "*" has 9, so the right side takes it.
   */
  #parseBinary(weakest: number): Expression {
    let left = this.#parseUnary();
    for (;;) {
      const { text } = this.#token;
      // Only symbols are looked up: a name such as "constructor" would find what every object
      // inherits. 0 stands for no operator, and symbols such as ")" give undefined.
      const strength = this.#token.kind === 'symbol' ? precedence[text as BinaryOperator] : 0;
      if (strength === undefined || strength < weakest || strength === 0) return left;
      const at = this.#position();
      this.#advance();
      const right = this.#parseBinary(strength + 1);
      left = { kind: 'binary', operator: text as BinaryOperator, left, right, at };
    }
  }

  #parseUnary(): Expression {
    const { text, kind } = this.#token;
    if (kind !== 'symbol' || !/^[-+!~]$/.test(text)) return this.#parsePower();
    const at = this.#position();
    this.#advance();
    // The operand includes a power but no other binary operator: `-2 ^ 2` is -(2 ^ 2), thus -4,
    // while `-a * b` is (-a) * b. Signs may be stacked, as in `!!a`.
    const operand = this.#parseUnary();
    return { kind: 'unary', operator: text as UnaryOperator, operand, at };
  }

  #parsePower(): Expression {
    const left = this.#parsePostfix();
    if (!this.#is('^')) return left;
    const at = this.#position();
    this.#advance();
    // Going back through `#parseUnary` allows a sign, as in `2 ^ -1`, and groups from the right:
    // `2 ^ 3 ^ 2` is 2 ^ 9, thus 512.
    const right = this.#parseUnary();
    return { kind: 'binary', operator: '^', left, right, at };
  }

  #parsePostfix(): Expression {
    let expression = this.#parsePrimary();
    for (;;) {
      // Taken before the bracket is passed, so a call is placed at its "(" and not where the
      // callee begins. Each round wraps what was read so far, so `a.b[0](1)` calls the result of
      // the index.
      const at = this.#position();
      if (this.#take('(')) {
        expression = { kind: 'call', callee: expression, args: this.#parseArguments(')'), at };
      } else if (this.#take('[')) {
        expression = { kind: 'index', of: expression, index: this.#parseExpression() };
        this.#expect(']');
      } else if (this.#take('.')) {
        expression = { kind: 'member', of: expression, name: this.#expectName('a member') };
      } else {
        return expression;
      }
    }
  }

  #parsePrimary(): Expression {
    const token = this.#token;
    const at = this.#position();
    if (token.kind === 'number' || token.kind === 'string') {
      this.#advance();
      return { kind: 'literal', value: token.value };
    }
    if (this.#take('(')) {
      // Round brackets leave no node behind: the shape of the tree alone keeps the grouping.
      const expression = this.#parseExpression();
      this.#expect(')');
      return expression;
    }
    if (this.#take('[')) return this.#parseListOrRange(at);
    const name = this.#expectName('a value');
    if (name === 'true' || name === 'false') return { kind: 'literal', value: name === 'true' };
    if (name === 'undef') return { kind: 'literal', value: undefined };
    return { kind: 'name', name, at };
  }

  #parseListOrRange(at: Position): Expression {
    if (this.#take(']')) return { kind: 'list', elements: [] };
    const first = this.#parseElement();
    // Only a plain value can begin a range. A conditional has already used up its own ":", so `[a
    // ? 1 : 2]` stays a list. In `[0:10]` the second value is the end, but in `[0:2:10]` it is the
    // step, and the third is the end.
    if (first.kind === 'value' && this.#take(':')) {
      const second = this.#parseExpression();
      const third = this.#take(':') ? this.#parseExpression() : undefined;
      this.#expect(']');
      return third === undefined
        ? { kind: 'range', begin: first.value, step: undefined, end: second, at }
        : { kind: 'range', begin: first.value, step: second, end: third, at };
    }
    const elements = [first];
    while (!this.#take(']')) {
      this.#expectCommaUnless(']');
      // Behind a trailing comma, as in `[1, 2,]`, no element follows.
      if (!this.#is(']')) elements.push(this.#parseElement());
    }
    return { kind: 'list', elements };
  }

  #parseElement(): Element {
    const { kind, text } = this.#token;
    const at = this.#position();
    if (kind === 'name') {
      if (text === 'for') return this.#parseForElement();
      if (text === 'if') return this.#parseIfElement();
      if (text === 'let') return this.#parseLet(() => this.#parseElement());
      if (text === 'each') {
        this.#advance();
        return { kind: 'each', body: this.#parseElement(), at };
      }
    }
    // `[(for (i = [0:2]) i)]` holds an element in brackets, but `[(1 + 2) * 3]` a value whose
    // first bracket is only its beginning. Such a value must go to `#parseExpression` whole, or "*
    // 3" would be left over.
    if (this.#is('(') && this.#opensElement()) {
      this.#advance();
      const element = this.#parseElement();
      this.#expect(')');
      return element;
    }
    return { kind: 'value', value: this.#parseExpression() };
  }

  /** Whether the bracket here stands around a `for`, `if` or `each`, maybe behind a `let`, rather than around a value. */
  #opensElement(): boolean {
    // A second tokenizer looks ahead from the same place, so that the parser's own does not move.
    const ahead = new Tokenizer(this.#text, undefined, this.#token.start);
    let depth = 0; // of the brackets behind `let`
    for (let isLet = false; ;) {
      const { kind, text } = ahead.next();
      if (kind === 'end') return false;
      // Skips the bindings of a `let` by counting brackets: in `(let (a = (1)) for …` the depth
      // goes 1, 2, 1, 0, and then `for` decides. A bracket inside a text does not count, since a
      // string token shows only its quote.
      if (isLet) {
        if (text === '(') depth += 1;
        if (text === ')') depth -= 1;
        isLet = depth > 0;
      } else if (text === 'let') {
        isLet = true;
      } else if (text !== '(') {
        return kind === 'name' && /^(?:for|if|each)$/.test(text);
      }
    }
  }

  #parseForElement(): Element {
    const at = this.#position();
    this.#advance();
    this.#expect('(');
    const args: Argument[] = [];
    // Whether ")" or ";" ends the first part is known only on reaching it, so `#parseArguments`
    // does not fit. `for (i = [0:3])` runs over values, while `for (i = 0; i < 3; i = i + 1)` is a
    // loop with a test and a step.
    while (!this.#is(')') && !this.#is(';')) {
      args.push(this.#parseArgument());
      if (!this.#is(')') && !this.#is(';')) this.#expect(',');
    }
    if (this.#take(')')) return { kind: 'for', bindings: args, body: this.#parseElement(), at };
    this.#expect(';');
    const test = this.#parseExpression();
    this.#expect(';');
    const next = this.#parseArguments(')');
    return { kind: 'loop', initial: args, test, next, body: this.#parseElement(), at };
  }

  #parseIfElement(): Element {
    this.#advance();
    this.#expect('(');
    const test = this.#parseExpression();
    this.#expect(')');
    const whenTrue = this.#parseElement();
    const whenFalse = this.#takeName('else') ? this.#parseElement() : undefined;
    return { kind: 'if', test, whenTrue, whenFalse };
  }

  // Tokens

  #position(): Position {
    return this.#base + this.#token.start;
  }

  #advance(): void {
    // Set before the next token is read: if that throws, `#refuseOpenText` must already see the
    // text just passed.
    this.#previous = this.#token;
    try {
      this.#token = this.#tokens.next();
    } catch (error) {
      this.#refuseOpenText(); // what was meant as a text may begin with "°"
      throw error;
    }
  }

  #is(symbol: string): boolean {
    return this.#token.kind === 'symbol' && this.#token.text === symbol;
  }

  #take(symbol: string): boolean {
    const isHere = this.#is(symbol);
    if (isHere) this.#advance();
    return isHere;
  }

  #takeName(name: string): boolean {
    const isHere = this.#token.kind === 'name' && this.#token.text === name;
    if (isHere) this.#advance();
    return isHere;
  }

  #expect(symbol: string): void {
    if (!this.#take(symbol)) this.#refuse(`"${symbol}"`);
  }

  #expectCommaUnless(closing: string): void {
    if (!this.#is(closing) && !this.#take(',')) this.#refuse(`"," or "${closing}"`);
    while (this.#take(',')); // published models have more than one in a row
  }

  #expectName(role: string): string {
    const { kind, text } = this.#token;
    if (kind !== 'name') this.#refuse(role);
    this.#advance();
    return text;
  }

  /** A missing semicolon or bracket is missing where the text before it ends. */
  #refuse(expected: string): never {
    this.#refuseOpenText();
    const { kind, text, start } = this.#token;
    const found =
      kind === 'end' ? 'the end of the file' : kind === 'string' ? 'a text' : `"${text}"`;
    // `"," or ")"` counts as a mark too, since the pattern looks only at the beginning. In "a =
    // 1", a new line and "b = 2;", the missing semicolon is reported at offset 5, right behind the
    // 1, and not at the "b".
    const isMark = /^"[;)\]},:]"/.test(expected);
    const offset = isMark || kind === 'end' ? (this.#previous?.end ?? 0) : start;
    throw new SyntaxFault(`Expected ${expected}, but found ${found}.`, offset);
  }

  /** Without its closing quote, a text goes on to the next one in the file, and what follows makes no sense. */
  #refuseOpenText(): void {
    const previous = this.#previous;
    if (previous?.kind !== 'string') return;
    // Looks at the source, as the token's value has lost its line ends. A text over several lines
    // is allowed, so this is asked only once something else has failed.
    if (/[\r\n]/.test(this.#text.slice(previous.start, previous.end))) {
      throw new SyntaxFault('Does this text lack its closing quote?', previous.start);
    }
  }
}
