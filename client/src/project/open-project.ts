import { messageOf, type Unsubscribe } from '@zorlen/core';
import { seemsBinary } from '@zorlen/filesystem/client';
import {
  defaultParameterRecord,
  parameterEntryPath,
  parameterRecordInputValues,
  requireParameterRecord,
} from '@zorlen/parameters';
import type { ParameterRecord } from '@zorlen/types';
import { byId, element } from '../element.ts';
import { createFileTree } from '../panels/file-tree.ts';
import { showNotice } from '../panels/notice.ts';
import { createWorkbench } from '../workbench.ts';
import { addExample, exampleName } from './example.ts';
import { importFolder } from './import-files.ts';
import { keepPlace, type Place } from './place.ts';
import { Project } from './project.ts';
import { SavedParameters } from './saved-parameters.ts';

const MAX_SHOWN_BYTES = 1024 * 1024; // longer texts would hold up the page, and nobody reads them here

/** Shows a project, and the model in it that was open last. */
export function openProject({ root, entry }: Place): void {
  const project = new Project(root);
  const saved = new SavedParameters(project);
  const title = byId('project-name');
  title.textContent = project.name;
  title.title = root;
  document.title = `${project.name} – Qiv`;

  let model = '';
  let kinds: readonly string[] = [];
  let leaveSource: Unsubscribe | undefined;
  let leaveRecord: Unsubscribe | undefined;

  const showFile = (path: string) => {
    files.showOpen(path);
    leaveSource?.();
    leaveSource = project.follow(path, async () => {
      workbench.source.show(path, await readText(project, path));
      if (path === model) workbench.models.reopen(); // it may have been given up
    });
  };
  const openModel = (path: string) => {
    model = path;
    keepPlace({ root, entry: path });
    workbench.open(path, { source: { path } });
    leaveRecord?.();
    leaveRecord = project.follow(parameterEntryPath(path), async () => {
      workbench.parameters.showRecord(await readRecord(project, path));
    });
    showFile(path);
  };

  const workbench = createWorkbench({
    context: { projectRoot: root, computeMode: 'durable' },
    async keepParameters(operation, record) {
      workbench.models.preview(parameterRecordInputValues(record)); // saving takes a moment
      const problem = await saved.save(model, operation);
      workbench.models.refresh();
      return problem;
    },
    openFile: showFile,
    onModelKinds(extensions) {
      kinds = extensions;
      files.showKinds(extensions);
    },
  });
  const files = createFileTree(byId('files'), {
    project,
    onOpen(path) {
      if (kinds.some((kind) => path.endsWith(`.${kind}`))) openModel(path);
      else showFile(path);
    },
    whenEmpty: () =>
      emptyFolder(() => {
        addExample(project).then(
          () => openModel(exampleName),
          (error: unknown) => workbench.status.say(messageOf(error)),
        );
      }),
  });
  byId('open-folder').before(importButton(project));
  if (entry === undefined) workbench.status.say('Choose a model to see it here.');
  else openModel(entry);
}

function importButton(project: Project): HTMLElement {
  const title = 'Copy a folder into this one';
  const button = element('button', { type: 'button', title }, 'Import …');
  button.addEventListener('click', async () => {
    button.disabled = true;
    try {
      const count = await importFolder(project);
      if (count !== undefined) showNotice(`${count} files were imported.`);
    } catch (error) {
      showNotice(`The import stopped. ${messageOf(error)}`);
    }
    button.disabled = false;
  });
  return button;
}

function emptyFolder(addExample: () => void): HTMLElement {
  const button = element('button', { type: 'button', onclick: addExample }, 'Add an example');
  return element('li', { className: 'empty' }, 'There are no files yet.', button);
}

/** Gives nothing for what can't be shown as text. */
async function readText(project: Project, path: string): Promise<string | undefined> {
  try {
    const files = await project.files;
    const { size } = await files.stat(path);
    const bytes = size > MAX_SHOWN_BYTES ? undefined : await files.readFile(path);
    return bytes && !seemsBinary(bytes) ? new TextDecoder().decode(bytes) : undefined;
  } catch {
    return undefined;
  }
}

/** What nobody can read is told as a problem of the model. */
async function readRecord(project: Project, entry: string): Promise<ParameterRecord> {
  try {
    const files = await project.files;
    return requireParameterRecord(await files.readFile(parameterEntryPath(entry)));
  } catch {
    return defaultParameterRecord;
  }
}
