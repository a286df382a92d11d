// The thread that keeps computed results. The main process starts it with the folder of the databases, and ends it by
// closing its port.

import { serveSqliteComputeStoreWorker } from '@zorlen/compute-store/worker';
import { parentPort } from '@zorlen/desktop-shell/utility';

const [directory = ''] = process.argv.slice(2);
const stop = serveSqliteComputeStoreWorker({ directory, parentPort });
parentPort.on('close', () => void stop().finally(() => process.exit()));
