import { computed, effect, signal, untracked, type ReadonlySignal } from '@preact/signals';
import { createSerialQueue, fileNameOf, isAtOrBelow } from '@zorlen/core';
import type { RevisionEvent } from '@zorlen/revisions/channel';
import { defaultLayoutFor, tabGroupsOf, tabKey, type LayoutTab } from '@zorlen/workbench';
import { isView } from '../dock/arrangement.ts';
import { Dock } from '../dock/dock.tsx';
import { isArchive } from '../file-name.ts';
import { TextFiles } from '../editor/text-files.ts';
import { isModelName, isSurelyModelName } from '../model/model-names.ts';
import type { OpenModel } from '../model/open-model.ts';
import { noChanges, type PictureChanges } from '../model/picture-changes.ts';
import { ProjectModels } from '../model/project-models.ts';
import { showNotice } from '../notice/state.ts';
import { isProgram } from '../program/names.ts';
import { addExample, firstExample } from '../project/example.ts';
import { mayExportModel } from '../project/may-export-model.ts';
import { keepPlace, type Place, type ShownPlace } from '../project/place.ts';
import { ProjectHistory } from '../project/project-history.ts';
import { ProjectPackages } from '../project/project-packages.ts';
import { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import { Scope } from '../scope.ts';
import { SavedViews } from '../viewer/saved-views.ts';
import type { ViewerState } from '../viewer/state.ts';
import { drawTab } from './draw-tab.tsx';
import { FilesState } from './files-state.ts';
import { firstModels, startingWithMoved } from './first-models.ts';
import { KeptLayout } from './kept-layout.ts';
import { Looks } from './kept-looks.ts';
import { nameOfModel, type NameAmongOthers } from './shared-names.ts';
import {
  decisionsTab,
  earlierTab,
  labelOf,
  modelTab,
  otherBranchTab,
  parametersTab,
  placeFor,
} from './tabs.ts';
import { usesFile } from './uses-file.ts';

export interface OpenFileOptions {
  /** The tab gives way to the next file that is opened so. */
  readonly isPassing?: boolean;
  /** Whatever has the focus keeps it. */
  readonly keepsFocus?: boolean;
  /** The file was made just now, to be written. */
  readonly isNew?: boolean;
}

/** An open project: what its panels share, and what outlives each of them. */
export class Workspace {
  /** Ends with the project. */
  readonly scope = new Scope();
  /** The project's files, and their changes. */
  readonly project: Project;
  readonly files: FilesState;
  readonly texts: TextFiles;
  readonly models: ProjectModels;
  readonly packages: ProjectPackages;
  readonly views: SavedViews;
  readonly history: ProjectHistory;
  readonly dock: Dock;
  /** The path of the model in the main view. Each of the others has a model of its own. */
  readonly mainModel = signal<string | undefined>(undefined);
  /** The path of the model in the view that was used last. */
  readonly chosenModel: ReadonlySignal<string | undefined>;
  /** How the main view showed its models last, and the views beside it theirs. */
  readonly looks: { readonly main: Looks; readonly beside: Looks };
  /** The path by which a view that leaves a model will find it again: another one while its file is moved. */
  pathToKeep = (path: string): string => path;
  /** Where the person looks at a model. */
  readonly viewer: ReadonlySignal<ViewerState | undefined>;
  /** The model that the person looks at, in whichever view. */
  readonly model: ReadonlySignal<OpenModel | undefined>;
  /** The path of the text that the person looks at. */
  readonly shownFile = signal<string | undefined>(undefined);
  readonly wantedLine = signal<{ readonly path: string; readonly line: number } | undefined>(
    undefined,
  );
  /** The path of a file that was made just now, until its text is there. */
  readonly newFile = signal<string | undefined>(undefined);
  /** Whether an agent can't go on before the person has answered. */
  readonly isAgentWaiting = signal(false);
  #isOpen = false;
  /** The path of the file that was opened last, or whose tab was chosen since. */
  #latest: string | undefined;
  /** The path of a text that the person has turned to, until it is clear which view belongs to it. */
  readonly #turnedTo = signal<string | undefined>(undefined);
  /** Why each text that was looked at is shown once it is a model: it was new or empty then, or only helps others. */
  readonly #awaited = new Map<string, 'new' | 'helper' | undefined>();
  /** A helper in which somebody tries a module, and the model whose place it took. */
  #trial: { readonly helper: string; readonly model: string | undefined } | undefined;
  readonly #viewers = signal<ReadonlyMap<string, ViewerState>>(new Map());
  /** The tab of the view that was used last. */
  readonly #activeView = signal<LayoutTab>(modelTab);

  constructor({ root }: Place) {
    this.project = new Project(root, this.scope);
    this.looks = { main: new Looks(root, 'main'), beside: new Looks(root, 'beside') };
    this.files = new FilesState(this.project);
    this.texts = new TextFiles(
      this.project,
      this.scope,
      (path) => this.openFile(path),
      () => this.history,
    );
    this.models = new ProjectModels(this.project, this.scope, () => this.history);
    this.packages = new ProjectPackages(this.project, this.scope);
    this.views = new SavedViews(this.project, this.scope);
    this.history = new ProjectHistory(this.project, this.scope);
    this.viewer = computed(() => {
      const viewers = this.#viewers.value;
      return viewers.get(tabKey(this.#activeView.value)) ?? viewers.values().next().value;
    });
    this.chosenModel = computed(
      () => this.#modelIn(this.#activeView.value) ?? this.mainModel.value,
    );
    this.model = computed(() => this.viewer.value?.model.value);
    this.dock = new Dock(
      {
        layout: { tabs: [] }, // until it is known how the person has arranged them
        draw: (tab, scope) => drawTab(tab, this, scope),
        labelOf: (tab) => labelOf(tab, this),
        placeFor,
        lastView: this.#activeView,
      },
      this.scope,
    );
    this.scope.own(this.dock.active.subscribe((tab) => this.#noteActive(tab)));
    this.scope.own(effect(() => this.#showOnceModel()));
    this.scope.own(effect(() => this.#followText()));
    this.scope.own(this.history.event.subscribe((event) => this.#showWhatIsBack(event)));
    this.#closeOnceDecided();
    this.scope.own(this.history.looks.subscribe(() => this.dock.open(otherBranchTab)));
    const closeOnceEmpty = (subject: unknown, tab: LayoutTab) => {
      if (subject === undefined) this.dock.close(tab);
    };
    const { otherBranch, shown } = this.history;
    this.scope.own(otherBranch.subscribe((branch) => closeOnceEmpty(branch, otherBranchTab)));
    this.scope.own(shown.subscribe((point) => closeOnceEmpty(point, earlierTab)));
  }

  /** Shows the project as it was left and a model in it; later, only another model. */
  async open({ entry, isAskedFor }: ShownPlace): Promise<void> {
    if (this.#isOpen) return entry === undefined ? undefined : this.openFile(entry);
    this.#isOpen = true;
    const kept = new KeptLayout(this.project, this.scope);
    const layout = await kept.read();
    if (this.scope.isClosed) return;
    this.dock.arrange(layout ?? defaultLayoutFor(innerWidth), this.dock.tabs); // the person may have been quicker
    if (entry === undefined) this.#chooseFirstModel();
    else if (layout && !isAskedFor) this.#showAsLeft(entry);
    else {
      this.openFile(entry, { isPassing: true, keepsFocus: true });
      this.#uncoverParameters();
    }
    kept.keep(this.dock);
    void this.texts.showUnsaved();
  }

  /** Puts the panels back to where they were at first. */
  resetLayout(): void {
    const staying = this.dock.tabs.filter(({ kind }) => kind !== 'panel');
    const seen = staying.filter((tab) => this.dock.isInFront(tab));
    const { value: path } = this.shownFile;
    const used = seen.filter((tab) => tab.kind === 'file' && tab.path === path);
    const { value: view } = this.#activeView;
    this.dock.arrange(defaultLayoutFor(innerWidth), staying);
    // Texts that were beside each other are in one group now, where the last one hides the others.
    for (const tab of [...seen, ...used]) this.#bringToFront(tab);
    if (this.dock.isOpen(view)) this.#bringToFront(view); // the other panels are about its model
  }

  /** Shows a file's text, and its picture if it is a model. */
  openFile(path: string, options: OpenFileOptions = {}): void {
    this.#openText(path, options);
    const wayOn = wayToShape(path);
    if (wayOn) showNotice(wayOn);
    if (!options.isNew) void this.#showIfModel(path); // a new one is shown once its text is there
  }

  /** Shows a line of a text. Who mends a part goes on looking at the assembly that it belongs to. */
  openPlace(path: string, line: number): void {
    this.wantedLine.value = { path, line };
    this.#openText(path);
  }

  /** Shows a model beside the one that is there. */
  openModelBeside(path: string): void {
    this.dock.open({ kind: 'model', path });
  }

  /** Opens a panel of `panels.ts`, or shows where it is, and leads whoever works by keyboard there. */
  openPanel(id: string, { keepsFocus = false }: Pick<OpenFileOptions, 'keepsFocus'> = {}): void {
    this.dock.open({ kind: 'panel', id });
    if (!keepsFocus) requestAnimationFrame(() => this.dock.focusGroup(0)); // a menu gives the focus back first
  }

  /** Whether a panel may take the focus once it is there. Else, the person didn't open it, or is elsewhere by then. */
  isAtWorkIn(id: string): boolean {
    const { worked } = this.dock;
    return worked?.kind === 'panel' && worked.id === id;
  }

  /** A file or a folder has another name now. What was open stays open. */
  noteMove(from: string, to: string): void {
    const moved = (path: string) => to + path.slice(from.length);
    for (const looks of Object.values(this.looks)) looks.noteMove(from, to);
    const { pathToKeep } = this;
    this.pathToKeep = (path) => (isAtOrBelow(path, from) ? moved(path) : path);
    const isMoved = ({ path }: LayoutTab) => typeof path === 'string' && isAtOrBelow(path, from);
    this.#replaceTabs(
      (tab) => (isMoved(tab) ? { ...tab, path: moved(tab['path'] as string) } : tab) as LayoutTab,
    );
    this.#trial = undefined;
    for (const [path, reason] of Array.from(this.#awaited)) {
      if (isAtOrBelow(path, from)) this.#awaited.set(moved(path), reason);
    }
    if (this.#latest !== undefined && isAtOrBelow(this.#latest, from)) {
      this.#latest = moved(this.#latest);
    }
    const { value: model } = this.mainModel;
    if (model !== undefined && isAtOrBelow(model, from)) this.#noteInMain(moved(model));
    this.pathToKeep = pathToKeep;
    // "cup.scad.txt" becomes a model by its new name alone, beside the picture of another one.
    if (to === this.#latest && !isModelName(from)) void this.#showIfModel(to);
  }

  /** Whoever changes the model sees what comes of it, though an earlier point or a program has taken the place of its view. */
  uncoverView({ alsoFromProgram = false } = {}): void {
    const { value: view } = this.#activeView;
    const front = this.dock.frontAt(view);
    const isEarlier = front?.kind === 'panel' && front.id === 'earlier';
    const isCovered =
      isEarlier || (alsoFromProgram && front?.kind === 'file' && isProgram(front.path));
    if (isCovered) this.#bringToFront(view);
  }

  /**
   * Shows the first model among these files, unless the main view has one. One whose file is gone doesn't count, but is
   * followed to another folder.
   */
  async showFirstOf(paths: readonly string[]): Promise<void> {
    const files = await this.project.files;
    const thoseLeft = async (some: readonly string[]) => {
      const looks = some.map((path) =>
        files.stat(path).then(
          () => path,
          () => [],
        ),
      );
      return (await Promise.all(looks)).flat();
    };
    const { value: shown } = this.mainModel;
    if (shown !== undefined && (await thoseLeft([shown])).length > 0) return;
    const models = firstModels(await thoseLeft(paths));
    await this.#openFirst(startingWithMoved(models, shown), shown);
  }

  async addExample(): Promise<void> {
    try {
      this.openFile(await addExample(this.project, firstExample));
    } catch (error) {
      showNotice(`The example wasn’t added. ${reasonOf(error)}`);
    }
  }

  /** The model of the last active view is the one that the other panels tell about. */
  addViewer(tab: LayoutTab, viewer: ViewerState): () => void {
    const key = tabKey(tab);
    this.#viewers.value = new Map(this.#viewers.value).set(key, viewer);
    return () => {
      const viewers = new Map(this.#viewers.value);
      viewers.delete(key);
      if (key === tabKey(this.#activeView.value) && !this.dock.isOpen(tab)) {
        const left = this.dock.tabs.filter((other) => viewers.has(tabKey(other)));
        const next = left.find((other) => this.dock.isInFront(other)) ?? left[0];
        if (next) this.#activeView.value = next;
      }
      this.#viewers.value = viewers;
    };
  }

  nameOfModel(path: string): NameAmongOthers {
    return nameOfModel(path, this);
  }

  /** What the person has changed in the picture of a model alone, in the view that they used last. */
  pictureChangesOf(path: string): PictureChanges {
    const viewers = [this.viewer.value, ...this.#viewers.value.values()];
    return (
      viewers.find((viewer) => viewer?.model.value?.path === path)?.pictureChanges ?? noChanges
    );
  }

  #openText(path: string, { isNew = false, ...options }: OpenFileOptions = {}): void {
    this.#latest = path;
    this.#turnedTo.value = undefined;
    this.newFile.value = isNew ? path : undefined;
    if (isNew) this.#awaited.set(path, 'new');
    this.files.reveal(path);
    // In passing, it would take the place of a text, which is small for a picture.
    const isPassing = options.isPassing === true && !isProgram(path);
    this.dock.open({ kind: 'file', path }, { ...options, isPassing });
  }

  #noteActive(tab: LayoutTab | undefined): void {
    if (tab?.kind === 'file') {
      this.shownFile.value = tab.path;
      setTimeout(() => this.#noteTurn()); // a click on a tab first activates the one in front of its group
    }
    if (tab && isView(tab)) this.#activeView.value = tab;
  }

  /** What is no model is only shown as text, beside the picture that is there. */
  async #showIfModel(path: string): Promise<void> {
    const { value: main = path } = this.mainModel;
    const isOnlyOne = isSurelyModelName(path) && path === main; // without shapes, its view tells that
    if (!(isOnlyOne || (await this.#isModel(path))) || path !== this.#latest) return;
    this.#bringToFront(this.#turnTo(path));
  }

  /**
   * A new text, or one that began empty, is shown as soon as it is a model. So is a helper in OpenSCAD or KCL: people try a
   * module by a call at the end of its file. Scripts that become models don't take the place of their assembly.
   */
  #showOnceModel(): void {
    const file = this.texts.get(this.shownFile.value ?? '');
    if (file?.state.value.name !== 'saved') return;
    const { path, text } = file;
    const isEmpty = text.trim() === '';
    if (!this.#awaited.has(path)) this.#awaited.set(path, isEmpty ? 'new' : undefined);
    if (isEmpty || !isModelName(path)) return;
    const reason = this.#awaited.get(path);
    const isModel = !isToldByText(path) || this.#isModelText(text, path);
    const isHelper = !isModel && isSurelyModelName(path);
    if (isHelper) {
      this.#awaited.set(path, 'helper');
      this.#endTrial(path);
    }
    const isSeen = isModel || (isHelper && this.mainModel.peek() === undefined);
    if (reason === undefined || !isSeen) return;
    this.#awaited.set(path, undefined);
    if (reason === 'helper') this.#trial = { helper: path, model: this.mainModel.peek() };
    untracked(() => {
      const view = this.#turnTo(path);
      if (!this.#sharesGroup(view, path)) this.#bringToFront(view); // or it would hide what the person types
    });
  }

  /** Without the call, the helper has nothing to show. */
  #endTrial(path: string): void {
    const { helper, model } = this.#trial ?? {};
    if (path !== helper) return;
    this.#trial = undefined;
    if (model !== undefined && this.mainModel.peek() === path) untracked(() => this.#turnTo(model));
  }

  #noteTurn(): void {
    const { value: path } = this.shownFile;
    if (path === this.#latest || !this.dock.isUsed) return; // it was opened, or is there since the start
    // Tabs that are closed or arranged anew also activate others for a moment.
    if (path === undefined || !this.dock.isInFront({ kind: 'file', path })) return;
    this.#latest = path;
    this.#turnedTo.value = path;
  }

  /** Whoever turns to the text of another model sees that model. Its parts leave an assembly in view. */
  #followText(): void {
    const { value: path } = this.#turnedTo;
    const viewers = Array.from(this.#viewers.value.values());
    // Only a built model tells its parts. And a look into another text isn't to end a build of a minute.
    const isBuilding = viewers.some(({ model }) => model.value?.state.value.name === 'building');
    if (path === undefined || isBuilding) return;
    this.#turnedTo.value = undefined;
    void untracked(() => this.#showModelOf(path));
  }

  async #showModelOf(path: string): Promise<void> {
    const active = tabKey(this.#activeView.value);
    const viewers = new Map([[active, this.viewer.value], ...this.#viewers.value]);
    for (const [key, viewer] of viewers) {
      const model = viewer?.model.value;
      if (!model || !(await this.#isMadeFrom(model, path))) continue;
      if (path === this.#latest) this.#turnToView(key);
      return;
    }
    if (!(await this.#isModel(path)) || path !== this.#latest) return;
    if (!this.dock.isOpen(this.#viewFor(path))) {
      this.#latest = undefined; // the person only reads and writes, until they have a view again
      return;
    }
    const view = this.#turnTo(path);
    if (!this.#sharesGroup(view, path)) this.#bringToFront(view);
  }

  /** The view may be a tab behind that of another model. */
  #turnToView(key: string): void {
    const tab = this.dock.tabs.find((one) => tabKey(one) === key);
    if (!tab) return;
    this.#activeView.value = tab;
    const front = this.dock.frontAt(tab);
    if (front && isView(front)) this.#bringToFront(tab);
  }

  async #isMadeFrom({ path, firstPicture, state }: OpenModel, file: string): Promise<boolean> {
    const { value: built } = firstPicture;
    if (path === file || Object.hasOwn(built?.sources.files ?? {}, file)) return true;
    if (built && state.value.name === 'current') return false;
    const files = await this.project.files;
    const text = await files.readFile(path, 'utf8').catch(() => '');
    return usesFile(text, path, file); // it may be broken since it names the file
  }

  /**
   * Whoever takes a change back, or returns to an earlier point, goes on with their model, which that point would hide
   * however they change it. Who brings back other files may want more of them.
   */
  #showWhatIsBack(event: RevisionEvent | undefined): void {
    if (event?.type !== 'toast.undone' && event?.type !== 'toast.restored') return;
    const { value: model } = this.chosenModel;
    const paths = (event['paths'] as readonly string[] | undefined) ?? [model];
    if (model !== undefined && paths.includes(model)) this.uncoverView();
  }

  /**
   * After the last decision, its panel would only hide the model. What an agent has decided is merged. At a start, no
   * conflict is known for a moment, so that alone doesn't close it.
   */
  #closeOnceDecided(): void {
    const { event, status } = this.history;
    let hasDecided = false;
    const look = () => {
      if (!hasDecided || status.value?.conflicts.length !== 0) return;
      hasDecided = false;
      if (this.dock.isInFront(decisionsTab)) this.#bringToFront(this.#activeView.value); // not a program beside it
      this.dock.close(decisionsTab);
    };
    this.scope.own(
      event.subscribe((latest) => {
        hasDecided ||= latest?.type === 'conflictResolved' || latest?.type === 'branchMerged';
        look();
      }),
    );
    this.scope.own(status.subscribe(look));
  }

  /** Whoever has printed before finds the sizes of the next model all the same. */
  #uncoverParameters(): void {
    const front = this.dock.frontAt(parametersTab);
    if (front?.kind === 'panel' && front.id === 'machines') this.#bringToFront(parametersTab);
  }

  #sharesGroup(view: LayoutTab, path: string): boolean {
    return tabGroupsOf(this.dock.layout.value).some(({ tabs }) => {
      const keys = tabs.map(tabKey);
      return keys.includes(tabKey(view)) && keys.includes(tabKey({ kind: 'file', path }));
    });
  }

  #bringToFront(view: LayoutTab): void {
    if (!this.dock.isInFront(view)) this.dock.open(view, { keepsFocus: true });
  }

  /** Shows a model in one view, which it returns. Parameters and other panels follow, and the other views stay as they are. */
  #turnTo(path: string): LayoutTab {
    let view = this.#viewFor(path);
    if (isMain(view)) this.#showInMain(path);
    else if (this.#modelIn(view) !== path) view = this.#showInPlaceOf(view, path);
    this.#activeView.value = view;
    return view;
  }

  /** All but the main view are tabs of one model. */
  #showInPlaceOf(former: LayoutTab, path: string): LayoutTab {
    const view: LayoutTab = { kind: 'model', path };
    const focused = document.activeElement;
    this.#replaceTabs((tab) => (tabKey(tab) === tabKey(former) ? view : tab));
    if (focused instanceof HTMLElement) focused.focus(); // a new tab takes it
    return view;
  }

  /** The view that has the model already, or else the one that was used last. Saved views keep theirs. */
  #viewFor(path: string): LayoutTab {
    if (this.mainModel.value === undefined) return modelTab; // it would stay empty
    const { value: last } = this.#activeView;
    // Saved views also keep their side and cuts, so who wants to see the model isn't led to a hidden one.
    const isOffered = (tab: LayoutTab) =>
      tab.kind === 'view' ? this.dock.isInFront(tab) : this.dock.isOpen(tab);
    const those = [last, ...this.dock.tabs].filter(
      (tab) => isOffered(tab) && this.#modelIn(tab) === path,
    );
    const found = those.find((tab) => this.dock.isInFront(tab)) ?? those[0];
    return found ?? (last.kind === 'model' && this.dock.isOpen(last) ? last : modelTab);
  }

  #modelIn(tab: LayoutTab): string | undefined {
    if (tab.kind === 'model') return tab.path ?? this.mainModel.value;
    if (tab.kind !== 'view') return undefined;
    return this.views.all.value.find(({ id }) => id === tab.id)?.record.entryPath ?? undefined;
  }

  /** Puts tabs in the places of others. Each group goes on showing its tab, and the panels their model. */
  #replaceTabs(newOf: (tab: LayoutTab) => LayoutTab): void {
    const open = (tab: LayoutTab) =>
      this.dock.open(newOf(tab), { isPassing: tab['isPassing'] === true });
    const { tabs } = this.dock;
    const seen = tabs.filter((tab) => this.dock.isInFront(tab));
    const { value: active } = this.dock.active;
    const { value: view } = this.#activeView;
    for (const tab of tabs) if (newOf(tab) !== tab) this.dock.replace(tab, newOf(tab));
    for (const tab of seen) if (!this.dock.isInFront(newOf(tab))) open(tab);
    if (active) open(active);
    this.#activeView.value = newOf(view);
  }

  /** The texts that were open are there. A main view that was closed stays so if there are others. */
  #showAsLeft(entry: string): void {
    const views = this.dock.tabs.filter(({ kind }) => kind === 'model');
    if (views.length === 0 || views.some(isMain)) {
      this.#showInMain(entry);
      return;
    }
    this.#noteInMain(entry);
    this.#activeView.value = views.find((view) => this.dock.isInFront(view)) ?? views[0]!;
  }

  #noteInMain(path: string): void {
    this.mainModel.value = path;
    keepPlace({ root: this.project.root, entry: path });
  }

  #showInMain(path: string): void {
    this.#noteInMain(path);
    if (!this.dock.isOpen(modelTab)) this.dock.open(modelTab, { keepsFocus: true });
  }

  async #isModel(path: string): Promise<boolean> {
    if (!isModelName(path)) return false;
    if (!isToldByText(path)) return true;
    try {
      const files = await this.project.files;
      return this.#isModelText(await files.readFile(path, 'utf8'), path);
    } catch {
      return isSurelyModelName(path); // the editor tells why it can't be read
    }
  }

  /** Sizes stay sizes while one of them is half typed. */
  #isModelText(text: string, path: string): boolean {
    return mayExportModel(text, path) ?? this.#awaited.get(path) !== 'helper';
  }

  /** The first model of a folder opens by itself, also when it is made there later, or becomes one. */
  #chooseFirstModel(): void {
    const inOrder = createSerialQueue();
    this.scope.own(
      effect(() => {
        const { value: rows = [] } = this.files.rows;
        const paths = rows.flatMap(({ kind, path }) => (kind === 'file' ? path : []));
        void inOrder(() => this.#openFirst(firstModels(paths)));
      }),
    );
    this.scope.own(
      this.files.saves.subscribe((path) => void inOrder(() => this.#openFirst([path]))),
    );
  }

  /** Does nothing once another model is chosen than the one that is gone. */
  async #openFirst(paths: readonly string[], gone?: string): Promise<void> {
    for (const path of paths) {
      if (this.mainModel.value !== gone || this.scope.isClosed) return;
      if (!(await this.#isModel(path))) continue;
      if (this.mainModel.value !== gone) return; // the person has chosen one meanwhile
      const inHand = this.#latest ?? this.shownFile.value;
      const givesWay =
        inHand === gone &&
        (gone === undefined || this.dock.isInFront({ kind: 'file', path: gone }));
      if (givesWay) this.openFile(path, { isPassing: true, keepsFocus: true }); // else, another text or a chat stays
      this.#showInMain(path);
      return;
    }
  }
}

function isMain(view: LayoutTab): boolean {
  return tabKey(view) === tabKey(modelTab);
}

/** Files with sizes or modules for other models have the same names as these. */
function isToldByText(path: string): boolean {
  return !isSurelyModelName(path) || /\.(?:scad|kcl)$/i.test(path);
}

/** What the person does to see the shape of a file that opens as text only. */
function wayToShape(path: string): string | undefined {
  if (/\.(?:svg|dxf)$/i.test(path)) {
    return `A drawing has no shape by itself. For a plate from it, write linear_extrude(3) import("${path}"); in a .scad file.`;
  }
  if (/\.kicad_pcb$/i.test(path)) {
    return 'A KiCad board opens as text. To see it here, export it from KiCad as a STEP file, and open that.';
  }
  if (isArchive(path)) {
    return `To see what is in “${fileNameOf(path)}”, unpack it with your file manager.`;
  }
  return undefined;
}
