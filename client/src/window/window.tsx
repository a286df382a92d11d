/*
 * Shows the start page while `currentPlace` is empty, and otherwise a project window for the place
 * it holds. Such a window makes one Workspace, appends the element of its dock to the page by
 * hand, and binds keys and page events to the scope of that workspace, which closes on unmount or
 * when the page goes away. Arranging the tabs, loading the chats and opening a linked panel happen
 * in later effects. The parts in the bar get the same workspace and draw themselves from it.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import { BackupState } from '../backup/backup-state.tsx';
import { createEntry } from '../files/file-actions.ts';
import { LargeFiles } from '../history/large-files.tsx';
import { SavedState } from '../history/saved-state.tsx';
import { endTyping } from '../leaving.ts';
import { MachinesInBar } from '../machines/page-machines.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { firstPicture } from '../model/first-picture.ts';
import { NoticeBar } from '../notice/notice.tsx';
import { panels } from '../panels.ts';
import { openFolder } from '../project/open-folder.ts';
import { currentPlace, replacements, type ShownPlace } from '../project/place.ts';
import { shownProject } from '../project/shown-project.ts';
import { StartPage } from '../start/page.tsx';
import { UpdateState } from '../updates/update-state.tsx';
import { Workspace } from '../workspace/workspace.ts';
import { ImportMenu } from './import-menu.tsx';
import { onKey } from './keys.ts';
import { linkedPanel } from './links.ts';
import { ProjectMenu } from './project-menu.tsx';

/** All that the page shows: a project, or the start page until one is opened. */
export function Window() {
  const { value: place } = currentPlace;
  return (
    <>
      {place ? (
        <ProjectWindow key={`${replacements.value} ${place.root}`} place={place} />
      ) : (
        <StartPage />
      )}
      <NoticeBar />
    </>
  );
}

function ProjectWindow({ place }: { readonly place: ShownPlace }) {
  // The empty list relies on the key that `Window` gives: another root, or a new value of
  // `replacements`, mounts a new component and so makes a new workspace. If only the place
  // changes, this workspace stays, and the effect with `workspace.open` takes the new place.
  const workspace = useMemo(() => new Workspace(place), []);
  const stage = useRef<HTMLDivElement>(null);
  // A project that is closed before it was seen runs no other effects, and has to end too.
  useLayoutEffect(() => {
    const { scope, dock, project, texts } = workspace;
    document.title = `${project.name} – Qiv`;
    // The dock's element is put in by hand. The div is rendered without children, so later renders
    // leave the element where it is. The ref is already set when a layout effect runs.
    stage.current!.append(dock.element);
    // Otherwise a page that reloads would leave its kernel hosts behind, perhaps in an endless loop.
    addEventListener('pagehide', () => scope.close(), { signal: scope.signal });
    // A browser sends `beforeunload` ahead of `pagehide`, so this still runs while the scope is
    // open.
    addEventListener('beforeunload', endTyping, { signal: scope.signal });
    onKey('F6', () => dock.focusGroup(1), scope);
    onKey('Shift+F6', () => dock.focusGroup(-1), scope);
    onKey('Ctrl+o', () => void openFolder(), scope);
    onKey('Ctrl+n', () => createEntry(workspace, 'file'), scope);
    onKey('Ctrl+s', () => void texts.saveAll(), scope);
    for (const key of ['Ctrl+w', 'Ctrl+F4']) onKey(key, () => closeTextInFront(workspace), scope);
    shownProject.value = project;
    return () => {
      // Clears the signal only while it still holds this project, so that one which has been shown
      // since isn't wiped out.
      if (shownProject.value === project) shownProject.value = undefined;
      scope.close();
    };
  }, [workspace]);
  // Turns true when the first `open` has resolved and stays so, even if a later place is opened in
  // the same workspace.
  const [isArranged, setArranged] = useState(false);
  useEffect(() => void workspace.open(place).then(() => setArranged(true)), [workspace, place]);
  useEffect(() => {
    // The project may be closed during either wait, so the scope is asked again after each of
    // them, before the workspace is used. The code of the chats is only fetched once
    // `firstPicture` has resolved.
    const watch = async () => {
      await firstPicture();
      if (!workspace.scope.isClosed) workspace.models.prepareSaves();
      const { watchChats } = await import('../chat/panel.tsx');
      if (!workspace.scope.isClosed) watchChats(workspace);
    };
    watch().catch(() => undefined); // the panel itself tells why it can't be shown
  }, [workspace]);
  const { value: linked } = linkedPanel;
  // A link that comes early waits for the tabs to be arranged. It is used once: setting the signal
  // to undefined runs this effect again, which then returns at its first line.
  useEffect(() => {
    if (linked === undefined || !isArranged) return;
    workspace.openPanel(linked);
    linkedPanel.value = undefined;
  }, [workspace, linked, isArranged]);
  const { project } = workspace;
  return (
    <div class="window">
      <header class="bar">
        <h1 id="project-name" title={project.root}>
          {project.name}
        </h1>
        <button id="open-folder" type="button" title="Open another folder" onClick={openFolder}>
          Open …
        </button>
        <ImportMenu project={project} />
        <span class="rest" />
        <MachinesInBar />
        <WaitingAgent workspace={workspace} />
        <UpdateState />
        <LargeFiles workspace={workspace} />
        <SavedState workspace={workspace} />
        <BackupState workspace={workspace} />
        <PanelsMenu workspace={workspace} />
        <ProjectMenu workspace={workspace} />
      </header>
      <div class="desk" ref={stage} />
    </div>
  );
}

/** Without the tab of the chats, nothing else tells that an agent can't go on. */
function WaitingAgent({ workspace }: { readonly workspace: Workspace }) {
  const { dock, isAgentWaiting } = workspace;
  // A chat tab counts wherever it is, in front or behind others.
  const isChatOpen = dock.tabs.some(({ kind, id }) => kind === 'panel' && id === 'chat');
  if (!isAgentWaiting.value || isChatOpen) return null;
  return (
    <button id="waiting-agent" type="button" onClick={() => workspace.openPanel('chat')}>
      Chat (waits for you)
    </button>
  );
}

function PanelsMenu({ workspace }: { readonly workspace: Workspace }) {
  // A panel without `isEmpty` is offered in every project, since the call then gives undefined.
  const offered = panels.filter((panel) => !panel.isEmpty?.(workspace));
  return (
    <Menu label="Panels">
      {offered.map(({ id, title }) => (
        <MenuEntry key={id} onChoose={() => workspace.openPanel(id)}>
          {title}
        </MenuEntry>
      ))}
    </Menu>
  );
}

/** The keys that close a tab in other programs. What was typed there is saved. */
function closeTextInFront({ dock, shownFile: { value: path } }: Workspace): void {
  // The shown file need not be the tab in front. If a model or a panel is there instead, the keys
  // close nothing.
  const tab = path !== undefined && ({ kind: 'file', path } as const);
  if (tab && dock.isInFront(tab)) dock.close(tab);
}
