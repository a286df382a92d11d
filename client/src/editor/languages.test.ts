import { EditorState, type Transaction } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { languageOf } from './languages.ts';

test('tags that are typed out stand there once', async () => {
  const typed = '<board width="20mm">\n<led name="D1" />\n</board>';
  const view = {
    state: EditorState.create({ extensions: (await languageOf('lamp.circuit.tsx'))! }),
    dispatch(done: Transaction | readonly Transaction[]) {
      this.state = [done].flat().at(-1)!.state;
    },
  };
  for (const key of typed) {
    const { state } = view;
    const { head } = state.selection.main;
    const insert = () => state.update(state.replaceSelection(key));
    const helpers = state.facet(EditorView.inputHandler);
    const isDone = helpers.some((help) => help(view as EditorView, head, head, key, insert));
    if (!isDone) view.dispatch(insert());
  }
  expect(view.state.doc.toString()).toBe(typed);
});
