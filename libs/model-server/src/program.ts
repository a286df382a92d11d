// npx node libs/model-server/src/program.ts [PORT]

import { startModelServer } from './model-server.ts';
import { thickerPlate } from './rules/thicker-plate.ts';

/**
 * The port is the first argument after the script's own path, and 8777 when there is none.
 */
const { url } = await startModelServer([thickerPlate], { port: Number(process.argv[2] ?? 8777) });
console.log(`A played model answers at ${url}.`);
console.log(
  `Start Qiv with QIV_MODEL_GATEWAY=${url} QIV_MODEL_KEY=any, and ask for a thicker plate.`,
);
