import type { KernelIssue } from '@zorlen/types';
import type { WorkbenchView } from '@zorlen/workbench';
import type { z } from 'zod';
import type { Approve, RpcAnswer, RpcRefusal, ToolProgress } from '../contract/index.ts';
import type { evaluateModelInputSchema } from '../contract/schemas/evaluate-model.ts';
import type { exportModelInputSchema } from '../contract/schemas/export-model.ts';
import type { screenshotInputSchema } from '../contract/schemas/screenshot.ts';

export interface RpcContext {
  readonly signal: AbortSignal;
  /** The chat in which the person can be asked. */
  readonly chatId?: string;
  /** Asks the person before something is done. Present only where they can answer. */
  readonly approve?: Approve;
  /** For how many milliseconds the agent waits for the answer. */
  readonly patience?: number;
  /** The digest of the named file as the agent knows its text. */
  readonly knownDigest?: string;
  readonly onProgress?: (progress: ToolProgress) => void;
}

/** What builds the models of a project. */
export interface ModelClients {
  readonly kernelClient?: KernelClient | undefined;
  readonly graphics?: GraphicsClient | undefined;
  readonly images?: ImagesClient | undefined;
}

export interface KernelClient {
  evaluateModel(input: EvaluateModelInput, context: RpcContext): Promise<RpcAnswer>;
}

export interface GraphicsClient {
  exportModel(request: ModelExportRequest, context: RpcContext): Promise<ModelExport | RpcRefusal>;
}

export interface ImagesClient {
  /** The images of the answer are data URLs. */
  captureImages(request: CaptureRequest, context: RpcContext): Promise<RpcAnswer>;
}

export type EvaluateModelInput = z.infer<typeof evaluateModelInputSchema>;

export type ModelExportRequest = z.infer<typeof exportModelInputSchema>;

export interface ModelExport {
  readonly success: true;
  readonly exportId: string;
  readonly files: readonly {
    readonly name: string;
    readonly mimeType: string;
    readonly bytes: Uint8Array;
  }[];
  /** What was found in the files. */
  readonly validation?: object;
  readonly issues: readonly KernelIssue[];
  readonly sourceRevision?: object;
}

export type ScreenshotInput = z.infer<typeof screenshotInputSchema>;

/** A screenshot whose saved view has been looked up. */
export interface CaptureRequest extends Omit<ScreenshotInput, 'targetFile' | 'workbenchView'> {
  readonly targetFile: string;
  readonly workbenchView?: CapturedView;
}

/** How a saved view shows its model, with no setting left open. */
export interface CapturedView {
  readonly id: string;
  readonly camera: WorkbenchView['camera'];
  readonly section: WorkbenchView['section'];
  readonly fieldOfView: number;
  readonly upDirection: 'x' | 'y' | 'z';
  readonly display: Required<NonNullable<WorkbenchView['display']>>;
}
