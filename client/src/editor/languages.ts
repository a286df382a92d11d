/*
 * Picks the language support for a file by the ending of its name. Each entry holds a function
 * that imports its parser only when called, so a language costs nothing until such a file is
 * opened. Parsers of the stream kind are wrapped on the way out, and Python gets the docstring
 * handling added.
 */
import type { LanguageSupport, StreamParser } from '@codemirror/language';

type Load = () => Promise<LanguageSupport>;

/** The languages by how a file's name ends; the first one that fits counts. */
const languages: readonly (readonly [endings: readonly string[], load: Load])[] = [
  [['.tsx', '.jsx'], async () => (await import('./script-languages.ts')).elements()],
  [['.ts', '.mts', '.cts'], async () => (await import('./script-languages.ts')).typedScript()],
  [['.js', '.mjs', '.cjs', '.jscad'], async () => (await import('./script-languages.ts')).script()],
  [['.json', '.gltf'], async () => (await import('@codemirror/lang-json')).json()],
  [['.md'], async () => (await import('./markdown.ts')).markdown()],
  [['.py'], python],
  [['.scad'], async () => stream((await import('./modelling-languages.ts')).openscad)],
  [['.kcl'], async () => stream((await import('./modelling-languages.ts')).kcl)],
  [['.css'], async () => stream((await import('@codemirror/legacy-modes/mode/css')).css)],
  [
    ['.svg', '.xml', '.html', '.urdf', '.sdf'],
    async () => stream((await import('@codemirror/legacy-modes/mode/xml')).xml),
  ],
  [
    ['.yaml', '.yml'],
    async () => stream((await import('@codemirror/legacy-modes/mode/yaml')).yaml),
  ],
  [['.toml'], async () => stream((await import('@codemirror/legacy-modes/mode/toml')).toml)],
  [['.sh'], async () => stream((await import('@codemirror/legacy-modes/mode/shell')).shell)],
];

/** What knows the language that a file is written in. */
export async function languageOf(path: string): Promise<LanguageSupport | undefined> {
  // `PLATE.PY` is found as well, as long as the endings in the table are in lower case.
  const name = path.toLowerCase();
  const found = languages.find(([endings]) => endings.some((ending) => name.endsWith(ending)));
  // An unknown ending gives undefined, but a failed import rejects the promise.
  return found?.[1]();
}

async function python(): Promise<LanguageSupport> {
  const { LanguageSupport } = await import('@codemirror/language');
  const { language, support } = (await import('@codemirror/lang-python')).python();
  // The library's own support has to be passed on, since a new LanguageSupport carries only what
  // it is given. The place in this list doesn't decide whether the quotes are handled first, as
  // `docstrings` raises its own precedence.
  return new LanguageSupport(language, [support, (await import('./docstrings.ts')).docstrings]);
}

async function stream(parser: StreamParser<unknown>): Promise<LanguageSupport> {
  const { LanguageSupport, StreamLanguage } = await import('@codemirror/language');
  // Each call defines a new language, so two files of one kind don't share the same object.
  return new LanguageSupport(StreamLanguage.define(parser));
}
