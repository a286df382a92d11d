export type { ServicesHostEnvironment } from './environment.ts';
export type {
  MainToServicesFrame,
  NativeKernelPreparation,
  PublishedImportGrant,
  ServicesConcern,
  ServicesControlFrame,
  ServicesQuiesceOutcome,
  ServicesToMainFrame,
} from './frames.ts';
export {
  machineBindingSchema,
  permissionRequestSchema,
  type MachineBinding,
  type PermissionRequest,
} from './page-requests.ts';
