/*
 * Draws tabs, if there is more than one panel, and below them the panels themselves. The panels
 * are all mounted and those not chosen are merely hidden, so a shell or a half-written text
 * outlasts a change of tabs. `LoadedPanel` fetches a panel's code and hands it a scope of its own.
 */
import type { ComponentType } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { panels, type PanelKind, type PanelProps } from './panels.ts';
import { Scope } from './scope.ts';
import type { Workspace } from './workspace.ts';

/** The panels beside the picture, of which one is seen. */
export function Side({ workspace }: { readonly workspace: Workspace }) {
  // The first panel is seen at the beginning, so the list must not be empty.
  const [shown, show] = useState(panels[0]!.id);
  return (
    <>
      {panels.length > 1 && (
        <nav class="tabs" aria-label="Panels">
          {panels.map(({ id, title }) => (
            <button key={id} type="button" aria-pressed={id === shown} onClick={() => show(id)}>
              {title}
            </button>
          ))}
        </nav>
      )}
      {panels.map((kind) => (
        <div key={kind.id} class="panel" hidden={kind.id !== shown}>
          <LoadedPanel kind={kind} workspace={workspace} />
        </div>
      ))}
    </>
  );
}

interface LoadedPanelProps {
  readonly kind: PanelKind;
  readonly workspace: Workspace;
}

function LoadedPanel({ kind, workspace }: LoadedPanelProps) {
  const [loaded, setLoaded] = useState<{ Panel: ComponentType<PanelProps>; scope: Scope }>();
  useEffect(() => {
    // Lies within the workspace's scope: it ends with the workspace, or earlier when this panel is
    // unmounted, without closing what other panels have opened.
    const scope = workspace.scope.open();
    void kind.load().then(({ Panel }) => setLoaded({ Panel, scope }));
    return () => scope.close();
  }, [kind, workspace]);
  return loaded ? <loaded.Panel workspace={workspace} scope={loaded.scope} /> : null;
}
