import { exposeRuntimeBridge } from './runtime-bridge.ts';

exposeRuntimeBridge();
