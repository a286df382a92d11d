import { effect, signal, type ReadonlySignal, type Signal } from '@preact/signals';
import {
  openTab,
  removeTab,
  replaceTab,
  tabGroupsOf,
  tabKey,
  type LayoutNode,
  type LayoutTab,
} from '@zorlen/workbench';
import {
  createDockview,
  type DockviewApi,
  type DockviewGroupPanel,
  type IContentRenderer,
  type IDockviewPanel,
  type ITabRenderer,
} from 'dockview';
import { render, type VNode } from 'preact';
import { showContextMenu } from '../menu/context-menu.tsx';
import { Scope } from '../scope.ts';
import {
  EDGE_SHARE,
  fold,
  foldedPlaceFor,
  fromDockview,
  insertTab,
  isPicture,
  isView,
  seenTabsOf,
  toDockview,
  type FoldedForm,
  type TabPlace,
} from './arrangement.ts';
import { keepScrollPositions } from './scroll-positions.ts';
import { menuOfTab, resizeByKey } from './tab-menu.ts';
import { TabBoundary } from './tab-boundary.tsx';
import { TabTitle, type TabLabel } from './tab-label.tsx';

export interface DockOptions {
  readonly layout: LayoutNode;
  /** Draws what a tab holds. The scope ends with the tab. */
  draw(tab: LayoutTab, scope: Scope): VNode;
  labelOf(tab: LayoutTab): ReadonlySignal<TabLabel>;
  /** Where another tab belongs. Without a place, it goes to the right edge. */
  placeFor(tab: LayoutTab, open: readonly LayoutTab[]): TabPlace | undefined;
  /** The view that was used last, or another one once that hides it in a new arrangement. */
  readonly lastView: Signal<LayoutTab>;
}

export interface OpenTabOptions {
  /** The tab gives way to the next one that is opened so. */
  readonly isPassing?: boolean;
  /** Whatever has the focus keeps it. */
  readonly keepsFocus?: boolean;
}

const NARROW_PIXELS = 900; // below, two groups beside each other are too narrow to work in
const LOW_PIXELS = 500; // below, two groups above each other are too low

/** A thin frame around the library that arranges tabs in groups. */
export class Dock {
  readonly element = document.createElement('div');
  /** The tab that has the focus or had it last. */
  readonly active = signal<LayoutTab | undefined>(undefined);
  /** How the tabs are arranged where there is room for it. */
  readonly layout: Signal<LayoutNode>;
  readonly #options: DockOptions;
  readonly #api: DockviewApi;
  /** The open tabs by their keys, which are their ids in the library. */
  readonly #tabs = new Map<string, Signal<LayoutTab>>();
  /** Unknown until the element has its place in the window. */
  #form: 'wide' | FoldedForm | undefined;
  /** Until the person has chosen a tab or worked in one, the active one is only some tab. */
  #isUsed = false;
  /** The id of a tab that another one has replaced. */
  #replaced: string | undefined;

  constructor(options: DockOptions, scope: Scope) {
    this.#options = options;
    this.layout = signal(options.layout);
    this.element.className = 'dock';
    this.#api = createDockview(this.element, {
      createComponent: ({ id }) => this.#createContent(id),
      createTabComponent: ({ id }) => this.#createLabel(id),
      disableFloatingGroups: true,
      // Screen readers hear only the last words, which have to be those of the tab that has come.
      getAnnouncement: ({ panel }) => (panel.id === this.#replaced ? null : undefined),
      theme: { name: 'qiv', className: 'dock-theme', dndTabIndicator: 'line' },
    });
    const observer = new ResizeObserver(() => this.#fit());
    observer.observe(this.element);
    const barObserver = new ResizeObserver((bars) => {
      for (const { target } of bars) showActiveTab(target);
    });
    this.#api.onDidAddGroup(({ element }) =>
      barObserver.observe(element.querySelector('.dv-tabs-container')!),
    );
    // The groups beside one that comes or goes leave the document for a moment.
    const keepInSight = () =>
      queueMicrotask(() => {
        for (const { view } of this.#api.panels) view.content.onShow?.();
        for (const bar of this.element.querySelectorAll('.dv-tabs-container')) showActiveTab(bar);
      });
    this.#api.onDidAddGroup(keepInSight);
    this.#api.onDidRemoveGroup(keepInSight);
    scope.own(() => {
      observer.disconnect();
      barObserver.disconnect();
      this.#api.dispose();
    });
    for (const event of ['pointerdown', 'keydown'] as const) {
      this.element.addEventListener(event, () => (this.#isUsed = true), { capture: true });
    }
    this.element.addEventListener('contextmenu', (event) => {
      const panel = this.#panelOfTab(event.target);
      if (panel) showContextMenu(event, menuOfTab(this.#api, panel));
    });
    this.element.addEventListener(
      'keydown',
      (event) => {
        const panel = this.#panelOfTab(event.target);
        if (!panel || !resizeByKey(panel, event)) return;
        event.preventDefault();
        event.stopPropagation();
      },
      { capture: true }, // the library has the arrow keys for itself
    );
    this.element.addEventListener('focusin', ({ target }) => {
      // Browsers are content when they show an edge of it. A tab that is clicked has to stay under the pointer.
      const tab = (target as Element).closest('.dv-tab:focus-visible');
      tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    });
    this.#api.onDidActivePanelChange(() => this.#noteActive());
    this.#api.onDidLayoutChange(() => this.#noteLayout());
  }

  /**
   * Puts the tabs in other places, opens those that are new and closes the others, except for those that stay. Where there
   * is room for one picture alone, that is one that comes into sight, or else the view that was used last.
   */
  arrange(wanted: LayoutNode, staying: readonly LayoutTab[] = []): void {
    const { lastView } = this.#options;
    const layout = staying.reduce((layout, tab) => this.#withTab(layout, tab), wanted);
    const seen = seenTabsOf(this.layout.value).map(tabKey);
    const coming = seenTabsOf(layout).find((tab) => isPicture(tab) && !seen.includes(tabKey(tab)));
    this.layout.value = layout;
    if (!this.#form) return;
    const { clientWidth: width, clientHeight: height } = this.element;
    const worked = this.worked;
    const view = coming ?? lastView.value;
    const shown = this.#form === 'wide' ? layout : fold(layout, this.#form, worked, view);
    const state = toDockview(shown, { width, height }, (tab) => this.#register(tab));
    const focused = document.activeElement;
    this.#api.fromJSON(state, { reuseExistingPanels: true });
    for (const group of this.#api.groups) noteFrontAsUsed(group);
    const panel = worked && this.#api.getPanel(tabKey(worked));
    if (panel?.api.isVisible) panel.api.setActive();
    if (focused instanceof HTMLElement) focused.focus(); // it may have moved with its tab
    this.#noteActive();
    const front = this.frontAt(lastView.value);
    if (front && isView(front)) lastView.value = front;
  }

  open(tab: LayoutTab, { isPassing = false, keepsFocus = false }: OpenTabOptions = {}): void {
    const known = this.#tabs.get(tabKey(tab));
    const staysPassing = isPassing && (!known || known.value['isPassing'] === true);
    const opened = { ...known?.value, ...tab, isPassing: staysPassing || undefined } as LayoutTab;
    if (!this.#form) {
      this.layout.value = this.#withTab(this.layout.value, opened);
      return;
    }
    const focused = document.activeElement as HTMLElement | null;
    if (!keepsFocus) this.#isUsed = true;
    if (known) known.value = opened;
    else this.#add(opened);
    this.#api.getPanel(tabKey(tab))!.api.setActive();
    if (keepsFocus) focused?.focus();
  }

  /** The tab stays when another one is opened in passing. */
  keep(tab: LayoutTab): void {
    const known = this.#tabs.get(tabKey(tab));
    if (known?.value['isPassing']) known.value = { ...known.value, isPassing: undefined };
  }

  /** All tabs that are open. */
  get tabs(): readonly LayoutTab[] {
    return tabsOf(this.layout.value);
  }

  close(tab: LayoutTab): void {
    this.#api.getPanel(tabKey(tab))?.api.close();
  }

  /** Opens a tab in the place of another one. Their group never stands empty, so it keeps its place and size. */
  replace(former: LayoutTab, tab: LayoutTab): void {
    if (!this.isOpen(tab)) {
      // A narrow window doesn't tell where the tab belongs in a wide one.
      if (this.#form !== 'wide') this.layout.value = replaceTab(this.layout.value, former, tab);
      const { group } = this.#api.getPanel(tabKey(former))!;
      const index = group.panels.findIndex(({ id }) => id === tabKey(former));
      this.#api.addPanel({ ...this.#register(tab), position: { referenceGroup: group, index } });
      this.#replaced = tabKey(former);
    }
    this.close(former);
    this.#replaced = undefined;
  }

  isOpen(tab: LayoutTab): boolean {
    return this.#tabs.has(tabKey(tab));
  }

  /** Whether the tab is the one in front of its group. */
  isInFront(tab: LayoutTab): boolean {
    return this.#api.getPanel(tabKey(tab))?.api.isVisible === true;
  }

  /** The tab that is seen where this one is: itself, or what hides it. */
  frontAt(tab: LayoutTab): LayoutTab | undefined {
    const front = this.#api.getPanel(tabKey(tab))?.group.activePanel;
    return front && this.#tabs.get(front.id)?.value;
  }

  /** Moves the focus to the next group of tabs, or to the one before; without a step into the tab used last. */
  focusGroup(step: 1 | 0 | -1): void {
    const { activeGroup } = this.#api;
    // The library has them as they were made, and Tab leads through them as they stand.
    const groups = this.#api.groups.toSorted((one, other) =>
      one.element.compareDocumentPosition(other.element) & Node.DOCUMENT_POSITION_FOLLOWING
        ? -1
        : 1,
    );
    // A tab that Tab has led to doesn't make its group the active one.
    const focused = groups.find(({ element }) => element.contains(document.activeElement));
    const from = (step !== 0 && focused) || activeGroup!;
    const next = groups.at((groups.indexOf(from) + step) % groups.length);
    const isThere = next?.activePanel?.view.content.element.contains(document.activeElement);
    if (step === 0 && isThere) return;
    next?.activePanel?.api.setActive();
    next?.element.querySelector<HTMLElement>('[role=tab][aria-selected=true]')?.focus();
  }

  /** Whether the person has chosen a tab or worked in one. */
  get isUsed(): boolean {
    return this.#isUsed;
  }

  /** The tab that the person has worked in last, which stays in front when the window gets narrow or wide. */
  get worked(): LayoutTab | undefined {
    return this.#isUsed ? this.active.value : undefined;
  }

  #add(tab: LayoutTab): void {
    const open = Array.from(this.#tabs.values(), ({ value }) => value);
    const former = open.find((other) => tab['isPassing'] && other['isPassing']);
    if (former) {
      this.replace(former, tab);
      return;
    }
    const state = this.#register(tab);
    const place = this.#placeFor(tab, open);
    if (!place) {
      const initialWidth = this.element.clientWidth * EDGE_SHARE;
      this.#api.addPanel({ ...state, position: { direction: 'right' }, initialWidth });
      return;
    }
    const { beside, direction, share = 0.5 } = place;
    const { width, height } = this.#api.getPanel(tabKey(beside))!.group;
    const isAcross = direction === 'left' || direction === 'right';
    this.#api.addPanel({
      ...state,
      position: { referencePanel: tabKey(beside), direction },
      ...(direction !== 'within' &&
        (isAcross ? { initialWidth: width * share } : { initialHeight: height * share })),
    });
  }

  #placeFor(tab: LayoutTab, open: readonly LayoutTab[]): TabPlace | undefined {
    const folded = this.#form !== 'wide' && foldedPlaceFor(tab, this.#form!, open);
    return folded || this.#options.placeFor(tab, open);
  }

  #panelOfTab(target: EventTarget | null): IDockviewPanel | undefined {
    const tab = (target as Element).closest<HTMLElement>('[data-tab-panel-id]');
    return tab ? this.#api.getPanel(tab.dataset['tabPanelId']!) : undefined;
  }

  #fit(): void {
    const { clientWidth, clientHeight } = this.element;
    if (clientWidth === 0 || clientHeight === 0) return; // the window is hidden
    const folded = clientHeight < LOW_PIXELS ? 'small' : 'narrow';
    const form = clientWidth < NARROW_PIXELS ? folded : 'wide';
    if (form === this.#form) return;
    this.#form = form;
    this.arrange(this.layout.value);
  }

  #noteActive(): void {
    const { activePanel } = this.#api;
    this.active.value = activePanel && this.#tabs.get(activePanel.id)?.value;
  }

  #noteLayout(): void {
    if (!this.#form) return;
    const tabOf = (id: string) => this.#tabs.get(id)!.value;
    const shown = fromDockview(this.#api.toJSON(), tabOf);
    const layout = this.#form === 'wide' ? shown : this.#withTabsOf(shown);
    if (JSON.stringify(layout) !== JSON.stringify(this.layout.value)) this.layout.value = layout;
  }

  /** The layout with a tab shown, where it is or where it belongs. */
  #withTab(layout: LayoutNode, tab: LayoutTab): LayoutNode {
    const open = tabsOf(layout);
    return open.some((other) => tabKey(other) === tabKey(tab))
      ? openTab(layout, tab)
      : insertTab(layout, tab, this.#options.placeFor(tab, open));
  }

  /** The wide layout with exactly the tabs that the narrow one has, and the active one in sight. */
  #withTabsOf(shown: LayoutNode): LayoutNode {
    const wanted = tabsOf(shown);
    let layout = this.layout.value;
    const isIn = (tab: LayoutTab, tabs: readonly LayoutTab[]) =>
      tabs.some((other) => tabKey(other) === tabKey(tab));
    for (const tab of wanted) {
      if (!isIn(tab, tabsOf(layout))) layout = this.#withTab(layout, tab);
    }
    for (const tab of tabsOf(layout)) if (!isIn(tab, wanted)) layout = removeTab(layout, tab)!;
    const worked = this.worked;
    return worked && isIn(worked, wanted) ? openTab(layout, worked) : layout;
  }

  #register(tab: LayoutTab) {
    const id = tabKey(tab);
    const known = this.#tabs.get(id);
    if (known) known.value = tab;
    else this.#tabs.set(id, signal(tab));
    const { title } = this.#options.labelOf(tab).peek();
    return { id, title, component: 'tab', contentComponent: 'tab', tabComponent: 'tab' };
  }

  #createContent(id: string): IContentRenderer {
    const element = document.createElement('div');
    element.className = 'tab-content';
    const scope = new Scope();
    return {
      element,
      init: () => {
        const drawn = this.#options.draw(this.#tabs.get(id)!.value, scope);
        render(<TabBoundary>{drawn}</TabBoundary>, element);
      },
      onShow: keepScrollPositions(element),
      dispose: () => {
        this.#tabs.delete(id);
        render(null, element);
        scope.close();
      },
    };
  }

  #createLabel(id: string): ITabRenderer {
    const element = document.createElement('div');
    const tab = this.#tabs.get(id)!;
    let endNaming: (() => void) | undefined;
    return {
      element,
      init: ({ api }) => {
        const label = this.#options.labelOf(tab.value);
        const close = () => api.close();
        render(<TabTitle tab={tab} label={label} onClose={close} />, element);
        endNaming = effect(() => {
          const { title, folder, isUnsaved } = label.value;
          const words = [title, folder && `in ${folder}`, isUnsaved && 'not saved yet'];
          api.setTitle(words.filter(Boolean).join(', ')); // for screen readers
        });
        element.addEventListener('dblclick', () => this.keep(tab.value));
        element.addEventListener('auxclick', ({ button }) => {
          if (button === 1) close();
        });
      },
      dispose: () => {
        endNaming?.();
        render(null, element);
      },
    };
  }
}

function tabsOf(layout: LayoutNode): LayoutTab[] {
  return tabGroupsOf(layout).flatMap(({ tabs }) => tabs);
}

/** A tab that is closed gives way to the one used before it, which the library takes to be the last of an arrangement. */
function noteFrontAsUsed({ model, panels, activePanel }: DockviewGroupPanel): void {
  const last = panels.at(-1);
  if (!last || !activePanel || last === activePanel) return;
  for (const panel of [last, activePanel]) model.openPanel(panel, { skipSetGroupActive: true });
}

/** A bar gets narrower with its window, and also when the list of the tabs that it hides appears beside it. */
function showActiveTab(bar: Element): void {
  bar.querySelector('.dv-active-tab')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
