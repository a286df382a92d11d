/*
 * Exports a model to a format and returns its files with a validation, or a refusal that says what
 * to do instead. After a failed export two remedies are tried in order: saving drawings by hand
 * for drawing formats, then advice on the content keys that were asked for. Thrown errors and
 * cancellation go to the caller's error mapping.
 */
import type { GraphicsClient, ModelExport, RpcRefusal } from '@zorlen/chat';
import { assertRootedPath, isPlainRecord } from '@zorlen/core';
import type { RuntimeContentKey } from '@zorlen/runtime';
import type { RuntimeDocument } from '@zorlen/runtime/client';
import { validateExport, type ExportValidation } from '../container/validate-export.ts';
import { refusalOf } from '../issues.ts';
import type { RuntimeOptions } from '../runtime-options.ts';
import { useDocument } from '../use-document.ts';
import { contentRemedy } from './content-remedy.ts';

export function createExportModel(options: RuntimeOptions): GraphicsClient['exportModel'] {
  return async (
    { targetFile, to, options: exportOptions, content = {}, parameters },
    { signal },
  ) => {
    const path = assertRootedPath(targetFile);
    try {
      return await useDocument(options, { path, parameters, signal }, async (document, client) => {
        // Keys set to false are dropped, so that they are neither sent to the export nor named in
        // a remedy.
        const keys = (Object.keys(content) as RuntimeContentKey[]).filter((key) => content[key]);
        const result = await document.export(to, {
          ...(exportOptions && { options: exportOptions as never }),
          ...(keys.length > 0 && { content: Object.fromEntries(keys.map((key) => [key, true])) }),
          signal,
        });
        // Keeps a call that was cancelled meanwhile from returning a result, be it files or a
        // refusal.
        signal.throwIfAborted();
        if (result.success) return successOf(result, exportOptions);

        const refusal = refusalOf(result.issues, 'Model export failed');
        // The document is evaluated for its views only after a drawing format has failed, so other
        // exports don't pay for it.
        if (drawingFormats.has(to.toLowerCase()) && (await hasDrawings(document, signal))) {
          return { ...refusal, message: `${refusal.message} ${drawingRemedy}` };
        }
        const isContentAtFault = result.issues.some(
          ({ code }) => code === 'RUNTIME_CONTENT_UNSUPPORTED',
        );
        if (!isContentAtFault || keys.length === 0) return refusal;
        const remedy = await contentRemedy(client, { path, to, keys, signal });
        // contentRemedy answers with its fallback even when it was cancelled, so the signal is
        // checked again before that text is used.
        signal.throwIfAborted();
        return remedy ? { ...refusal, message: `${refusal.message} ${remedy}` } : refusal;
      });
    } catch (error) {
      return options.mapRuntimeError(error, path);
    }
  };
}

const drawingFormats = new Set(['svg', 'dxf']);
/** Drawings are views, which kernels don't export. */
const drawingRemedy = 'The person can save its drawings by "Export …" over the picture.';

async function hasDrawings(document: RuntimeDocument, signal: AbortSignal): Promise<boolean> {
  const built = await document.evaluation({ signal });
  // Without a current, successful build no drawings are promised, and the refusal goes on to the
  // content check.
  if (built.superseded || !built.evaluation.success) return false;
  return built.evaluation.views.some(({ mimeType }) => mimeType === 'image/svg+xml');
}

type Exported = Pick<ModelExport, 'exportId' | 'files' | 'issues'> & {
  readonly sourceRevision?: ModelExport['sourceRevision'] | undefined;
};

function successOf(exported: Exported, options: unknown): ModelExport | RpcRefusal {
  const { exportId, files, issues, sourceRevision } = exported;
  const validation = inUnitOf(options, validateExport(files));
  return {
    success: true,
    exportId,
    files,
    ...(validation && { validation }),
    issues,
    ...(sourceRevision && { sourceRevision }),
  };
}

/** GLB files are in metres, unless somebody has asked for another unit, of which the file says nothing. */
function inUnitOf(options: unknown, validation: ExportValidation | undefined) {
  const unit = isPlainRecord(options) && isPlainRecord(options['unit']) ? options['unit'] : {};
  // Only a validation that says metres is relabelled. The figures in it stay as they are, and a
  // missing validation or one without units passes through unchanged.
  const isInMetres = validation !== undefined && 'units' in validation && validation.units === 'm';
  return isInMetres && unit['length'] === 'millimeter'
    ? { ...validation, units: 'mm' }
    : validation;
}
