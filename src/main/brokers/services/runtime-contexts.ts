import { dirname, join } from 'node:path';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';

/** What the services host gets a kernel host with, for a workspace root. */
export type RuntimeContext = Readonly<
  Record<'projectRoot' | 'computeProjectRoot' | 'computeMode' | 'definition', string>
>;

interface Workspace {
  readonly context: RuntimeContext;
  readonly projectId: string | undefined;
  /** The folder of a run, which the services host registered. It ends with the host. */
  readonly isCheckout: boolean;
}

/** The workspace roots that the services host may have kernel hosts for. Its callers give real paths. */
export class RuntimeContexts {
  readonly #workspaces = new Map<string, Workspace>();
  readonly #onChange: () => void;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  get(root: string): RuntimeContext | undefined {
    return this.#workspaces.get(root)?.context;
  }

  /** The page that opens a project chooses its compute mode. */
  openProject(root: string, choice: { computeMode?: string; projectId?: string }): void {
    const known = this.#workspaces.get(root);
    const { computeMode = 'off', projectId = known?.projectId } = choice;
    const isKnown = known?.context.computeMode === computeMode && known.projectId === projectId;
    if (isKnown && !known.isCheckout) return;
    const context = { projectRoot: root, computeProjectRoot: root, computeMode };
    this.#set(root, {
      context: { ...context, definition: 'default' },
      projectId,
      isCheckout: false,
    });
  }

  /** Gives a run's folder the context of its project. False when the folder isn't one of the project's runs. */
  registerCheckout(workspaceRoot: string, projectRoot: string): boolean {
    const root = realPathOf(workspaceRoot);
    const project = this.#workspaces.get(realPathOf(projectRoot));
    if (!project || !isCheckoutOf(project, root)) return false;
    const context = { ...project.context, projectRoot: root };
    this.#set(root, { ...project, context, isCheckout: true });
    return true;
  }

  releaseCheckout(workspaceRoot: string): void {
    const root = realPathOf(workspaceRoot);
    if (this.#workspaces.get(root)?.isCheckout) this.forget(root);
  }

  forgetCheckouts(): void {
    for (const [root, { isCheckout }] of this.#workspaces) if (isCheckout) this.forget(root);
  }

  forget(root: string): void {
    if (this.#workspaces.delete(root)) this.#onChange();
  }

  #set(root: string, workspace: Workspace): void {
    this.#workspaces.set(root, workspace);
    this.#onChange();
  }
}

function isCheckoutOf({ context, projectId }: Workspace, root: string): boolean {
  if (!projectId) return false;
  const folder = join(dirname(context.projectRoot), '.qiv', 'checkouts');
  const runs = join(folder, projectId);
  // A page chose the id, and an id with dots or slashes would name another folder.
  return dirname(runs) === folder && root !== runs && liesWithin(root, runs);
}
