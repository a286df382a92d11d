/*
 * Draws the content of a tab by its kind: a file, a model, a saved view or a panel. Viewers and
 * texts are made for the scope of their tab, while models are borrowed from the workspace with
 * `use` and handed back with `leave`, in pairs. Programs and panels load their code when their tab
 * is first drawn, and show a reason in its place if that fails. Signals of the workspace, such as
 * the main model or the wanted line, steer tabs that are already open.
 */
import { effect, untracked, useComputed } from '@preact/signals';
import type { LayoutTab } from '@zorlen/workbench';
import type { ComponentType } from 'preact';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { Editor } from '../editor/editor.tsx';
import { keepBothTexts } from '../editor/keep-both.ts';
import type { OpenModel } from '../model/open-model.ts';
import { panels, type PanelProps } from '../panels.ts';
import { isPicture, Picture } from '../picture/panel.tsx';
import { isPackedProgram, isProgram } from '../program/names.ts';
import type { ProgramProps } from '../program/panel.tsx';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { Viewer } from '../viewer/panel.tsx';
import { ViewerState } from '../viewer/state.ts';
import { keepSplash } from './keep-splash.ts';
import { KeptLooks } from './kept-looks.ts';
import type { Workspace } from './workspace.ts';

interface TabProps<Kind extends LayoutTab['kind']> {
  readonly tab: LayoutTab & { readonly kind: Kind };
  readonly workspace: Workspace;
  /** Ends with the tab. */
  readonly scope: Scope;
}

/**
 * The switch covers each kind of tab, so there is no default, and `tab` is narrowed to the type
 * that each component takes.
 */
export function drawTab(tab: LayoutTab, workspace: Workspace, scope: Scope) {
  switch (tab.kind) {
    case 'file':
      return <FileTab tab={tab} workspace={workspace} scope={scope} />;
    case 'model':
      return <ModelTab tab={tab} workspace={workspace} scope={scope} />;
    case 'view':
      return <ViewTab tab={tab} workspace={workspace} scope={scope} />;
    case 'panel':
      return <PanelTab tab={tab} workspace={workspace} scope={scope} />;
  }
}

/** The text of a file, a picture, or the toolpath of a program until the person wants to read it. */
function FileTab(props: TabProps<'file'>) {
  const { path } = props.tab;
  // Lasts as long as the component: once the person has chosen to read a program, its tab stays a
  // text.
  const [isRead, read] = useState(false);
  if (isPicture(path)) return <Picture project={props.workspace.project} path={path} />;
  if (isRead || !isProgram(path)) return <TextTab {...props} />;
  // Without `onRead` a packed program has no way to its text, so it stays a toolpath.
  return <ProgramTab {...props} onRead={isPackedProgram(path) ? undefined : () => read(true)} />;
}

function ProgramTab({
  tab,
  workspace,
  scope,
  onRead,
}: TabProps<'file'> & { readonly onRead: (() => void) | undefined }) {
  // The component is wrapped in an object because a state setter calls a bare function as an
  // updater instead of storing it.
  const [Program, setProgram] = useState<{ readonly draw: ComponentType<ProgramProps> }>();
  const [problem, setProblem] = useState('');
  useEffect(() => {
    import('../program/panel.tsx').then(
      (loaded) => setProgram({ draw: loaded.Program }),
      (error: unknown) => setProblem(reasonOf(error)),
    );
  }, []);
  // While the code loads, `problem` is an empty string, which draws nothing.
  if (!Program) return problem && <p class="hint">{problem}</p>;
  return <Program.draw project={workspace.project} path={tab.path} scope={scope} onRead={onRead} />;
}

function TextTab({ tab, workspace, scope }: TabProps<'file'>) {
  const { path } = tab;
  const file = useMemo(() => workspace.texts.open(path, scope), [workspace, path, scope]);
  // The issues are those of the model that is shown, which may come from several files. Only those
  // located in this file are passed on; one without a location appears in no text.
  const issues = useComputed(() =>
    (workspace.model.value?.issues.value ?? []).filter(
      ({ location }) => location?.fileName === path,
    ),
  );
  // The signal is shared by all texts, so each takes only a place in its own file. It is emptied
  // once the place was shown, or the editor would be sent there again.
  const { value: wanted } = workspace.wantedLine;
  return (
    <Editor
      file={file}
      issues={issues.value}
      place={wanted?.path === path ? wanted : undefined}
      onPlaceShown={() => (workspace.wantedLine.value = undefined)}
      isNew={workspace.newFile.value === path}
      onFocused={() => (workspace.newFile.value = undefined)}
      onEdit={() => workspace.dock.keep(tab)}
      onKeepBoth={() => void keepBothTexts(file, workspace.history)}
    />
  );
}

function ModelTab({ tab, workspace, scope }: TabProps<'model'>) {
  const viewer = useMemo(() => new ViewerState(scope), [scope]);
  // A tab without a path follows the main model: the inner effect runs again when that changes,
  // first handing back the old model. A tab with a path keeps to its own. The two sorts remember
  // their looks separately, in `main` and `beside`.
  useEffect(() => {
    const { main, beside } = workspace.looks;
    const looks = new KeptLooks(viewer, tab.path === undefined ? main : beside);
    return effect(() => {
      const path = tab.path ?? workspace.mainModel.value;
      if (path === undefined) return undefined;
      // Untracked, since signals read in `use`, `show` or `restore` would otherwise run this
      // effect again and take the model anew.
      const model = untracked(() => workspace.models.use(path));
      const endRestoring = untracked(() => {
        viewer.show(model);
        return scope.own(looks.restore(path));
      });
      // Effects end after a closed tab has lost its picture.
      const keepLook = scope.own(() => looks.keep(workspace.pathToKeep(path)));
      // The look is kept before the viewer is emptied, as it is read from what the viewer shows.
      // The model is left last, when nothing here draws it any more.
      return () => {
        endRestoring();
        keepLook();
        viewer.show(undefined);
        viewer.solids.value = undefined; // or these would take the camera of the next model
        workspace.models.leave(model);
      };
    });
  }, [workspace, viewer, tab, scope]);
  useEffect(() => workspace.addViewer(tab, viewer), [workspace, viewer, tab]);
  // Only the tab of the main model, which has no path, provides the picture for the next start.
  useEffect(() => {
    if (tab.path === undefined) keepSplash(workspace.project.root, viewer, scope);
  }, [workspace, viewer, tab.path, scope]);
  return (
    <Viewer
      state={viewer}
      views={workspace.views}
      packages={workspace.packages}
      openPlace={(path, line) => workspace.openPlace(path, line)}
      showMachines={() => workspace.openPanel('machines')}
      hint="Choose a model to see it here."
    />
  );
}

/** A saved view, which follows its record. */
function ViewTab({ tab, workspace, scope }: TabProps<'view'>) {
  const viewer = useMemo(() => new ViewerState(scope), [scope]);
  const [problem, tell] = useState('');
  useEffect(() => {
    let model: OpenModel | undefined;
    // Can be called twice: without a model it only empties the viewer.
    const leave = () => {
      viewer.show(undefined);
      if (model) workspace.models.leave(model);
      model = undefined;
    };
    const unfollow = workspace.views.follow(tab.id, (view) => {
      const path = 'record' in view ? view.record.entryPath : undefined;
      tell('problem' in view ? view.problem : path ? '' : 'This view shows no file yet.');
      // If a record moves from "a.ts" to "b.ts", the first model is handed back before the second
      // is used. If the path is the same, the model stays and only the view is restored. A problem
      // counts as no path, and so ends the model too.
      if (path !== model?.path) leave();
      if (!path || !('record' in view)) return;
      if (!model) {
        model = workspace.models.use(path);
        viewer.show(model);
      }
      viewer.restore(view.record);
    });
    // Following ends first, so that no late news can take up a model after the last one was left.
    return () => {
      unfollow();
      leave();
    };
  }, [workspace, viewer, tab.id]);
  useEffect(() => workspace.addViewer(tab, viewer), [workspace, viewer, tab]);
  return (
    <Viewer
      state={viewer}
      views={workspace.views}
      packages={workspace.packages}
      openPlace={(path, line) => workspace.openPlace(path, line)}
      showMachines={() => workspace.openPanel('machines')}
      hint={problem}
    />
  );
}

function PanelTab({ tab, workspace, scope }: TabProps<'panel'>) {
  const kind = panels.find(({ id }) => id === tab.id);
  const [Panel, setPanel] = useState<{ readonly draw: ComponentType<PanelProps> }>();
  // An unknown id, perhaps from a kept layout, begins with its problem, and the effect below then
  // loads nothing.
  const [problem, setProblem] = useState(kind ? '' : 'This version of Qiv has no such panel.');
  useEffect(() => {
    kind?.load().then(
      (loaded) => setPanel({ draw: loaded.Panel }),
      (error: unknown) => setProblem(reasonOf(error)),
    );
  }, [kind]);
  if (!Panel) return problem && <p class="hint">{problem}</p>;
  return <Panel.draw workspace={workspace} scope={scope} />;
}
