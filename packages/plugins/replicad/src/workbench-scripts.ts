/**
 * Scripts of the library's own workbench import nothing: their function "main" is given the library, often under the
 * name "replicad", or takes what it needs out of it.
 */
export function isWorkbenchScript(source: string): boolean {
  if (/\breplicad\b/.test(source)) return true;
  const taken = /\bmain\b\s*[=:]?\s*(?:async\b\s*)?(?:function\b\s*\w*\s*)?\(\s*\{([^}]*)\}/.exec(
    source,
  );
  return taken !== null && libraryMember.test(taken[1]!);
}

/** Such as "drawCircle" or "EdgeFinder". Other models take their parameters there. */
const libraryMember = /\b(?:draw|(?:draw|sketch|make)[A-Z]\w*|\w*(?:Finder|Sketcher))\b/;
