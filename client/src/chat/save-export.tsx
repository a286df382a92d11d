import type { ToolOutputMessage } from '@zorlen/agent-host/contract';
import { isPlainRecord } from '@zorlen/core';
import type { SourceRevision } from '@zorlen/runtime';
import { splitFileName } from '../file-name.ts';
import { showNotice } from '../notice/state.ts';
import { hasSources } from '../project/has-sources.ts';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import { saveExport } from '../viewer/save-export.ts';

export interface ExportedFile {
  readonly name: string;
  /** Its path in the project. */
  readonly path: string;
}

interface SaveExportProps {
  /** The saved files are called after it. */
  readonly modelPath: string;
  readonly files: readonly ExportedFile[];
  /** What is wrong with the files, as the export told. */
  readonly warnings: readonly string[];
  /** What the model was built from. */
  readonly sources: SourceRevision | undefined;
  readonly project: Project;
}

/** The agent exports into a hidden folder, so the person takes the files from here. */
export function SaveExport({ modelPath, files, warnings, sources, project }: SaveExportProps) {
  const save = async () => {
    try {
      const store = await project.files;
      const read = files.map(async ({ name, path }) => ({
        name,
        bytes: await store.readFile(path),
      }));
      const isOld = sources !== undefined && !(await hasSources(project, sources));
      const saved = await saveExport(modelPath, await Promise.all(read));
      if (!saved) return;
      const words = [saved.message, ...(isOld ? [tellsAge] : []), ...warnings].join(' ');
      showNotice(words, ...saved.actions);
    } catch (error) {
      showNotice(`The export wasn’t saved. ${reasonOf(error)}`);
    }
  };
  return (
    <button type="button" class="save" onClick={() => void save()}>
      Save as {formatOf(files)} …
    </button>
  );
}

/** "May", since values can have been set back, and the agent can work on another branch than that of the person's folder. */
const tellsAge = 'It has the model as the agent exported it, which may have changed since.';

/** Several exports of one model stand below each other. */
function formatOf([file]: readonly ExportedFile[]): string {
  const ending = splitFileName(file!.name)[1].slice(1);
  return formats[ending] ?? ending.toUpperCase();
}

const formats: Readonly<Record<string, string>> = {
  gltf: 'glTF',
  gcode: 'G-code',
  'gcode.3mf': 'G-code (3MF)',
};

const exportsFolder = '.qiv/artifacts/';

/** The files that an export has left in the project. Outside agents are told their absolute paths. */
export function exportIn(result: ToolOutputMessage | undefined): ExportedFile[] {
  const files = isPlainRecord(result?.content) ? result.content.files : undefined;
  if (!Array.isArray(files)) return [];
  return files.filter(isPlainRecord).flatMap(({ name, artifactPath }) => {
    const path = String(artifactPath).replaceAll('\\', '/');
    const start = path.lastIndexOf(exportsFolder);
    return start < 0 ? [] : { name: String(name), path: path.slice(start) };
  });
}

/** Only the agent has read these so far. */
export function exportWarningsIn(result: ToolOutputMessage | undefined): string[] {
  const warnings = isPlainRecord(result?.content) ? result.content.warnings : undefined;
  if (!Array.isArray(warnings)) return [];
  return warnings.filter(isPlainRecord).map(({ message }) => String(message));
}

/** Agents export on their way, too, and go on to change the model. */
export function exportSourcesIn(result: ToolOutputMessage | undefined): SourceRevision | undefined {
  const sources = isPlainRecord(result?.content) ? result.content.sourceRevision : undefined;
  const isKnown = isPlainRecord(sources) && isPlainRecord(sources.files);
  return isKnown ? (sources as unknown as SourceRevision) : undefined;
}
