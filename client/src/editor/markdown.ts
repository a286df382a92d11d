import { markdown as markdownOfLibrary } from '@codemirror/lang-markdown';
import { LanguageSupport } from '@codemirror/language';
import { Prec } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** The library would write closing tags such as `</details>` by itself, and has no setting for it. */
const tagsAsTyped = EditorView.inputHandler.of((view, _from, _to, typed, insert) => {
  if (view.composing || !/^[/>]$/.test(typed)) return false;
  view.dispatch(insert());
  return true;
});

/** With its keys, the library would write the signs of lists, and whoever types them too would have `- - two`. */
export function markdown(): LanguageSupport {
  const { language, support } = markdownOfLibrary({ addKeymap: false });
  return new LanguageSupport(language, [Prec.high(tagsAsTyped), support]);
}
