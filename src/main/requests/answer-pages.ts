import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Shell } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { SecretVault } from '@zorlen/machine-host/secret-vault';
import {
  generatedImageChannel,
  modelsChannel,
  outsideAgentsChannel,
  troubleshootingChannel,
} from '@zorlen/page-channels';
import { readGeneratedImage } from '../admission/generated-images.ts';
import type { SignIn } from '../account/sign-in.ts';
import type { ImportGrants } from '../admission/import-grants.ts';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import type { GeometryBroker } from '../brokers/geometry/geometry-broker.ts';
import type { ServicesBroker } from '../brokers/services/services.ts';
import { installBrowserHost } from '../browser/browser-host.ts';
import type { ModelProvider } from '../model-provider.ts';
import type { NativeKernels } from '../native-kernels/native-kernels.ts';
import { answerAccountRequests } from './account.ts';
import { answerAgentHostAttachments } from './agent-host-attachments.ts';
import { answerDirectoryRequests } from './choose-directory.ts';
import type { ChooseDirectoryOptions } from './choose-directory.ts';
import { answerComputeControl } from './compute-control.ts';
import type { ComputeControlOptions } from './compute-control.ts';
import { createExternalAgentDiscovery } from './external-agents.ts';
import { answerImportRequests } from './imports.ts';
import type { ImportRequestOptions } from './imports.ts';
import { listModels } from './list-models.ts';
import { answerKernelPreparations } from './kernel-preparations.ts';
import { answerMachineBindings } from './machine-binding.ts';
import { answerModelProviderRequests } from './model-provider.ts';
import { answerPermissionRequests } from './permissions.ts';
import { answerPlaces } from './places.ts';
import { answerQuickLook } from './quick-look.ts';
import { answerReportRequests } from './reports.ts';
import { answerSaveRequests } from './save-files.ts';
import { answerServicesPorts } from './services-ports.ts';
import { registerTerminalRelay } from './terminals.ts';

export interface PageRequestOptions
  extends ChooseDirectoryOptions, ComputeControlOptions, ImportRequestOptions {
  /** Hears only the application's own pages, so that no request has to ask who sends it. */
  readonly shell: Shell;
  readonly log: DiagnosticsLog;
  readonly registry: ProjectRootRegistry;
  readonly services: ServicesBroker;
  readonly geometry: GeometryBroker;
  readonly nativeKernels: NativeKernels;
  readonly importGrants: ImportGrants;
  /** Whether there is a server that answers the agent's model calls. */
  readonly hasGateway: () => boolean;
  readonly signIn: SignIn;
  /** Opens the window with safe mode, the logs and the resets. */
  readonly openTroubleshooting: () => Promise<void>;
  /** The maker's services, if there are any. */
  readonly apiOrigin?: string | undefined;
  /** Who answers the agent's model calls, if that isn't the person's account. */
  readonly provider: ModelProvider;
  /** Keeps the person's keys. */
  readonly vault: SecretVault;
  /** Has the agents' hosts hear of a change of who answers model calls. */
  readonly publishConfiguration: () => Promise<void>;
  /** Settles once programs are found as in the person's terminal. */
  readonly programsReady: Promise<void>;
}

/** The adapters of outside agents have an install of their own. */
const adapterPackages = new URL(
  '../../../libs/external-agents/adapters/package.json',
  import.meta.url,
).href;

/** Does for pages what they may not do themselves. */
export function answerPages(options: PageRequestOptions): void {
  const { shell, services } = options;
  answerServicesPorts(options);
  registerTerminalRelay(options);
  answerAgentHostAttachments(options);
  answerAccountRequests(options);
  answerMachineBindings(options);
  answerPermissionRequests(shell, services);
  answerDirectoryRequests(options);
  answerImportRequests(options);
  answerComputeControl(options);
  answerSaveRequests(options);
  answerKernelPreparations(options);
  answerQuickLook(options);
  answerPlaces({ ...options, path: join(options.authorityDirectory, 'places.json') });
  answerReportRequests(shell, options.apiOrigin);
  shell.handle(troubleshootingChannel, () => options.openTroubleshooting());
  const profilePath = join(options.authorityDirectory, 'in-app-browser.json');
  installBrowserHost({
    ...options,
    profilePath,
    saved: (path) => services.noteSaved([path]),
  });
  answerModelProviderRequests(options);
  shell.handle(modelsChannel, async () => {
    await options.provider.ready;
    const { baseUrl } = options.provider.gateway() ?? {};
    const server = baseUrl && URL.parse(baseUrl)?.origin;
    return listModels(options.authorityDirectory, options.hasGateway(), server);
  });
  const outsideAgents = createExternalAgentDiscovery({
    ...options,
    resolveFrom: adapterPackages,
    configure: (agents = []) => services.post({ type: 'outside-agents', agents }),
  });
  shell.handle(outsideAgentsChannel, async () => {
    await options.programsReady;
    return outsideAgents.list();
  });
  shell.handle(generatedImageChannel, (_page, path) => readGeneratedImage(path, homedir()));
}
