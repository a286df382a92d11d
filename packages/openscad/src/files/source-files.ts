import { parseSource } from '../language/parser.ts';
import type { Position, Statement } from '../language/syntax.ts';
import { SyntaxFault } from '../language/tokens.ts';

export interface ParsedSource {
  readonly text: string;
  /** The position of its first character. */
  readonly base: Position;
  readonly statements: readonly Statement[];
  readonly fault: SyntaxFault | undefined;
}

const HIGHEST_BASE = 2 ** 30; // positions stay small integers, which need no memory of their own

/**
 * Sources as they were last read. Libraries may have tens of thousands of lines and rarely change between two
 * renders.
 */
export class ParsedSources {
  readonly #byName = new Map<string, ParsedSource>();
  #nextBase = 0;

  parse(name: string, text: string): ParsedSource {
    const known = this.#byName.get(name);
    if (known?.text === text) return known;
    const base = this.#reserve(text.length);
    const parsed = { text, base, ...parse(text, base) };
    this.#byName.set(name, parsed);
    return parsed;
  }

  clear(): void {
    this.#byName.clear();
  }

  #reserve(length: number): Position {
    if (this.#nextBase > HIGHEST_BASE) {
      this.clear();
      this.#nextBase = 0;
    }
    const base = this.#nextBase;
    this.#nextBase += length + 1; // a fault may stand behind the last character
    return base;
  }
}

function parse(text: string, base: Position): Pick<ParsedSource, 'statements' | 'fault'> {
  try {
    return { statements: parseSource(text, base), fault: undefined };
  } catch (fault) {
    if (!(fault instanceof SyntaxFault)) throw fault;
    return { statements: [], fault };
  }
}
