/** The shim's own names, those that bundles give their surroundings, and the words of the language. */
const unfitForBindings = new Set(
  `__mod globalThis Symbol exports module require
  arguments await break case catch class const continue debugger default delete do else enum eval export
  extends false finally for function if implements import in instanceof interface let new null package
  private protected public return static super switch this throw true try typeof var void while with yield`.split(
    /\s+/,
  ),
);

export interface KernelModuleShim {
  /** Yields the library when model code runs. */
  readonly moduleExpression: string;
  readonly exports: object;
  readonly exportPrefix?: string | undefined;
  /** Members that change, by the names of the functions that change them. */
  readonly settings?: Readonly<Record<string, string>> | undefined;
}

/** The text of a module that exports a loaded library: each member by its name, and all of it as default. */
export function createKernelModuleShim({
  moduleExpression,
  exports,
  exportPrefix = '__kernel_export',
  settings = {},
}: KernelModuleShim): string {
  const changes = new Map(Object.entries(settings));
  const changing = new Set(changes.values());
  const names = Object.keys(exports).filter((key) => key !== 'default' && isIdentifier(key));
  const members = names.map((name, position) => {
    // As a call without effects, a bundler drops every member that the model doesn't use.
    const member = `/* @__PURE__ */ (() => __mod[${JSON.stringify(name)}])()`;
    const setting = changes.get(name);
    if (setting !== undefined) {
      return `export const ${name} = (...given) => { __mod.${name}(...given); ${setting} = __mod.${setting}; };`;
    }
    if (changing.has(name)) return `export let ${name} = ${member};`;
    if (!unfitForBindings.has(name)) return `export const ${name} = ${member};`;
    const local = `${exportPrefix}_${position}`;
    return `const ${local} = ${member}; export { ${local} as ${name} };`;
  });
  return [`const __mod = ${moduleExpression};`, ...members, 'export default __mod;\n'].join('\n');
}

function isIdentifier(key: string): boolean {
  return /^[\p{ID_Start}$_][\p{ID_Continue}$\u200c\u200d]*$/u.test(key);
}
