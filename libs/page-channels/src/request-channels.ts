// What pages may ask the main process to do for them, and what it tells them by itself.

import type { KnownLimits, ModelSelection } from '@zorlen/agent-host/contract';
import type { OfferedModel, Provider, ProviderProblem } from '@zorlen/agent-host/provider-setup';
import type { ContentDigest } from '@zorlen/core';
import type { Splash } from '@zorlen/desktop-shell/page';
import type { ExternalAgentDescriptor } from '@zorlen/external-agents/descriptors';
import type { ComputeStoreControl } from '@zorlen/runtime';
import type { NativeKernelPreparation, ServicesConcern } from '@zorlen/services-frames';
import type { PreferenceAnswer, PreparationProgress } from '@zorlen/types';
import type { TerminalRefusal } from '@zorlen/types';

export const agentHostAttachChannel = 'qiv:attach-agent-host';
export const agentHostDetachChannel = 'qiv:detach-agent-host';
/** A page's hold on the agent host of a project. The host closes once no page holds it. */
export interface AgentHostOwnership {
  readonly workspaceRoot: string;
  readonly projectId: string;
  /** The page chooses another id for each of its holds. */
  readonly attachmentId: string;
}

export const servicesConnectChannel = 'qiv:connect-services';
/** The answers come here, each with a port or a refusal. */
export const servicesPortTag = `${servicesConnectChannel}:port`;
export const rendererServicesConcerns = [
  'agentHost',
  'machines',
  'nodeFs',
  'exactMeasurement',
] as const satisfies readonly (ServicesConcern | 'exactMeasurement')[];
export type RendererServicesConcern = (typeof rendererServicesConcerns)[number];
export interface ServicesPortRequest {
  readonly requestId: string;
  readonly concern: RendererServicesConcern;
  readonly context: Readonly<Record<string, string>>;
}
export interface ServicesPortAnswer {
  readonly requestId: string;
  /** The code of the refusal. */
  readonly error?: string;
}

export const terminalOpenChannel = 'qiv:open-terminal';
/** The answers come here, each with a port or a refusal. */
export const terminalPortTag = `${terminalOpenChannel}:port`;
export interface TerminalOpenRequest {
  readonly requestId: string;
  readonly projectRoot: string;
  /** An outside agent, whose own program signs the person in there. Otherwise a shell runs in the terminal. */
  readonly signInTo?: string | undefined;
}
export interface TerminalAnswer {
  readonly requestId: string;
  readonly refusal?: TerminalRefusal;
}

export const machineBindingChannel = 'qiv:complete-machine-binding';
export const permissionsChannel = 'qiv:permissions';
export const computeControlChannel = 'qiv:compute-control';
type ComputeOperation = keyof ComputeStoreControl;
export interface ComputeControlRequest<Operation extends ComputeOperation = ComputeOperation> {
  readonly projectRoot: string;
  /**
   * "inspect" tells how large the project's computed results are. After "clear" none is found any more, and "collect"
   * answers once the disk has their space back.
   */
  readonly operation: Operation;
}

export const chooseDirectoryChannel = 'qiv:choose-directory';
export interface DirectoryRequest {
  /** The picker that asks. Each begins where its last choice was. */
  readonly id?: string;
  readonly defaultPath?: string;
  /** The dialog begins where what this grant names lies; the page learns no path by that. */
  readonly besideImport?: string;
  /** Nothing of the folder is opened, so it isn't trusted. */
  readonly isOnlyNamed?: boolean;
}
/** A person granted another folder. */
export const directoryGrantsChannel = 'qiv:directory-grants-changed';

export const openedFilesChannel = 'qiv:opened-files';
export const chooseImportChannel = 'qiv:choose-import';
export const releaseImportsChannel = 'qiv:release-imports';
/** A file or folder that a person chose, and with what a page can import it over its "nodeFs" port. */
export interface ImportChoice {
  readonly grant: string;
  readonly name: string;
}

/** Files that a person opened with the application, and the project in which the page shows them. */
export interface OpenedFiles {
  readonly root: string;
  /** The path of the first one there. Nothing when the page has to import them first. */
  readonly entry?: string;
  readonly files: readonly ImportChoice[];
}

export const saveFilesChannel = 'qiv:save-files';
/** Several files may name each other, so they go into one folder together. */
export interface SaveFilesRequest {
  readonly files: readonly { readonly name: string; readonly bytes: Uint8Array }[];
  /** The folder in which the dialog begins, until the person has chosen another one from there. */
  readonly startIn?: string;
}

export const generatedImageChannel = 'qiv:generated-image';
export interface GeneratedImage {
  /** The file's name with that of its folder, to be shown to people. */
  readonly path: string;
  readonly bytes: Uint8Array;
}

/** A page tells on this channel that it has shown its first model, or that it has none for now. */
export const firstPictureChannel = 'qiv:first-picture';

/** A page gives the picture that the next start begins with, or nothing to begin without one. */
export const splashChannel = 'qiv:splash';
export interface KeptSplash {
  /** The folder of the model's project. */
  readonly root: string;
  /** What the model was made from, by paths in the project. The picture counts only while these files are the same. */
  readonly files: Readonly<Record<string, ContentDigest | 'missing'>>;
  readonly picture: Splash;
}

/** This channel lists the models that the agent can be asked to use. */
export const modelsChannel = 'qiv:models';
export interface ModelList {
  readonly models: readonly ModelSelection[];
  /** The file in which the person lists them. */
  readonly path: string;
  /** The reason why the file can't be used, to be shown to people. */
  readonly problem?: string;
  /** Whether there is a server that answers for them. */
  readonly hasGateway: boolean;
}

export type { OfferedModel, ProviderProblem };
export const readProviderChannel = 'qiv:read-provider';
/** Who answers the agent's model calls. Pages never get the key. */
export interface ProviderSetup {
  readonly providerKind?: string;
  /** Empty before there is a provider. */
  readonly address: string;
  readonly hasKey: boolean;
  /** The environment names the address and the key, so that they can't be changed here. */
  readonly isFixed: boolean;
  /** The addresses of providers that have the same one for everybody, by their kinds. */
  readonly usualAddresses: Readonly<Record<string, string>>;
}

export const findModelsChannel = 'qiv:find-models';
/** Without a key, the one counts that is kept for the server. */
export type ProviderRequest = Provider;
export type FoundModels =
  | { readonly problem: ProviderProblem }
  | {
      /** None where the provider lists nothing. */
      readonly models: readonly OfferedModel[];
      /** What is known of the provider's models, also of those that it doesn't list. */
      readonly known: readonly OfferedModel[];
    };

/** Tries the provider, and keeps it with the model if that answers. */
export const saveProviderChannel = 'qiv:save-provider';
export interface SaveProviderRequest extends ProviderRequest {
  readonly model: Pick<ModelSelection, 'modelId' | 'reasoning'> & KnownLimits;
}

/** This channel lists the coding agents of other makers on this computer, and why some can't be started. */
export const outsideAgentsChannel = 'qiv:outside-agents';
export type OutsideAgent = ExternalAgentDescriptor;

/** Makes a kernel ready that is a program of its own, by its id. */
export const prepareKernelChannel = 'qiv:prepare-kernel';
/** How it goes with preparations, whoever has asked for them. */
export const kernelPreparationChannel = 'qiv:kernel-preparation';
export interface KernelPreparationNews {
  readonly kernel: string;
  readonly state: PreparationProgress | NativeKernelPreparation;
}

/** Asks whether reports go to the maker, or decides it with "on" or "off". */
export const reportsChannel = 'qiv:reports';
export type ReportsAnswer = PreferenceAnswer;

export const quickLookChannel = 'qiv:quick-look';
/** A file of a trusted folder by its path, or the bytes of a USDZ model. "close" needs neither. */
export interface QuickLookRequest {
  readonly action?: 'close';
  readonly path?: string;
  readonly bytes?: Uint8Array;
  /** The title above the preview, in place of the file's name. */
  readonly displayName?: string;
}
export type QuickLookAnswer =
  | { readonly success: true }
  | { readonly success: false; readonly error: string };

/** A link of the application's scheme leads to this route. */
export const navigateChannel = 'qiv:navigate';
/** A host on this computer, where the page redeems the code. */
export const hostHandOffChannel = 'qiv:host-hand-off';
export interface HostHandOff {
  readonly origin: string;
  readonly code: string;
}
