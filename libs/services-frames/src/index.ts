export type { MainToServicesFrame, ServicesConcern, ServicesToMainFrame } from './frames.ts';
