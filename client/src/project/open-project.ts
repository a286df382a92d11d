import type { JsonObject, Unsubscribe } from '@zorlen/core';
import {
  defaultParameterRecord,
  parameterEntryPath,
  requireParameterRecord,
  type ParameterOperation,
} from '@zorlen/parameters';
import { isNotFoundError } from '@zorlen/filesystem/client';
import type { ParameterRecord } from '@zorlen/types';
import { h, render } from 'preact';
import { byId, element } from '../element.ts';
import { createFileTree, type FileTree } from '../panels/file-tree.ts';
import { showNotice } from '../panels/notice.ts';
import { reasonOf } from '../reason-of.ts';
import { Scope } from '../scope.ts';
import { Side } from '../side.tsx';
import { createWorkbench, type Workbench } from '../workbench.ts';
import type { Workspace } from '../workspace.ts';
import { addExample, exampleName } from './example.ts';
import { importChosen } from './import-files.ts';
import { mayExportModel } from './may-export-model.ts';
import { keepPlace, type Place } from './place.ts';
import { Project } from './project.ts';
import { readText } from './read-text.ts';
import { SavedParameters } from './saved-parameters.ts';

/** Shows a project, and the model in it that was open last. */
export function openProject({ root, entry }: Place): void {
  const page = new ProjectPage(root);
  if (entry !== undefined) page.openModel(entry);
}

class ProjectPage {
  readonly #project: Project;
  readonly #saved: SavedParameters;
  readonly #workbench: Workbench;
  readonly #files: FileTree;
  readonly #modelKinds = Promise.withResolvers<readonly string[]>();
  /** The file whose text is shown, which need not be that of the model. */
  #shown = '';
  #model = '';
  #leaveText: Unsubscribe | undefined;
  #leaveRecord: Unsubscribe | undefined;

  constructor(root: string) {
    this.#project = new Project(root);
    this.#saved = new SavedParameters(this.#project);
    this.#workbench = createWorkbench({
      context: { projectRoot: root, computeMode: 'durable' },
      project: this.#project,
      keepParameters: (operation, values) => this.#keepParameters(operation, values),
      openFile: (path) => this.#showText(path),
      onModelKinds: (extensions) => {
        this.#modelKinds.resolve(extensions);
        this.#files.showKinds(extensions);
      },
    });
    this.#files = createFileTree(byId('files'), {
      project: this.#project,
      onOpen: (path) => void this.#open(path),
      whenEmpty: () => emptyFolder(() => void this.#addExample()),
    });
    this.#workbench.status.say('Choose a model to see it here.');

    const workspace: Workspace = {
      project: this.#project,
      parameters: this.#workbench.parameters,
      scope: new Scope(), // it ends with the page
      openFile: (path) => void this.#open(path),
    };
    render(h(Side, { workspace }), byId('side'));

    const title = byId('project-name');
    title.textContent = this.#project.name;
    title.title = root;
    document.title = `${this.#project.name} – Qiv`;
    byId('open-folder').before(...importMenu(this.#project));
  }

  openModel(path: string): void {
    this.#model = path;
    this.#files.showModel(path);
    keepPlace({ root: this.#project.root, entry: path });
    this.#workbench.open(path, { source: { path } });
    this.#leaveRecord?.();
    this.#leaveRecord = this.#project.follow(parameterEntryPath(path), () => this.#showRecord());
    if (path !== this.#shown) this.#showText(path);
  }

  /** What is no model is only shown as text, beside the picture that is there. */
  async #open(path: string): Promise<void> {
    this.#showText(path);
    if (path === this.#model) return;
    if ((await this.#isModel(path)) && path === this.#shown) this.openModel(path);
  }

  async #isModel(path: string): Promise<boolean> {
    const extensions = await this.#modelKinds.promise; // right after the start, no host has told them yet
    const kinds = extensions.filter((extension) => path.endsWith(`.${extension}`));
    if (kinds.length === 0) return false;
    if (kinds.some((kind) => kind !== 'js' && kind !== 'ts')) return true; // its name says so
    const text = await readText(this.#project, path);
    return typeof text === 'string' && mayExportModel(text);
  }

  #showText(path: string): void {
    this.#shown = path;
    this.#files.showOpen(path);
    this.#leaveText?.();
    this.#leaveText = this.#project.follow(path, async () => {
      const text = await readText(this.#project, path);
      if (path === this.#shown) this.#workbench.source.show(path, text);
    });
  }

  async #keepParameters(
    operation: ParameterOperation,
    values: JsonObject,
  ): Promise<string | undefined> {
    const { models } = this.#workbench;
    const changedAt = performance.now();
    models.use(values); // saving takes a moment
    const problem = await this.#saved.save(this.#model, operation);
    if (this.#saved.isSaving) return problem;
    models.useSaved(changedAt);
    await this.#showRecord();
    return problem;
  }

  /** While changes are being saved, the record is behind what the person sees. */
  async #showRecord(): Promise<void> {
    const model = this.#model;
    const record = await readRecord(this.#project, model);
    if (model === this.#model && !this.#saved.isSaving) {
      this.#workbench.parameters.showRecord(record);
    }
  }

  async #addExample(): Promise<void> {
    try {
      await addExample(this.#project);
      this.openModel(exampleName);
    } catch (error) {
      showNotice(`The example wasn’t added. ${reasonOf(error)}`);
    }
  }
}

function importMenu(project: Project): HTMLElement[] {
  const copy = async (kind: 'file' | 'directory') => {
    menu.hidePopover();
    button.disabled = true;
    try {
      const name = await importChosen(project, kind, (copied, total) =>
        showNotice(`Copied ${copied} of ${total} files …`),
      );
      if (name !== undefined) showNotice(`“${name}” is part of the project now.`);
    } catch (error) {
      showNotice(`The import stopped. ${reasonOf(error)}`);
    }
    button.disabled = false;
  };
  const menu = element(
    'div',
    { id: 'imports', className: 'menu', popover: 'auto' },
    element('button', { type: 'button', onclick: () => void copy('file') }, 'A file'),
    element('button', { type: 'button', onclick: () => void copy('directory') }, 'A folder'),
  );
  const title = 'Copy something into this folder';
  const button = element(
    'button',
    { type: 'button', title, popoverTargetElement: menu },
    'Import …',
  );
  return [button, menu];
}

function emptyFolder(addExample: () => void): HTMLElement {
  const button = element('button', { type: 'button', onclick: addExample }, 'Add an example');
  return element('li', { className: 'empty' }, 'There are no files yet.', button);
}

/** What nobody can read is told as a problem of the model. */
async function readRecord(project: Project, entry: string): Promise<ParameterRecord | undefined> {
  try {
    const files = await project.files;
    return requireParameterRecord(await files.readFile(parameterEntryPath(entry)));
  } catch (error) {
    return isNotFoundError(error) ? defaultParameterRecord : undefined;
  }
}
