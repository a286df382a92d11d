export type { Answer, Call, Fault, Recording, Refusal, Reply } from './answers.ts';
export type { Charge, PlayedBilling } from './billing.ts';
export { resultOf, wishOf, type ModelRequest } from './model-request.ts';
export {
  startModelServer,
  type ModelServer,
  type ModelServerOptions,
  type Rule,
} from './model-server.ts';
export type { PlayedWeb } from './web-research.ts';
export { provesBore } from './rules/proves-bore.ts';
export { thickerPlate } from './rules/thicker-plate.ts';
