import type { Report, Severity } from './evaluation/run.ts';
import type { ModelFiles } from './files/model-files.ts';
import type { ModelFault } from './language/model-fault.ts';
import type { Position } from './language/syntax.ts';

export interface Diagnostic {
  readonly message: string;
  readonly severity: Severity;
  /** The byte offset in the UTF-8 text of the entry. */
  readonly start: number;
}

const MOST_DIAGNOSTICS = 100; // a loop may repeat its fault a million times
const MOST_ECHO = 100_000; // characters
const MOST_LINE = 10_000; // one long list leaves room for what comes after it

/** Gathers what a model tells while it runs. */
export class RunReport implements Report {
  entryCall: Position | undefined;
  readonly #files: ModelFiles;
  readonly #diagnostics = new Map<string, Diagnostic>();
  #echo = '';

  constructor(files: ModelFiles) {
    this.#files = files;
  }

  get diagnostics(): readonly Diagnostic[] {
    return [...this.#diagnostics.values()];
  }

  get hasErrors(): boolean {
    return this.diagnostics.some(({ severity }) => severity === 'error');
  }

  get echoed(): string | undefined {
    return this.#echo === '' ? undefined : this.#echo;
  }

  warn(message: string, at: Position): void {
    this.#add('warning', message, at);
  }

  fail(message: string, at: Position): void {
    this.#add('error', message, at);
  }

  failWith({ message, at, isWarning, entryCall }: ModelFault): void {
    this.#add(isWarning ? 'warning' : 'error', message, at, entryCall);
  }

  echo(text: string): void {
    const left = Math.min(MOST_LINE, MOST_ECHO - this.#echo.length);
    if (left <= 0) return;
    this.#echo += text.length <= left ? `${text}\n` : `${text.slice(0, left)}…\n`;
  }

  /** A fault in another file is told where the entry calls what leads there, or else where it names that file. */
  #add(severity: Severity, message: string, at: Position, entryCall = this.entryCall): void {
    const key = `${severity} ${at} ${message}`;
    const isFull = this.#diagnostics.size >= MOST_DIAGNOSTICS && severity === 'warning';
    const isError = this.#diagnostics.has(`error ${at} ${message}`);
    if (isFull || isError || this.#diagnostics.has(key)) return;
    const { fileName, lineNumber, offset } = this.#files.placeOf(at);
    const isElsewhere = fileName !== undefined;
    const place = isElsewhere ? `${fileName}, line ${lineNumber}: ` : '';
    const { entry } = this.#files;
    const shownAt = isElsewhere && entryCall !== undefined ? entryCall - entry.base : offset;
    const start = Buffer.byteLength(entry.text.slice(0, shownAt));
    this.#diagnostics.set(key, { message: `${place}${message}`, severity, start });
  }
}
