/*
 * Keeps one open model and its builder for each path in use, and counts the uses, so that the last
 * `leave` closes the model, though not before a running export is over. One builder may wait in
 * reserve: `use` takes it for a path that isn't open yet, and a model that closes puts its own
 * back. A model reads and saves its values through the object from `#valuesOf`, which ties its
 * path to the saved parameters, the history and the project's files.
 */
import { parentPathOf } from '@zorlen/core';
import { parameterEntryPath } from '@zorlen/parameters';
import { keptInputUnits, moveInputUnits } from '../parameters/input-units.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import type { Project } from '../project/project.ts';
import { readRecord } from '../project/read-record.ts';
import { SavedParameters } from '../project/saved-parameters.ts';
import type { Scope } from '../scope.ts';
import { ChangedParts } from './changed-parts.ts';
import { followFormerPath } from './former-path.ts';
import { KeptPicture } from './kept-picture.ts';
import { ModelBuilder } from './model-builder.ts';
import { OpenModel, type SavedValues } from './open-model.ts';

interface Use {
  readonly model: OpenModel;
  readonly builder: ModelBuilder;
  count: number;
}

/** The models of a project that are seen. Several places that show one model share it. */
export class ProjectModels {
  readonly #project: Project;
  /**
   * It is called when a model is opened and not in the constructor, so the history need not exist
   * before the first `use`.
   */
  readonly #history: () => ProjectHistory;
  readonly #saved: SavedParameters;
  readonly #kept: KeptPicture;
  readonly #uses = new Map<string, Use>();
  /** A builder that has its kernel host, and nothing to build yet. */
  #spare: ModelBuilder | undefined;

  constructor(project: Project, scope: Scope, history: () => ProjectHistory) {
    this.#project = project;
    this.#history = history;
    this.#saved = new SavedParameters(project, scope);
    this.#spare = this.#createBuilder(); // the first model is likely to be chosen soon
    this.#kept = new KeptPicture(project);
    // A builder is either the spare or belongs to one use, so none is closed twice here.
    scope.own(() => {
      this.#kept.close();
      this.#spare?.close();
      for (const { builder } of this.#uses.values()) builder.close();
    });
  }

  /** Gets ready to save what the person changes. */
  prepareSaves(): void {
    this.#saved.connect();
  }

  /** Returns the model at a path. Call `leave` once for each use. */
  use(path: string): OpenModel {
    const known = this.#uses.get(path);
    if (known) {
      known.count += 1;
      return known.model;
    }
    // Once the spare is taken there is none until a model closes. A second path opened meanwhile
    // gets a new builder.
    const builder = this.#spare ?? this.#createBuilder();
    this.#spare = undefined;
    const values = this.#valuesOf(path);
    const model = new OpenModel(path, { source: { path } }, builder, values, this.#kept);
    this.#uses.set(path, { model, builder, count: 1 });
    return model;
  }

  leave({ path }: OpenModel): void {
    const use = this.#uses.get(path);
    if (!use) return;
    use.count -= 1;
    this.#closeLeft(path, use);
  }

  /** Whoever turns to another model while a slow export runs still wants the file. */
  #closeLeft(path: string, use: Use): void {
    // The export may have lasted long enough for the path to be used again, or closed and opened
    // anew. If a model is left, used and left again during one export, two calls wait for its end:
    // the first closes the model, and the second finds another use or none, and stops.
    if (use.count > 0 || this.#uses.get(path) !== use) return;
    const exported = use.model.untilExported();
    if (exported) return void exported.then(() => this.#closeLeft(path, use));
    this.#uses.delete(path);
    use.model.close();
    if (this.#spare) use.builder.close();
    else this.#spare = use.builder;
  }

  noteMove(from: string, to: string): void {
    this.#saved.noteMove(from, to);
    moveInputUnits(this.#project.root, from, to);
  }

  #createBuilder(): ModelBuilder {
    const context = { projectRoot: this.#project.root, computeMode: 'durable' } as const;
    return new ModelBuilder(context, this.#project);
  }

  #valuesOf(path: string): SavedValues {
    const saved = this.#saved;
    const project = this.#project;
    const history = this.#history();
    return {
      // A getter, so that each look asks for the present state and not for that of the moment when
      // the model was opened.
      get isSaving() {
        return saved.isSaving(path);
      },
      isRestoring() {
        const { restore, branchVerb } = history.status.value ?? {};
        return restore?.busy === true || branchVerb?.busy === true;
      },
      save: (operation) => saved.save(path, operation),
      read: () => readRecord(project, path),
      follow: (read) => project.follow(parameterEntryPath(path), read),
      takeFrom: (former) => takeRecord(project, former, path),
      followFormer: (tell) => followFormerPath(path, project, history, tell),
      inputUnits: keptInputUnits(project.root, path),
      changedParts: new ChangedParts(project),
    };
  }
}

/**
 * Moves the saved values of a model to its new path. It throws if a file is at the old path, since
 * the values then still belong to that one.
 */
async function takeRecord(project: Project, from: string, to: string): Promise<void> {
  const files = await project.files;
  if (await files.exists(from)) throw new Error(`“${from}” is there again, and keeps its values.`);
  await files.mkdir(parentPathOf(parameterEntryPath(to)), { recursive: true });
  const move = { op: 'move', from: parameterEntryPath(from), to: parameterEntryPath(to) } as const;
  const [receipt] = await files.applyBatch([move]);
  // A move that fails is told by its receipt. Throwing here keeps the input units from moving
  // without their record.
  if (receipt?.outcome !== 'applied') throw receipt?.error;
  moveInputUnits(project.root, from, to);
}
