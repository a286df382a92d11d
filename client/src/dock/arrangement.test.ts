import { tabGroupsOf, tabKey, type LayoutNode, type LayoutTab } from '@zorlen/workbench';
import { expect, test } from 'vitest';
import { fold, foldedPlaceFor, fromDockview, toDockview } from './arrangement.ts';

const file = (path: string): LayoutTab => ({ kind: 'file', path });
const model: LayoutTab = { kind: 'model' };
const parameters: LayoutTab = { kind: 'panel', id: 'parameters' };

/** Takes a layout to the library's form and back, as when a window is closed and opened again. */
function keep(layout: LayoutNode): LayoutNode {
  const tabs = new Map<string, LayoutTab>();
  const kept = toDockview(layout, { width: 1000, height: 500 }, (tab) => {
    tabs.set(tabKey(tab), tab);
    return { id: tabKey(tab) };
  });
  return fromDockview(kept, (id) => tabs.get(id)!);
}

/**
 * Shares add up to 1 in each split and each group names its active tab, so nothing is filled in on
 * the way and the strict comparison can hold.
 */
const wide: LayoutNode = {
  direction: 'row',
  children: [
    {
      direction: 'column',
      size: 0.4,
      children: [
        { tabs: [file('a')], active: 0, size: 0.25 },
        { tabs: [file('b'), file('c')], active: 1, size: 0.75 },
      ],
    },
    { tabs: [model], active: 0, size: 0.6 },
  ],
};

test('a layout is the same when it comes back', () => {
  expect(keep(wide)).toEqual(wide);
  // The inner column now goes the same way as its parent and is joined with it, so only the
  // direction is compared.
  expect(keep({ ...wide, direction: 'column' } as LayoutNode)).toMatchObject({
    direction: 'column',
  });
});

// Missing sizes count as equal shares: the inner row gets 0.5, and its two groups 0.25 each. An
// active index of 7 in a group of one tab falls back to 0.
test.each<[name: string, written: LayoutNode, read: LayoutNode]>([
  ['nothing', { tabs: [] }, { tabs: [] }],
  ['a single group', { tabs: [model] }, { tabs: [model], active: 0 }],
  [
    'an empty group',
    { direction: 'row', children: [{ tabs: [] }, { tabs: [model], active: 0 }] },
    { tabs: [model], active: 0 },
  ],
  [
    'a row in a row',
    {
      direction: 'row',
      children: [
        { tabs: [model] },
        { direction: 'row', children: [{ tabs: [file('a')] }, { tabs: [file('b')], active: 7 }] },
      ],
    },
    {
      direction: 'row',
      children: [
        { tabs: [model], active: 0, size: 0.5 },
        { tabs: [file('a')], active: 0, size: 0.25 },
        { tabs: [file('b')], active: 0, size: 0.25 },
      ],
    },
  ],
])('%s is read as simply as it can be', (_, written, read) => {
  expect(keep(written)).toMatchObject(read);
});

test('a narrow window has pictures above and texts below', () => {
  const layout = { direction: 'row', children: [wide, { tabs: [parameters] }] } as const;
  const texts = [file('a'), file('b'), file('c')];
  // No files panel is open, so the lower row shrinks to its texts group. Of the files seen, "a"
  // comes first.
  expect(keep(fold(layout, 'narrow'))).toMatchObject({
    direction: 'column',
    children: [
      { direction: 'row', children: [{ tabs: [model] }, { tabs: [parameters] }] },
      { tabs: texts, active: 0 },
    ],
  });
  const shown = fold({ tabs: [model, { kind: 'view', id: 'cut' }], active: 1 }, 'narrow');
  expect(keep(shown)).toMatchObject({ tabs: [model, { id: 'cut' }], active: 1 });
});

test('a window that is low as well has pictures with parameters beside texts with files', () => {
  const [files, chat] = ['files', 'chat'].map((id): LayoutTab => ({ kind: 'panel', id }));
  const right = { tabs: [files!, chat!, parameters], active: 1 };
  const layout = { direction: 'row', children: [wide, right] } as const;
  const folded = (active?: LayoutTab) => keep(fold(layout, 'small', active));
  const tabs = [files, file('a'), file('b'), file('c'), chat];
  // The files panel leads its side, so the first file seen is at index 1, although chat was in
  // front before.
  expect(folded()).toMatchObject({
    direction: 'row',
    children: [
      { tabs: [model, parameters], active: 0 },
      { tabs, active: 1 },
    ],
  });
  expect(folded(chat)).toMatchObject({ children: [{ active: 0 }, { active: 4 }] });

  const placeOf = (tab: LayoutTab, ...open: LayoutTab[]) => foldedPlaceFor(tab, 'small', open);
  expect(placeOf(parameters, model, chat!)).toEqual({ beside: model, direction: 'within' });
  expect(placeOf(chat!, model, files!)).toEqual({ beside: files, direction: 'within' });
  expect(placeOf(model, files!)).toEqual({ beside: files, direction: 'left' });
  expect(placeOf(model)).toBeUndefined();
});

test('what the person works in stays in front when the window gets narrow', () => {
  const [chat, backup] = ['chat', 'backup'].map((id): LayoutTab => ({ kind: 'panel', id }));
  const panels = { tabs: [chat!, backup!], active: 1 };
  const frontOf = (layout: LayoutNode, active?: LayoutTab) => {
    // The fold isn't passed through keep, so empty groups remain and the texts are the last group.
    const folded = tabGroupsOf(fold(layout, 'narrow', active)).at(-1)!;
    return folded.tabs[folded.active!];
  };
  const layout: LayoutNode = { direction: 'row', children: [{ tabs: [file('a')] }, panels] };
  // The copy shows that the active tab is matched by its key, not by identity.
  expect(frontOf(layout, { ...backup! })).toEqual(backup);
  // The model isn't in this layout, so a file that was seen goes before the panel that was.
  expect(frontOf(layout, model)).toEqual(file('a'));
  const files = { tabs: [file('a'), file('b')], active: 1 };
  expect(frontOf({ direction: 'row', children: [files, panels] }, model)).toEqual(file('b'));
  expect(frontOf(panels)).toEqual(backup);
});
