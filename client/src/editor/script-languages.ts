import {
  javascript,
  javascriptLanguage,
  tsxLanguage,
  typescriptLanguage,
} from '@codemirror/lang-javascript';
import {
  delimitedIndent,
  indentNodeProp,
  LanguageSupport,
  type TreeIndentContext,
} from '@codemirror/language';

export const script = () => supportFor(javascriptLanguage, {});
export const typedScript = () => supportFor(typescriptLanguage, { typescript: true });
/** With `jsx`, the library would add closing tags, and whoever types them too would have `</board>board>`. */
export const elements = () => supportFor(tsxLanguage, { typescript: true });

type Config = Parameters<typeof javascript>[0];

function supportFor(language: typeof javascriptLanguage, config: Config): LanguageSupport {
  return new LanguageSupport(language.configure({ props: [indentation] }), [
    javascript(config).support,
    javascriptLanguage.data.of({ indentOnInput: /^\s*(?:\??\.|[)\]])$/ }),
  ]);
}

/** Puts steps and closing brackets where formatters have them, too. */
const indentation = indentNodeProp.add({
  MemberExpression: indentationOfStep,
  'ArgList ParamList ParenthesizedExpression': closingBelowLine(')'),
  'ArrayExpression ArrayPattern': closingBelowLine(']'),
});

/** A step of a chain, as `.extrude(4)`, stands below the one before, or one unit further in than the line that begins the chain. */
function indentationOfStep(context: TreeIndentContext): number {
  const { node, state, unit } = context;
  for (let before = node.firstChild; before; before = before.firstChild) {
    const point = before.getChild('.') ?? before.getChild('?.');
    if (!point) continue;
    const { from, text } = state.doc.lineAt(point.from);
    if (text.slice(0, point.from - from).trim() === '') return context.lineIndent(point.from);
  }
  return context.lineIndent(node.from) + unit;
}

/** A closing bracket that begins a line stands where the line with the opening one begins. */
function closingBelowLine(closing: string) {
  const indent = delimitedIndent({ closing });
  return (context: TreeIndentContext) => {
    const isTyped = context.simulatedBreak === null && context.textAfter.trimStart()[0] === closing;
    return isTyped ? context.lineIndent(context.node.from) : indent(context);
  };
}
