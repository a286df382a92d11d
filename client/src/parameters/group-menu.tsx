/*
 * Lets the person create, rename and delete groups through dialogs. Each handler waits for its
 * dialog's answer and only then calls the state that the component was given, which also supplies
 * the names shown here.
 */
import { askForText, askToConfirm, type TextQuestion } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import type { ParameterState } from './state.ts';

/** Makes, renames and deletes groups of values: sets for one model, such as its small and its large form. */
export function GroupMenu({ state }: { readonly state: ParameterState }) {
  const { value: groups } = state.groups;
  const { value: active } = state.activeGroup;
  const askForName = (question: TextQuestion) =>
    askForText({
      ...question,
      // Reads the groups afresh at each check, not those of the last rendering. Renaming “small”
      // may keep “small”, as that is the question's own value; a new group has no such value, so
      // every existing name is refused.
      check: (name) =>
        name !== question.value && state.groups.value.includes(name)
          ? `There is a group “${name}” already.`
          : undefined,
    });
  const create = async () => {
    const name = await askForName({
      title: 'New group of values',
      // Who types a size for one variant into the code changes the others, too.
      hint: 'What you don’t change beside the model always follows its code.',
      action: 'Create',
    });
    if (name !== undefined) await state.createGroup(name);
  };
  const rename = async () => {
    const name = await askForName({
      title: `Rename “${active}”`,
      value: active,
      action: 'Rename',
    });
    // `active` is still the name from the rendering in which the entry was chosen, even if another
    // group has been selected during the dialog.
    if (name !== undefined && name !== active) await state.renameGroup(active, name);
  };
  // The entry is disabled below two groups, so the menu doesn't offer to delete the last one.
  const remove = async () => {
    const title = `Delete the values “${active}”?`;
    if (await askToConfirm({ title, action: 'Delete' })) await state.deleteGroup(active);
  };
  return (
    <Menu
      label="⋯"
      buttonProps={{ class: 'more', 'aria-label': 'Groups of values', title: 'Groups of values' }}
    >
      <MenuEntry onChoose={() => void create()}>New group of values …</MenuEntry>
      <MenuEntry onChoose={() => void rename()}>Rename “{active}” …</MenuEntry>
      <MenuEntry disabled={groups.length < 2} onChoose={() => void remove()}>
        Delete “{active}” …
      </MenuEntry>
    </Menu>
  );
}
