import type { Position, Statement } from '../language/syntax.ts';
import { candidatePaths } from './references.ts';
import type { ParsedSource, ParsedSources } from './source-files.ts';

export interface GivenFiles {
  /** The rooted path of the source that is rendered. */
  readonly entryPath: string;
  /** The texts of sources, by rooted path. */
  readonly files: ReadonlyMap<string, string>;
  readonly binaryFiles: ReadonlyMap<string, Uint8Array>;
}

/** A place as people look for it: in the entry, with the name of the file where it is another one. */
export interface Place {
  readonly offset: number;
  readonly fileName: string | undefined;
  readonly lineNumber: number;
}

interface OpenFile extends ParsedSource {
  readonly path: string;
  /** Where another file names it; nothing for the entry. */
  readonly namedAt: Position | undefined;
}

/** The files of one render, and what every position in them means. */
export class ModelFiles {
  readonly entry: OpenFile;
  /** Where the model looked for files with data in vain. */
  readonly missed = new Set<string>();
  readonly #given: GivenFiles;
  readonly #sources: ParsedSources;
  readonly #open: OpenFile[] = [];

  constructor(source: string, given: GivenFiles, sources: ParsedSources) {
    this.#given = given;
    this.#sources = sources;
    this.entry = this.#openFile(given.entryPath, source, undefined);
  }

  /** The source that a file names, or nothing when there is none. */
  source({ path, at }: Extract<Statement, { kind: 'include' | 'use' }>): OpenFile | undefined {
    const candidates = candidatePaths(this.#fileAt(at).path, path);
    const found = candidates.find((candidate) => this.#given.files.has(candidate));
    if (found === undefined) return undefined;
    const known = this.#open.find((file) => file.path === found);
    return known ?? this.#openFile(found, this.#given.files.get(found)!, at);
  }

  /** Whether any source that the model names lies in this folder of the project. */
  hasSourceIn(folder: string): boolean {
    return [...this.#given.files.keys()].some((path) => path.startsWith(`${folder}/`));
  }

  /** The bytes of a file that a source names. */
  data(path: string, at: Position): Uint8Array | undefined {
    const { files, binaryFiles } = this.#given;
    for (const candidate of candidatePaths(this.#fileAt(at).path, path, this.entry.path)) {
      const bytes = binaryFiles.get(candidate);
      if (bytes) return bytes;
      const text = files.get(candidate);
      if (text !== undefined) return new TextEncoder().encode(text);
      this.missed.add(candidate);
    }
    return undefined;
  }

  isInEntry(position: Position): boolean {
    return this.#fileAt(position) === this.entry;
  }

  /** Counts from the start of the file that the position is in, so it stays the same from render to render. */
  offsetOf(position: Position): number {
    return position - this.#fileAt(position).base;
  }

  placeOf(position: Position): Place {
    const file = this.#fileAt(position);
    const lineNumber = file.text.slice(0, position - file.base).split('\n').length;
    let outer = file;
    let offset = position - file.base;
    while (outer.namedAt !== undefined) {
      const { namedAt } = outer;
      outer = this.#fileAt(namedAt);
      offset = namedAt - outer.base;
    }
    return { offset, lineNumber, fileName: file === this.entry ? undefined : file.path };
  }

  #fileAt(position: Position): OpenFile {
    const isAt = ({ base, text }: OpenFile) => position >= base && position <= base + text.length;
    return this.#open.find(isAt) ?? this.entry;
  }

  #openFile(path: string, text: string, namedAt: Position | undefined): OpenFile {
    const file = { ...this.#sources.parse(path, text), path, namedAt };
    this.#open.push(file);
    return file;
  }
}
