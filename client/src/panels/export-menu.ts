/*
 * Fills a menu with one button for each export format and carries a click through to saved files.
 * The click closes the menu, has the model exported, names a lone file after the model and passes
 * the result to `saveFiles`. Progress, success and failure are all told in the status line, as
 * whatever is thrown on the way ends in one handler.
 */
import { isEqual } from '@zorlen/core';
import type { ExportFile } from '@zorlen/runtime';
import { element } from '../element.ts';
import type { ExportResult } from '../model/model-host.ts';
import type { Format } from '../model/offers.ts';
import { reasonOf } from '../reason-of.ts';
import { saveFiles } from './save-files.ts';
import type { StatusLine } from './status-line.ts';

export interface ExportMenuOptions {
  /** What to name the file that is exported. */
  modelName(): string;
  export(format: Format): Promise<ExportResult>;
  readonly status: Pick<StatusLine, 'say'>;
}

/** Offers the formats that a model can be exported as. */
export class ExportMenu {
  readonly #button: HTMLElement;
  readonly #menu: HTMLElement;
  readonly #options: ExportMenuOptions;
  #formats: readonly Format[] = [];

  constructor(button: HTMLElement, menu: HTMLElement, options: ExportMenuOptions) {
    this.#button = button;
    this.#menu = menu;
    this.#options = options;
  }

  show(formats: readonly Format[]): void {
    if (isEqual(formats, this.#formats)) return; // the person may be choosing one
    this.#formats = formats;
    this.#button.hidden = formats.length === 0;
    this.#menu.replaceChildren(
      ...formats.map((format) => {
        const button = element('button', { type: 'button' }, format.title);
        button.addEventListener('click', () => {
          this.#menu.hidePopover();
          this.#attempt(() => this.#export(format));
        });
        return button;
      }),
    );
  }

  async #export(format: Format): Promise<void> {
    // Taken out of the options, `exportAs` and `modelName` are called without their object, so
    // whoever supplies them can't rely on `this`.
    const { export: exportAs, modelName, status } = this.#options;
    status.say(`Exporting ${format.title} …`);
    const result = await exportAs(format);
    if (!result.success) throw new Error(result.issues.map(({ message }) => message).join(' '));
    const [first, ...others] = result.files;
    // Several files keep the names they were exported with, because one may refer to another by
    // name.
    const isAlone = first && others.length === 0;
    const files = isAlone ? [{ ...first, name: renamed(first.name, modelName()) }] : result.files;
    // The files stay in the closure of `run`, so the second click saves them without another
    // export. It needs an `#attempt` of its own, as the first one has ended by then.
    if (navigator.userActivation.isActive) return this.#save(files);
    // After a long export, the browser wants another click before it shows its dialog.
    const run = () => this.#attempt(() => this.#save(files));
    status.say(`${format.title} is ready.`, { title: 'Save …', run });
  }

  async #save(files: readonly ExportFile[]): Promise<void> {
    const isSaved = await saveFiles(files);
    const names = files.map(({ name }) => name).join(' and ');
    // When the person has dismissed the dialog, the empty message takes away "Exporting …".
    this.#options.status.say(isSaved ? `Saved ${names}.` : '');
  }

  #attempt(work: () => Promise<void>): void {
    work().catch((error: unknown) => {
      this.#options.status.say(`The export failed. ${reasonOf(error)}`);
    });
  }
}

/** "model.step" of "parts/arm.replicad.ts" is "arm.step". */
function renamed(fileName: string, modelName: string): string {
  // Both names are cut at their first dot: "arm.replicad.ts" leaves "arm", and "model.step" adds
  // ".step". Without a slash, `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole
  // name.
  const [name = ''] = modelName.slice(modelName.lastIndexOf('/') + 1).split('.');
  return name + fileName.slice(fileName.indexOf('.'));
}
