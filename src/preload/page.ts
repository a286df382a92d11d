import { exposePageBridge } from './page-bridge.ts';
import { exposeRuntimeBridge } from './runtime-bridge.ts';

exposePageBridge();
exposeRuntimeBridge();
