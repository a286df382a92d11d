import { messageOf } from '@zorlen/core';
import type { ExportFile } from '@zorlen/runtime';
import { element } from '../element.ts';
import type { ExportResult } from '../model/model-host.ts';
import type { Format } from '../model/offers.ts';
import { saveFiles } from './save-files.ts';
import type { StatusLine } from './status-line.ts';

export interface ExportMenu {
  show(formats: readonly Format[]): void;
}

export interface ExportMenuOptions {
  /** What to name the file that is exported. */
  modelName(): string;
  export(format: Format): Promise<ExportResult>;
  readonly status: Pick<StatusLine, 'say'>;
}

/** Exports the model in the format that is chosen. */
export function createExportMenu(
  menu: HTMLSelectElement,
  { modelName, export: exportAs, status }: ExportMenuOptions,
): ExportMenu {
  let formats: readonly Format[] = [];

  const save = async (files: readonly ExportFile[]) => {
    if (await saveFiles(files)) status.say(`Saved ${files.map(({ name }) => name).join(' and ')}.`);
    else status.say('');
  };
  const exportModel = async (format: Format) => {
    status.say(`Exporting ${format.title} …`);
    const result = await exportAs(format);
    if (!result.success) return status.say(result.issues.map(({ message }) => message).join(' '));
    const files = result.files.map((file) =>
      result.files.length === 1 ? { ...file, name: renamed(file.name, modelName()) } : file,
    );
    if (navigator.userActivation.isActive) return save(files);
    // After a long export the browser wants another click before it shows its dialog.
    status.say(`${format.title} is ready.`, { title: 'Save …', run: () => attempt(save(files)) });
  };
  const attempt = (work: Promise<void>) => {
    work.catch((error: unknown) => status.say(`The export failed. ${messageOf(error)}`));
  };
  menu.addEventListener('change', () => {
    const format = formats[menu.selectedIndex - 1]!;
    menu.selectedIndex = 0;
    attempt(exportModel(format));
  });

  return {
    show(offered) {
      formats = offered;
      menu.hidden = formats.length === 0;
      const titles = ['Export …', ...formats.map(({ title }) => title)];
      menu.replaceChildren(...titles.map((title) => element('option', {}, title)));
    },
  };
}

/** "model.step" of "parts/arm.replicad.ts" is "arm.step". */
function renamed(fileName: string, modelName: string): string {
  const [name = ''] = modelName.slice(modelName.lastIndexOf('/') + 1).split('.');
  return name + fileName.slice(fileName.indexOf('.'));
}
